import type { BrowserNode } from '../../../shared/browser/engine.ts';
import { type OpenBrowser, withoutQuery } from '../openBrowser.ts';
import type { RefBook } from '../refBook.ts';
import { carefulPage } from './carefulPage.ts';
import { joinTexts } from './joinTexts.ts';
import { hideKeys, withoutTheirs } from './pageKeys.ts';
import type { SeenNode, SeenPage } from './seenPage.ts';

/**
 * What a crewmate may know of its browser's pages. All that it is told of them goes through here: titles, addresses and
 * notices by themselves, and outlines, passages, options and pictures by the nodes that they are made from.
 */
export interface CrewEyes {
  /** The captain has held the browser, or is signed in there, so that its pages may show what is theirs. */
  readonly isCareful: boolean;
  words(text: string): string;
  address(url: string): string;
  page(nodes: readonly BrowserNode[], book: RefBook): SeenPage;
}

export function eyesFor({ wasHeld, pages }: Pick<OpenBrowser, 'wasHeld' | 'pages'>): CrewEyes {
  return wasHeld || pages.some(({ isKept }) => isKept) ? CAREFUL : OPEN;
}

/** The page is the crewmate's own work. */
const OPEN: CrewEyes = {
  isCareful: false,
  words: (text) => text,
  address: (url) => url,
  page: (nodes) => ({ nodes: joinTexts(nodes).map(withoutPassword), covered: [], showsKey: false }),
};

/** No key, no query of an address, and of each field only what the crewmate itself typed. */
const CAREFUL: CrewEyes = {
  isCareful: true,
  words: withoutTheirs,
  address: (url) => hideKeys(withoutQuery(url)),
  page: (nodes, book) => carefulPage(joinTexts(nodes), book),
};

function withoutPassword(node: BrowserNode): SeenNode {
  const { value, ...others } = node;
  const { password } = node.properties;
  if (!password || value === undefined) return node;
  return { ...others, isWithheld: true };
}
