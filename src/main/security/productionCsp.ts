/**
 * What the window's page may load. Frames that are drawn from markup live under it as well, so it allows the inline
 * styles and the pictures of cards. No script runs in the page but its own files.
 */
export const PRODUCTION_CSP = [
  "default-src 'none'",
  "script-src 'self'",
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
