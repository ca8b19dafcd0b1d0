/*
 * Lays out the steps of the first run: a bordered panel of limited width, and a card that fills it
 * with the logo, a heading, a lead, an error and the step's own content. The panel is exported
 * too, for content that should appear without that header.
 */
import type { ReactNode } from 'react';
import type { ColorMode } from '../../base/color-mode';
import { LOGO_URL } from '../../base/start-up-logo';
import { ErrorAlert } from '../../components/error-alert';

export interface FirstRunCardProps {
  heading: string;
  lead: string;
  error?: string;
  colorMode: ColorMode;
  children: ReactNode;
}

/** A step of the first run, under the logo and a heading. */
export function FirstRunCard({
  heading,
  lead,
  error = '',
  colorMode,
  children,
}: FirstRunCardProps) {
  return (
    <FirstRunPanel colorMode={colorMode}>
      <header className="text-center mb-4">
        <img src={LOGO_URL} alt="" width={64} height={64} />
        <h1 className="h4 fw-semibold mt-3">{heading}</h1>
        <p className="text-body-secondary mb-0" style={{ textWrap: 'balance' }}>
          {lead}
        </p>
      </header>
      <ErrorAlert text={error} />
      {children}
    </FirstRunPanel>
  );
}

export function FirstRunPanel({
  colorMode,
  children,
}: Pick<FirstRunCardProps, 'colorMode' | 'children'>) {
  // The surface follows the mode that is passed in, so the caller has to render again when the
  // mode changes.
  const surface = colorMode === 'dark' ? 'bg-body-tertiary' : 'orvel-surface';
  return (
    <section
      className={`${surface} w-100 m-auto p-4 p-sm-5 border rounded-4 shadow`}
      style={{ maxWidth: 500 }}
    >
      {children}
    </section>
  );
}
