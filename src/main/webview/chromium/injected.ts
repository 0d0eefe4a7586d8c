import { TYPING_CONTROL_SELECTOR } from '../../../shared/keyboard/typingControls.ts';
import { type KeyChord, pressIsTaken } from '../page/keys.ts';
import { linkPage } from '../page/linkPage.ts';
import { watchDocument } from '../page/watchDocument.ts';

/** The page's end of the link, by which the program reaches it. */
export const LINK = 'ambrovexLink';
/** How the page's end of the link sends. It leaves the page's view before any other script runs. */
export const LINK_BINDING = 'ambrovexSend';
/** The world of the document watchers, which no script of a document can look into. */
export const WATCH_WORLD = 'ambrovex';
export const WATCH_BINDING = 'ambrovexWatch';

/**
 * What runs first in every document of a window's page process. Frames among them lose the binding and get
 * nothing; the top document gets the link, then the page script, which alone sees the way to the program.
 */
export function linkSource(pageScript: string): string {
  return `(() => {
  const send = globalThis.${LINK_BINDING};
  delete globalThis.${LINK_BINDING};
  if (globalThis !== globalThis.top || !send) return;
  const { host, link } = (${linkPage})(globalThis, send);
  Object.defineProperty(globalThis, '${LINK}', { value: Object.freeze(link) });
  globalThis.ambrovexHost = host;
  try {
${pageScript}
  } finally {
    delete globalThis.ambrovexHost;
  }
})();`;
}

/** What stands between the person and each document, with the keys that it takes. */
export function watchSource(keys: readonly KeyChord[] | 'all', platform: NodeJS.Platform): string {
  const words = [
    'globalThis',
    WATCH_BINDING,
    String(pressIsTaken),
    JSON.stringify(keys),
    String(platform === 'darwin'),
    JSON.stringify(TYPING_CONTROL_SELECTOR),
  ];
  return `(${watchDocument})(${words.join()});`;
}
