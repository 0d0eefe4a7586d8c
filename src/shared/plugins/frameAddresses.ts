import { APP_FRAME_SCHEME } from '../cardMarkup/servedFiles.ts';

/** The host of the frame library: the modules that the app gives to the documents in its frames. */
export const FRAME_LIB_HOST = 'lib';
/** The one module that a panel's document loads; it starts the panel. */
export const FRAME_LIB_BOOT = 'boot.mjs';

/** Where the app's own typefaces are served for frames, and nothing that a project keeps. */
export const SRCDOC_FONT_SOURCE = `${APP_FRAME_SCHEME}://fonts`;
/** What a mounted document may load fonts from: the app's typefaces, and those that projects keep for their cards. */
export const FRAME_FONT_SOURCE = `${APP_FRAME_SCHEME}:`;
/** The only pictures of a panel are written into it. */
export const FRAME_IMAGE_SOURCE = 'data:';

export function frameLibUrl(host: string, path: string): string {
  return `${APP_FRAME_SCHEME}://${host}/${path}`;
}

export function frameFontUrl(file: string): string {
  return `${SRCDOC_FONT_SOURCE}/${file}`;
}

/** Where a panel's scripts may come from, beside those that its policy names one by one. */
export function panelScriptSources(mountHost: string, libHost: string): readonly string[] {
  return [mountHost, libHost].map((host) => `${APP_FRAME_SCHEME}://${host}`);
}
