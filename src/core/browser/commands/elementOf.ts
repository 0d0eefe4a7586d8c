/*
 * Resolves a ref such as `g7:e3` against the selected page's book, and otherwise uses the book
 * number inside the ref to tell the crewmate why it no longer works.
 */
import type { OpenBrowser } from '../openBrowser.ts';
import type { NamedElement } from '../refBook.ts';
import { READ_AGAIN } from './pageActions.ts';
import { RefusedCommand } from './refusedCommand.ts';

/** What a ref names on the selected page. Throws why it names nothing there. */
export function elementOf(browser: OpenBrowser, ref: string): NamedElement {
  const { selected, pages, books, booksBefore } = browser;
  const element = selected.book.resolve(ref);
  if (element) return element;
  const name = ref.toLowerCase();
  // A malformed ref gives NaN, which fails each comparison below and so ends at the last refusal.
  const book = Number(/^g(\d+):e\d+$/.exec(name)?.[1] ?? Number.NaN);
  const other = pages.findIndex((page) => page.book.number === book);
  if (other >= 0 && pages[other] !== selected) {
    throw new RefusedCommand(
      `${name} is from page ${other + 1} of this browser, and your commands act on another one.`,
    );
  }
  // With `booksBefore` 4 and `newest` 9, g3 belongs to an earlier browser, while g7 held by no
  // open page belongs to one that has moved on.
  if (book > 0 && book <= booksBefore) {
    throw new RefusedCommand(
      `${name} is from an earlier browser of this task, which has ended. ${READ_AGAIN}`,
    );
  }
  if (other < 0 && book > 0 && book <= books.newest) {
    throw new RefusedCommand(`${name} is from a page this browser showed before it moved. ${READ_AGAIN}`);
  }
  throw new RefusedCommand(`There is no ${name} on the page now. ${READ_AGAIN}`);
}

/** The same for an element that hands can reach, which a passage of words isn't. */
export function controlOf(browser: OpenBrowser, ref: string): NamedElement & { readonly target: number } {
  const element = elementOf(browser, ref);
  const { target } = element;
  if (target === undefined)
    throw new RefusedCommand(`${element.label} is a passage to read, and no control.`);
  // Rebuilt because the check narrows only the local `target`, not the element's own field.
  return { ...element, target };
}
