// What chips, the chooser and the picker all show of a mentioned record.
import type { MentionPlace } from '../../sdk/contracts/system/mentions-shape';
import { classNames } from '../base/class-names';

const LINK_ICON = 'bi bi-link-45deg';

export interface MentionIconProps {
  kind?: string;
  iconClassName?: string;
  className?: string;
}

/** "@" for a person, else the record's icon. */
export function MentionIcon({ kind, iconClassName, className }: MentionIconProps) {
  if (kind === 'user') return '@';
  return <i className={classNames(iconClassName || LINK_ICON, className)} aria-hidden />;
}

export function titleOf({ title, kindLabel }: MentionPlace): string {
  return title || kindLabel;
}

/** Those that are present, on one line. */
export function joinDetails(...details: (string | false | undefined)[]): string {
  return details.filter(Boolean).join(' · ');
}
