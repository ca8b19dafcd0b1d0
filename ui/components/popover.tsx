import {
  autoUpdate,
  FloatingFocusManager,
  FloatingPortal,
  flip,
  offset,
  type Placement,
  shift,
  useClick,
  useDismiss,
  useFloating,
  useInteractions,
  useRole,
} from '@floating-ui/react';
import { type ReactNode, useState } from 'react';

export interface PopoverProps {
  /** The content of the button that opens the card. Without it, an information icon. */
  handle?: ReactNode;
  handleClassName?: string;
  /** The sides that are tried, in order. */
  positions?: readonly Placement[];
  /** The accessible name of the card, and of the information icon. */
  label?: string;
  className?: string;
  children: ReactNode;
}

const GAP_PX = 8;

/** A card beside its handle, open from a click on the handle to a click elsewhere. */
export function Popover({
  handle,
  handleClassName = 'mx-2',
  positions = ['right', 'bottom', 'left', 'top'],
  label = 'More information',
  className = '',
  children,
}: PopoverProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [placement, ...fallbackPlacements] = positions;
  const { refs, floatingStyles, context } = useFloating({
    open: isOpen,
    onOpenChange: setIsOpen,
    placement,
    strategy: 'fixed',
    middleware: [
      offset(GAP_PX),
      flip({ fallbackPlacements, crossAxis: false }),
      shift({ padding: GAP_PX }),
    ],
    whileElementsMounted: autoUpdate,
  });
  const { getReferenceProps, getFloatingProps } = useInteractions([
    useClick(context),
    useDismiss(context),
    useRole(context),
  ]);

  return (
    <>
      <button
        ref={refs.setReference}
        type="button"
        className={`orvel-popover-handle ${handleClassName}`}
        aria-label={handle ? undefined : label}
        {...getReferenceProps()}
      >
        {handle ?? <i className="bi bi-info-circle" aria-hidden />}
      </button>
      {isOpen && (
        <FloatingPortal>
          <FloatingFocusManager context={context} modal={false} initialFocus={refs.floating}>
            <div
              ref={refs.setFloating}
              role="dialog"
              aria-label={label}
              className={`orvel-popover card shadow ${className}`}
              style={floatingStyles}
              {...getFloatingProps()}
            >
              {children}
            </div>
          </FloatingFocusManager>
        </FloatingPortal>
      )}
    </>
  );
}
