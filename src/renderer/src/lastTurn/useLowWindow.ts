import { useSyncExternalStore } from 'react';

/** In a lower window a card and the last turn have no room above each other. */
const LOW_WINDOW_PX = 560;

/** Whether the window is low at the size that everything is drawn at. */
export function useLowWindow(): boolean {
  return useSyncExternalStore(follow, isLow);
}

function isLow(): boolean {
  const zoom = Number.parseFloat(document.documentElement.style.getPropertyValue('--window-zoom')) || 1;
  return innerHeight / zoom < LOW_WINDOW_PX;
}

function follow(listener: () => void): () => void {
  const sizes = new MutationObserver(listener);
  sizes.observe(document.documentElement, { attributeFilter: ['style'] });
  addEventListener('resize', listener);
  return () => {
    sizes.disconnect();
    removeEventListener('resize', listener);
  };
}
