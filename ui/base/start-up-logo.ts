import { useLayoutEffect } from 'react';

export const LOGO_URL = 'images/orvel-512x512.png';

/** Takes the page's logo away in the frame that first shows the calling component. */
export function useRemoveStartUpLogo(): void {
  useLayoutEffect(() => {
    document.getElementById('appLoadingDiv')?.remove();
  });
}
