import { FRAME_BRIDGE_SHA256 } from '../../shared/plugins/frameBridge.ts';
import { RECORD_SCRIPT_SHA256 } from '../../shared/plugins/recordScript.ts';

/**
 * What the window's page may load; it stands in the page as built. Frames that are drawn from markup live under it as
 * well, so it allows the inline styles and pictures of cards, the script that runs in every frame, and the
 * one that draws a task's record. No other script runs but the page's own files.
 */
export const PRODUCTION_CSP = [
  "default-src 'none'",
  `script-src 'self' '${FRAME_BRIDGE_SHA256}' '${RECORD_SCRIPT_SHA256}'`,
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: app-frame:",
  "media-src 'self' data: blob: app-frame:",
  "font-src 'self' app-frame:",
  "connect-src 'self' app-model:",
  "frame-src 'self' app-frame:",
  "worker-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');
