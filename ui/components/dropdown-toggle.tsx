import type { ReactNode } from 'react';

interface DropdownToggleProps {
  /** The menu's distance from the button, as "sideways,down" in pixels. */
  offset?: string;
  children: ReactNode;
}

/** The button of a setting's `.dropdown`, which opens the `.dropdown-menu` after it. */
export function DropdownToggle({ offset, children }: DropdownToggleProps) {
  return (
    <button
      type="button"
      className="btn btn-sm orvel-apps-ghost dropdown-toggle"
      data-bs-toggle="dropdown"
      data-bs-offset={offset}
      aria-expanded="false"
    >
      {children}
    </button>
  );
}
