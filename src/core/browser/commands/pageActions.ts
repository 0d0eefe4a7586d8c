import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import type { BrowserKey } from '../../../shared/browser/browserKeys.ts';
import type { CrewmateBrowserInput } from '../../../shared/browser/crewmateBrowser.ts';
import type { BrowserBox, BrowserPoint, HostBrowserPage } from '../../../shared/browser/engine.ts';
import type { TaskBrowserSize } from '../../../shared/browser/taskBrowser.ts';
import type { OpenPage } from '../openBrowser.ts';
import type { NamedElement, RefBook } from '../refBook.ts';
import { RefusedCommand } from './refusedCommand.ts';

export type PageAction = CrewmateBrowserInput<'act'>;

/** How long an action waits for the page to move: one poll of its own length, or some of `WAIT_POLL_MS`. */
const ACT_SETTLE_MS = 150;
export const WAIT_POLL_MS = 100;
/** Quiet polls after a page moved, in which it may move on. */
const POST_NAV_POLLS = 2;
/** While a document is awaited. It can also be one of a frame, and the page stays. */
const LEAVING_POLLS = 80;
const POLLS: Readonly<Record<PageAction['action'], number>> = {
  ...{ click: 6, press: 6, drag: 6, upload: 6 },
  ...{ hover: 1, set: 1, fill: 1, select: 1, scroll: 1 },
};
/** Other keys send no form and follow no link. */
const MOVING_KEYS: ReadonlySet<BrowserKey> = new Set(['Enter', 'Space']);

export interface ActionHost {
  /** Aborts once no more input may reach the page. */
  readonly signal: AbortSignal;
  readonly pause: (ms: number) => Promise<void>;
  readonly size: () => TaskBrowserSize;
  /** What a ref names on the page now; throws what is wrong with it. */
  readonly element: (ref: string) => NamedElement & { readonly target: number };
  /** A list's options, as the crewmate may read them. */
  readonly options: (options: readonly string[]) => readonly string[];
  /** The files that a crewmate may attach, links resolved; throws for any other. */
  readonly files: (paths: readonly string[]) => Promise<readonly string[]>;
  /** Hears what has been done to the page, whatever becomes of the command after that. */
  readonly done: (words: string) => void;
}

/** Carries out what a crewmate does on one page, with the input of real hands, and waits for what comes of it. */
export class PageActions {
  readonly #entry: OpenPage;
  readonly #host: ActionHost;

  constructor(entry: OpenPage, host: ActionHost) {
    this.#entry = entry;
    this.#host = host;
  }

  async act(action: PageAction): Promise<void> {
    const before = standing(this.#entry);
    await this.#carryOut(action);
    await this.#settled(
      before,
      action.action === 'press' && !MOVING_KEYS.has(action.key) ? 1 : POLLS[action.action],
    );
  }

  async #carryOut(action: PageAction): Promise<void> {
    const { element, done } = this.#host;
    switch (action.action) {
      case 'click':
        return this.#click(action.ref);
      case 'hover':
        await this.#page.hover(await this.#middleOf(action.ref));
        return done(`Moved the pointer over ${this.#named(action.ref)}`);
      case 'drag': {
        // The second scrolls last, so the first is looked up again where it is then.
        await this.#middleOf(action.ref);
        const to = await this.#middleOf(action.to);
        await this.#page.drag(middleOf(await this.#boxOf(action.ref, false), this.#host.size()), to);
        return done(`Dragged ${this.#named(action.ref)} onto ${this.#named(action.to)}`);
      }
      case 'press': {
        const on = action.ref === undefined ? '' : ` on ${this.#named(action.ref)}`;
        if (action.ref !== undefined) await this.#page.focus(element(action.ref).target);
        return this.#page.press(action.key, () => done(`Pressed ${action.key}${on}`));
      }
      case 'set':
        await this.#set(action.ref, action.text);
        return done(`${action.text === '' ? 'Cleared' : 'Filled'} ${this.#named(action.ref)}`);
      case 'fill':
        return this.#fill(action.fields);
      case 'select':
        if (!(await this.#choose(action.ref, action.option))) {
          throw new RefusedCommand(`${this.#named(action.ref)} is not a list.`);
        }
        return done(`Chose "${action.option}" in ${this.#named(action.ref)}`);
      case 'upload':
        return this.#upload(action.files);
      case 'scroll':
        return this.#scroll(action);
    }
  }

  /** No hand reaches the page once the command has ended. */
  get #page(): HostBrowserPage {
    this.#host.signal.throwIfAborted();
    return this.#entry.page;
  }

  #named(ref: string): string {
    return `${this.#host.element(ref).label} [${ref.toLowerCase()}]`;
  }

  async #click(ref: string): Promise<void> {
    const { target, label } = this.#host.element(ref);
    const name = this.#named(ref);
    const clicked = () => this.#host.done(`Clicked ${name}`);
    const [box, size] = [await this.#boxOf(ref), this.#host.size()];
    const point = middleOf(box, size);
    const isInWindow = point.x >= 0 && point.y >= 0 && point.x <= size.width && point.y <= size.height;
    const isSpaced = PRESSED_BY_SPACE.test(label);
    if (isInWindow && (Math.min(box.width, box.height) > HIDDEN_PX || !isSpaced)) {
      if (!(await this.#page.isCovered(target, point))) return this.#page.click(point, clicked);
      return this.#page.click(point, () =>
        this.#host.done(`Clicked where ${name} is, but another element lies over it and got the click`),
      );
    }
    // Pages draw their own box over a field that only the keyboard reaches, and keep links for it beside the window.
    await this.#page.focus(target);
    await this.#page.press(isSpaced ? 'Space' : 'Enter', clicked);
  }

  async #middleOf(ref: string): Promise<BrowserPoint> {
    return middleOf(await this.#boxOf(ref), this.#host.size());
  }

  async #boxOf(ref: string, scroll = true): Promise<BrowserBox> {
    const { target } = this.#host.element(ref);
    if (scroll && (await this.#page.box(target))) await this.#page.scroll(target);
    const box = await this.#page.box(target);
    if (!box) throw new RefusedCommand(`${this.#named(ref)} is not on the page now. ${READ_AGAIN}`);
    return box;
  }

  async #fill(fields: readonly { readonly ref: string; readonly text: string }[]): Promise<void> {
    // One ref that names nothing leaves the whole form as it is.
    for (const { ref } of fields) this.#host.element(ref);
    const filled: string[] = [];
    for (const { ref, text } of fields) {
      await this.#set(ref, text);
      filled.push(this.#named(ref));
      this.#host.done(`Filled ${filled.join(', ')}`);
    }
  }

  async #set(ref: string, text: string): Promise<void> {
    if (await this.#choose(ref, text)) return;
    const { target } = this.#host.element(ref);
    await this.#page.focus(target, true);
    if (text === '') await this.#page.press('Delete');
    else await this.#page.insertText(text);
    this.#entry.book.noteTyped(target, text);
  }

  /** False for what takes typed words. */
  async #choose(ref: string, option: string): Promise<boolean> {
    const { target } = this.#host.element(ref);
    const result = await this.#page.choose(target, option);
    if (result.kind === 'not-a-list') return false;
    if (result.kind === 'takes-no-text') {
      throw new RefusedCommand(
        `${this.#named(ref)} takes no text now: it is there to be clicked, or can only be read.`,
      );
    }
    if (result.kind === 'malformed') {
      throw new RefusedCommand(`${this.#named(ref)} takes a value such as ${result.example}.`);
    }
    if (result.kind === 'no-match') {
      const options = this.#host.options(result.options).map((one) => `"${one}"`);
      throw new RefusedCommand(
        `${this.#named(ref)} has no option "${option}". Its options: ${options.join(', ')}`,
      );
    }
    this.#entry.book.noteTyped(target, option);
    return true;
  }

  async #upload(paths: readonly string[]): Promise<void> {
    const { chooser } = this.#entry;
    if (!chooser) {
      throw new RefusedCommand(
        'The page asks for no file now. Click its file field first, then attach the file.',
      );
    }
    if (!chooser.multiple && paths.length > 1) throw new RefusedCommand('The page takes one file alone.');
    const files = await this.#host.files(paths);
    this.#host.signal.throwIfAborted();
    await chooser.choose(files);
    this.#entry.chooser = undefined;
    this.#host.done(`Attached ${paths.join(', ')}`);
  }

  async #scroll({ ref, direction }: Extract<PageAction, { action: 'scroll' }>): Promise<void> {
    if (ref !== undefined) {
      await this.#page.scroll(this.#host.element(ref).target);
      return this.#host.done(`Scrolled to ${this.#named(ref)}`);
    }
    if (!direction) throw new RefusedCommand('scroll needs a direction or a ref.', 'invalid');
    await this.#page.scroll(direction);
    this.#host.done(
      `Scrolled ${direction === 'up' || direction === 'down' ? direction : `to the ${direction}`}`,
    );
  }

  /** A site can take long to answer a form. Until then the page shows the old one, where nobody may send it again. */
  #isLeaving({ asked }: Standing): boolean {
    return this.#entry.log.awaited.some((row) => row.type === 'Document' && !asked.has(row));
  }

  /** Watches for the page to move, and then until it stays where it is. */
  async #settled(before: Standing, polls: number): Promise<void> {
    const { pause } = this.#host;
    // What was done has landed, so a page that goes away as it settles is no failure.
    const settle = () => this.#entry.page.settle().catch(() => {});
    for (let poll = 0; poll < polls || (poll < LEAVING_POLLS && this.#isLeaving(before)); poll += 1) {
      await pause(polls === 1 ? ACT_SETTLE_MS : WAIT_POLL_MS);
      const { url, title, book } = standing(this.#entry);
      // It closed itself.
      if (url === '') return;
      if (url === before.url && title === before.title && book === before.book) continue;
      await settle();
      await pause(POST_NAV_POLLS * WAIT_POLL_MS);
      return settle();
    }
  }
}

/** An element drawn no larger than this is there for keyboards and readers alone. */
const HIDDEN_PX = 1;
const PRESSED_BY_SPACE = /^(?:button|checkbox|radio|switch) /;

/** The middle of what the window shows of it: an element can be taller than the window. */
function middleOf({ x, y, width, height }: BrowserBox, size: TaskBrowserSize): BrowserPoint {
  const middle = (start: number, length: number, end: number) => {
    const [from, to] = [Math.max(0, start), Math.min(end, start + length)];
    return from < to ? (from + to) / 2 : start + length / 2;
  };
  return { x: middle(x, width, size.width), y: middle(y, height, size.height) };
}

interface Standing {
  /** What the page had asked of the network before. */
  readonly asked: ReadonlySet<unknown>;
  readonly url: string;
  readonly title: string;
  readonly book: RefBook;
}

function standing({ page, book, log }: OpenPage): Standing {
  return { url: page.url(), title: page.title(), book, asked: new Set(log.requests) };
}

export const READ_AGAIN = `${browserCommand('snapshot')} reads the page as it is.`;
