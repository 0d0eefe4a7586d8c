import type { WindowSize } from './webview/webview.ts';

/** Of the app's window, until the person gives it another one. */
export const FIRST_SIZE: WindowSize = { width: 1280, height: 840 };
