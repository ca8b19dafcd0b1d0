/*
 * Draws a small outlined button whose defaults, className included, give way to the caller's
 * props.
 */
import type { ComponentProps } from 'react';

export function SmallButton(props: ComponentProps<'button'>) {
  return <button type="button" className="btn btn-sm btn-outline-secondary" {...props} />;
}
