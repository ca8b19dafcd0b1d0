import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import { Icon } from './icon';

export interface ActionButtonProps
  extends Omit<ComponentProps<'button'>, 'className' | 'children'> {
  /** The button's text. An icon alone has it as accessible name and hover text. */
  label: string;
  icon?: string;
  /** The style classes of its colours, and of its place among others. */
  look?: string;
  isIconOnly?: boolean;
  isLarge?: boolean;
  /** Disables the button, and shows a spinner for its icon, while its action runs. */
  isBusy?: boolean;
}

/** A button, small as in a row or a card unless it `isLarge`. */
export function ActionButton({
  label,
  icon,
  look = 'btn-outline-secondary',
  isIconOnly,
  isLarge,
  isBusy,
  disabled,
  ...button
}: ActionButtonProps) {
  const element = useRef<HTMLButtonElement>(null);
  const hadFocus = useRef(false);

  // Gives the focus back, which a disabled button loses, unless it has gone elsewhere meanwhile.
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (isBusy) hadFocus.current = activeElement === element.current;
    else if (hadFocus.current && activeElement === body)
      element.current?.focus({ preventScroll: true });
  }, [isBusy]);

  return (
    <button
      ref={element}
      type="button"
      className={`btn ${isLarge ? '' : 'btn-sm'} ${look} d-inline-flex align-items-center justify-content-center gap-2 pe-auto`}
      title={isIconOnly ? label : undefined}
      aria-label={isIconOnly ? label : undefined}
      disabled={disabled || isBusy}
      {...button}
    >
      {isBusy ? (
        <span className="spinner-border spinner-border-sm" aria-hidden />
      ) : (
        <Icon name={icon} />
      )}
      {!isIconOnly && label}
    </button>
  );
}
