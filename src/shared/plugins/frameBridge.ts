/**
 * Runs first in every frame's document and gives it `window.amx`, its one way to the app. The bridge is not built yet:
 * whoever reaches for it is told so.
 */
export const FRAME_BRIDGE_SCRIPT = `Object.defineProperty(window, 'amx', {
  get() { throw new Error('This build of Ambrovex has no frame bridge yet.'); },
});`;

/** The script's digest, by which policies allow it. A test holds the two together. */
export const FRAME_BRIDGE_SHA256 = 'sha256-5hNd4xKsUx5D9JpxbjPZOs3pLycu9/dTERr6KLqRaNY=';
