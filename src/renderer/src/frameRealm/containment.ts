import {
  APP_FRAME_SCHEME,
  CARD_MEDIA_HOST,
  CARD_PICTURE_HOST,
} from '../../../shared/cardMarkup/servedFiles.ts';
import { FRAME_IMAGE_SOURCE, SRCDOC_FONT_SOURCE } from '../../../shared/plugins/frameAddresses.ts';
import { FRAME_BRIDGE_SHA256 } from '../../../shared/plugins/frameBridge.ts';
import { RECORD_SCRIPT_SHA256 } from '../../../shared/plugins/recordScript.ts';

/** A frame runs scripts and may do nothing else: it has no origin, no storage, no forms and no windows of its own. */
export const FRAME_SANDBOX = 'allow-scripts';

/** A frame gets the focus from the person's own click or key, never from its script. */
export const FRAME_ALLOW = "focus-without-user-activation 'none'";

/** What a document given as markup may load: as a served one, but for the typefaces that projects keep. */
export const SRCDOC_FRAME_CSP: string = srcdocPolicy(FRAME_BRIDGE_SHA256);

/** The same for a document of the app's own, in which the app's script draws. */
export const RECORD_FRAME_CSP: string = srcdocPolicy(FRAME_BRIDGE_SHA256, RECORD_SCRIPT_SHA256);

function srcdocPolicy(...scripts: readonly string[]): string {
  return [
    "default-src 'none'",
    "style-src 'unsafe-inline'",
    `font-src ${SRCDOC_FONT_SOURCE}`,
    `img-src ${FRAME_IMAGE_SOURCE} ${host(CARD_PICTURE_HOST)} ${host(CARD_MEDIA_HOST)}`,
    `media-src ${host(CARD_MEDIA_HOST)}`,
    `script-src ${scripts.map((digest) => `'${digest}'`).join(' ')}`,
  ].join('; ');
}

function host(name: string): string {
  return `${APP_FRAME_SCHEME}://${name}`;
}
