/*
 * Sets a group of settings apart with a line above it.
 */
import type { ReactNode } from 'react';

export interface SettingsSectionProps {
  title?: string;
  /**
   * A node rather than text, so that callers can pass markup such as a `code` element.
   */
  explanation?: ReactNode;
  children: ReactNode;
}

export function SettingsSection({ title, explanation, children }: SettingsSectionProps) {
  return (
    <section className="border-top mt-4 pt-4">
      {title && <h3 className="h6">{title}</h3>}
      {explanation && <p className="text-body-secondary">{explanation}</p>}
      {children}
    </section>
  );
}
