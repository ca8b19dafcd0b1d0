// The parts of a mentioned record that chips, the chooser and the picker all show.
import type { MentionPlace } from '../../sdk/contracts/system/mentions-shape';
import { glyphOf, Icon } from '../components/icon';

export interface MentionIconProps {
  kind?: string;
  iconClassName?: string;
  className?: string;
}

/** The sign of a mention: "@" for a person, else the icon that the record's package names. */
export function MentionIcon({ kind, iconClassName, className }: MentionIconProps) {
  if (kind === 'user') return '@';
  return <Icon name={glyphOf(iconClassName) ?? 'bi-link-45deg'} className={className} />;
}

export function titleOf({ title, kindLabel }: MentionPlace): string {
  return title || kindLabel;
}

export function joinDetails(...details: (string | false | undefined)[]): string {
  return details.filter(Boolean).join(' · ');
}
