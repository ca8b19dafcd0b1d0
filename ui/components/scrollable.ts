/** For an element that scrolls and holds no control: the keyboard could not reach it otherwise. */
export const SCROLLABLE = { tabIndex: 0 } as const;
