import { APP_FRAME_SCHEME, CARD_MEDIA_HOST, CARD_PICTURE_HOST } from '../../shared/cardMarkup/servedFiles.ts';
import { FRAME_FONT_SOURCE, FRAME_IMAGE_SOURCE } from '../../shared/plugins/frameAddresses.ts';
import { FRAME_BRIDGE_SHA256 } from '../../shared/plugins/frameBridge.ts';

const host = (name: string) => `${APP_FRAME_SCHEME}://${name}`;

/** What the document of a card body may load, with the inline scripts that it may run by their hashes. */
export function frameCsp(scriptHashes: readonly string[] = []): string {
  const scripts = [FRAME_BRIDGE_SHA256, ...scriptHashes].map((hash) => `'${hash}'`);
  return [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `font-src ${FRAME_FONT_SOURCE}`,
    `img-src ${FRAME_IMAGE_SOURCE} ${host(CARD_PICTURE_HOST)} ${host(CARD_MEDIA_HOST)}`,
    `media-src ${host(CARD_MEDIA_HOST)}`,
    `script-src ${scripts.join(' ')}`,
  ].join('; ');
}

/** The policy of a template, whose own scripts never run. */
export const FRAME_CSP = frameCsp();
