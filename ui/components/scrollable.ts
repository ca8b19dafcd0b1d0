/** Lets the keyboard reach an element that scrolls and holds no control. */
export const SCROLLABLE = { tabIndex: 0 } as const;
