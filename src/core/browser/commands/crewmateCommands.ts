/*
 * Turns one crewmate's browser requests into answers for its task: opening an address, moving
 * through history, acting on a page, reading it, photographing it and closing it. A request that
 * works on the page goes through `runCommand`, looks up the task's browser afresh, does its work,
 * leaves a short record through `#did` and, in most cases, ends by reading the page again.
 * Expected failures are thrown as `RefusedCommand` or returned as a refusal. The state shared
 * between commands lives on the `OpenBrowser`, above all in `selected`, the page that the next
 * command acts on.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import type {
  CrewmateBrowser,
  CrewmateBrowserInput,
  TaskBrowserCommandResult,
} from '../../../shared/browser/crewmateBrowser.ts';
import { checkOpenable, isLoopbackHost } from '../destinations.ts';
import { isWithCaptain, type OpenBrowser, type OpenPage, siteOf } from '../openBrowser.ts';
import { leave } from '../pageEvents.ts';
import { clip } from '../pageNotices.ts';
import { eyesFor } from '../reading/crewEyes.ts';
import { linesHolding, wordsFound } from '../reading/outlineWindow.ts';
import { localPortOf } from '../starts/localPort.ts';
import type { PageStarts } from '../starts/pageStarts.ts';
import { type StartedPage, startAfterOpen, startBeforeOpen } from '../starts/startForOpen.ts';
import { startWords } from '../starts/startWords.ts';
import { BrowsersFullError, type TaskBrowsers } from '../taskBrowsers.ts';
import { actOnPage } from './actOnPage.ts';
import { answerOf, refusal } from './answers.ts';
import { attachableFiles, type TaskFolders } from './attachableFiles.ts';
import { browserOf, type RunningCommand, runCommand } from './commandRun.ts';
import { elementOf } from './elementOf.ts';
import { newsOf } from './newsWords.ts';
import { loaded } from './openAddress.ts';
import { READ_AGAIN, WAIT_POLL_MS } from './pageActions.ts';
import { type PageReading, pageNamed, readPage, showPage } from './pageReading.ts';
import { consoleRows, networkRows, passageLines } from './pageRows.ts';
import { RefusedCommand } from './refusedCommand.ts';
import { takePicture } from './takePicture.ts';

const WAIT_FOR_WORDS_MS = 10_000;
const DID_MAX = 80;
/**
 * Matches a ref together with the space before it, so `Clicked button "Save" [g2:e5]` loses its
 * tail without leaving a gap. The `g` flag is required, as `replaceAll` throws for a pattern
 * without it.
 */
const REF = / \[g\d+:e\d+\]/g;

export interface CrewmateCommandsOptions {
  readonly browsers: TaskBrowsers;
  readonly isListed: (host: string) => boolean;
  readonly folders: TaskFolders;
  readonly starts: Pick<PageStarts, 'keep' | 'run' | 'opened'>;
  /** The task whose program listens on a port of this computer. */
  readonly ownerOfPort: (port: number) => string | undefined;
  /** A page has answered the crewmate's own `open`. */
  readonly onOpened: (taskId: string) => void;
  /** Takes back the crewmate's request for the captain's help, with its card; false when none waits. */
  readonly withdrawHelp: (taskId: string) => boolean;
  readonly now?: () => number;
  /** How the time between two looks at a page passes. */
  readonly pause?: (ms: number, signal: AbortSignal) => Promise<void>;
}

/**
 * What a crewmate does with its task's browser, as its shell's command asks it. Commands of one task run one after another,
 * and none while the captain has the page.
 */
export class CrewmateCommands {
  readonly #options: CrewmateCommandsOptions;
  readonly #now: () => number;
  readonly #pause: (ms: number, signal: AbortSignal) => Promise<void>;

  constructor(options: CrewmateCommandsOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    // The signal goes to the timer too, so an aborted command rejects at once instead of sleeping
    // out its pause.
    this.#pause = options.pause ?? ((ms, signal) => wait(ms, undefined, { signal }));
  }

  /**
   * Binds the task's id and nothing more. No browser is kept here, because the task's browser can
   * be stopped and replaced between two commands.
   */
  forTask(taskId: string): CrewmateBrowser {
    const { browsers } = this.#options;
    const run = (doing: string, work: (command: RunningCommand) => Promise<TaskBrowserCommandResult>) =>
      runCommand(browsers, { taskId, doing, run: work });
    return {
      navigate: (input) => {
        // `#open` calls `runCommand` itself, since the start of a program that may come first has
        // to stay outside of it.
        if ('url' in input) return this.#open(taskId, input);
        const doing = 'page' in input ? 'read the page' : 'load the page';
        return run(doing, (command) =>
          'page' in input ? this.#select(taskId, input.page, command) : this.#go(taskId, input.go, command),
        );
      },
      act: (input) =>
        run('read the page', ({ signal, done }) => {
          const browser = browserOf(browsers, taskId);
          return actOnPage(browser, input, {
            signal,
            pause: (ms) => this.#pause(ms, signal),
            files: (paths) => attachableFiles(this.#options.folders, taskId, paths),
            done: (words) => {
              done(words);
              // The answer keeps the refs, which the crewmate needs for its next command; the
              // record drops them and starts in lower case, as in `clicked button "Save"`. An
              // action may report more than once, as a form does after each field, and the last
              // report replaces the one before.
              this.#did(browser, words.charAt(0).toLowerCase() + words.slice(1).replaceAll(REF, ''));
            },
          });
        }),
      inspect: (input) => run('read the page', (command) => this.#inspect(taskId, input, command)),
      capture: (input) =>
        run('photograph the page', async ({ signal }) => {
          const browser = browserOf(browsers, taskId);
          const answer = await takePicture(browser, input, {
            signal,
            folder: this.#options.folders.evidence(taskId),
          });
          this.#did(browser, `photographed the page${input.reason ? `: ${input.reason}` : ''}`);
          return answer;
        }),
      pages: () =>
        run('read the page', async () => {
          const browser = browserOf(browsers, taskId);
          const pages = browser.pages.map((entry) => pageNamed(browser, entry));
          return answerOf({
            news: newsOf(browser, eyesFor(browser)),
            shown: pageRows(browser),
            more: { pages },
          });
        }),
      // Without a page the whole browser stops, while naming page 1 is refused in `#closePage`.
      close: ({ page }) =>
        run('close the page', (command) =>
          page === undefined ? this.#stop(taskId) : this.#closePage(taskId, page, command),
        ),
      // Doesn't pass through `runCommand`, as it needs no browser and touches no page.
      withdraw: async () =>
        this.#options.withdrawHelp(taskId)
          ? answerOf({ did: "Took back your request for the captain's help, with its card." })
          : refusal('Nothing in your browser waits for the captain.'),
    };
  }

  async #open(
    taskId: string,
    { url, start }: Extract<CrewmateBrowserInput<'navigate'>, { url: string }>,
  ): Promise<TaskBrowserCommandResult> {
    const { browsers, isListed, starts } = this.#options;
    // The trimmed address is what is checked, started for, loaded and named in the answer, so all
    // of them speak of the same one.
    const address = url.trim();
    const openable = checkOpenable(address, isListed);
    if (!openable.allowed) return refusal(openable.reason);
    const present = browsers.current(taskId);
    let started: StartedPage | undefined;
    // It may take as long as a build, and the captain's own use of the browser never waits for one.
    if (start && !(present && isWithCaptain(present))) {
      // Words in place of a started page are the reason why the start failed, and then nothing is
      // loaded.
      const begun = await startBeforeOpen(starts, taskId, address, start);
      if (typeof begun === 'string') return refusal(begun);
      started = begun;
    }
    const answer = await runCommand(browsers, {
      ...{ taskId, doing: 'load the page' },
      run: (command) => this.#load(taskId, { address, origin: openable.origin }, command),
    });
    return started ? startAfterOpen(answer, started) : answer;
  }

  /**
   * Refusals come before a browser is opened, so a refused address leaves no new browser behind.
   * What follows `loaded` runs only when the page did load, since `loaded` throws otherwise.
   */
  async #load(
    taskId: string,
    { address, origin }: { readonly address: string; readonly origin: string },
    { signal }: RunningCommand,
  ): Promise<TaskBrowserCommandResult> {
    const { browsers, starts, ownerOfPort, onOpened } = this.#options;
    const { hostname = '' } = URL.parse(address) ?? {};
    const local = isLoopbackHost(hostname) ? localPortOf(address) : undefined;
    // A port that nobody owns gives undefined and passes, as does the task's own. Only a port held
    // by another task is refused, and an address that isn't loopback is never looked up.
    const owner = local && ownerOfPort(local.port);
    if (owner !== undefined && owner !== taskId) return refusal(startWords.othersPort(siteOf(address)));

    const browser = await this.#browserAt(taskId, address, local && origin);
    // The captain or a stop may have ended the command during the await before, and an ended
    // command must not go on to change the browser.
    signal.throwIfAborted();
    // Needed for a browser that was already open: `#browserAt` hands that one back without using
    // the origin.
    if (local) browser.origins.add(origin);
    starts.opened(taskId);
    await browsers.pageFor(browser, address);
    signal.throwIfAborted();
    // Read after `pageFor`, and with no await before `loaded` reads `selected` too, so both mean
    // the same page.
    const entry = browser.selected;
    const { status, isDownload } = await loaded(browser, address, () => entry.page.load(address));
    onOpened(taskId);
    this.#did(browser, `opened ${siteOf(address)}`);
    const did = isDownload ? `${address} is a file, so the page stayed where it was.` : `Opened ${address}.`;
    // An error status still counts as opened, because the server's error page is there to read. A
    // 404 adds "The server answered 404." to the answer.
    const shown = status !== undefined && status >= 400 ? [`The server answered ${status}.`] : [];
    return showPage(await readPage(browser, signal), { kind: 'top' }, { did, shown, isNewPage: true });
  }

  /** The task's browser, or a fresh one that is on its way to the address. */
  async #browserAt(taskId: string, url: string, origin: string | undefined): Promise<OpenBrowser> {
    const { browsers } = this.#options;
    const present = browsers.current(taskId);
    if (present) return present;
    try {
      // The note carries only the origin, without path or query, and falls back to the whole text
      // when it doesn't parse.
      const { origin: shown = url } = URL.parse(url) ?? {};
      return await browsers.open(taskId, { url, origin, note: `opened its browser at ${shown}` });
    } catch (error) {
      // Only a lack of room becomes a refusal that the crewmate can read; anything else is passed
      // on unchanged.
      if (!(error instanceof BrowsersFullError)) throw error;
      throw new RefusedCommand(
        `${error.message}, and none was stopped for yours. Try again once one of them has.`,
      );
    }
  }

  async #go(
    taskId: string,
    go: 'back' | 'forward' | 'reload',
    { signal }: RunningCommand,
  ): Promise<TaskBrowserCommandResult> {
    const browser = browserOf(this.#options.browsers, taskId);
    const { selected: entry } = browser;
    // Taken before the move, since a failure is told with the address of the page that was being
    // left.
    const url = eyesFor(browser).address(entry.url);
    await loaded(browser, url, () => (go === 'reload' ? entry.page.reload() : entry.page.history(go)));
    this.#did(browser, go === 'reload' ? 'loaded the page again' : `went ${go} a page`);
    const did = go === 'reload' ? 'Loaded the page again.' : `Went ${go} a page.`;
    return showPage(await readPage(browser, signal), { kind: 'top' }, { did, isNewPage: true });
  }

  /**
   * When several inputs are given, the first of `waitFor`, `show`, `ref`, `find` and `from` wins,
   * and with none the page is shown from its top. `waitFor` is handled before the reading because
   * it makes its own, one for each look.
   */
  async #inspect(
    taskId: string,
    { from, find, waitFor, ref, show }: CrewmateBrowserInput<'inspect'>,
    { signal }: RunningCommand,
  ): Promise<TaskBrowserCommandResult> {
    const browser = browserOf(this.#options.browsers, taskId);
    if (waitFor !== undefined) return this.#waitFor(browser, waitFor, signal);
    const reading = await readPage(browser, signal);
    if (show) {
      const rows = show === 'network' ? networkRows(reading) : consoleRows(reading);
      return answerOf({
        page: reading.page,
        news: newsOf(browser, reading.eyes),
        shown: rows,
        more: { diagnostics: rows },
      });
    }
    if (ref !== undefined) {
      const shown = passageLines(reading, elementOf(browser, ref));
      return answerOf({ page: reading.page, news: newsOf(browser, reading.eyes), shown });
    }
    if (find === undefined)
      return showPage(reading, from === undefined ? { kind: 'top' } : { kind: 'from', line: from });
    return showFound(reading, find);
  }

  async #waitFor(
    browser: OpenBrowser,
    words: string,
    signal: AbortSignal,
  ): Promise<TaskBrowserCommandResult> {
    this.#did(browser, `waited for "${words}"`);
    // The page is read before the time is checked, so there is at least one look, and words found
    // by a look that ends after the limit still count. A reading of 400 ms is followed by a pause
    // of 400 ms, one of 30 ms by the least pause, 100 ms.
    for (const until = this.#now() + WAIT_FOR_WORDS_MS; ; ) {
      const began = this.#now();
      const reading = await readPage(browser, signal);
      if (linesHolding(reading.lines, words).length > 0) return showFound(reading, words);
      const now = this.#now();
      if (now < until) {
        // A page that is long to read leaves the app as much time for everything else.
        await this.#pause(Math.max(WAIT_POLL_MS, now - began), signal);
        continue;
      }
      const shown = [`Waited ${WAIT_FOR_WORDS_MS / 1000} seconds; "${words}" did not appear.`];
      // News is taken only now, not at each look, because `newsOf` clears what it tells and an
      // earlier call would lose it.
      return answerOf({ page: reading.page, news: newsOf(browser, reading.eyes), shown, next: [READ_AGAIN] });
    }
  }

  async #select(
    taskId: string,
    place: number,
    { signal }: RunningCommand,
  ): Promise<TaskBrowserCommandResult> {
    const browser = browserOf(this.#options.browsers, taskId);
    // `pageAt` throws for a place that doesn't exist before the assignment happens, so the
    // selection stays as it was.
    browser.selected = pageAt(browser, place);
    this.#did(browser, `went to its page at ${siteOf(browser.selected.url)}`);
    const did = `Your commands act on page ${place} now.`;
    return showPage(await readPage(browser, signal), { kind: 'top' }, { did, isNewPage: true });
  }

  async #closePage(
    taskId: string,
    place: number,
    { signal }: RunningCommand,
  ): Promise<TaskBrowserCommandResult> {
    const browser = browserOf(this.#options.browsers, taskId);
    if (place === 1) {
      throw new RefusedCommand(
        `Page 1 is this browser's own page. Run ${browserCommand('stop')} to stop the whole browser.`,
      );
    }
    // The order matters: the site is worked out while the page is still there, and only then is it
    // left.
    const entry = pageAt(browser, place);
    const site = siteOf(eyesFor(browser).address(entry.url));
    leave(browser, entry);
    // Selects the first page, whichever was selected before. The default `entry` applies only if
    // the list were empty, which the refusal of page 1 above guards against.
    [browser.selected = entry] = browser.pages;
    this.#did(browser, `closed the page at ${site}`);
    const did = `Closed page ${place} (${site}); your commands act on page 1.`;
    return showPage(await readPage(browser, signal), { kind: 'top' }, { did, isNewPage: true });
  }

  async #stop(taskId: string): Promise<TaskBrowserCommandResult> {
    const { browsers } = this.#options;
    // `browserOf` comes first, so that there is a browser to stop. Nothing is recorded or read
    // afterwards, as the browser has ended.
    await browsers.stop(browserOf(browsers, taskId), 'crewmate');
    return answerOf({
      did: "Stopped this task's browser. What its sites stored is gone with it; the next one opens with nothing signed in.",
    });
  }

  /** What the task's record says of the crewmate's last command. */
  #did(browser: OpenBrowser, words: string): void {
    // Each call replaces the record. It is written before `changed` is called, so whoever reads it
    // then finds the new words.
    browser.did = clip(words, DID_MAX);
    this.#options.browsers.changed(browser.taskId);
  }
}

/** A page by its place, the browser's own being the first. */
function pageAt(browser: OpenBrowser, place: number): OpenPage {
  // Places count from 1. Place 0 looks up index -1, which is undefined, and is refused like a
  // place past the end.
  const page = browser.pages[place - 1];
  if (page) return page;
  // The refusal lists the pages that do exist. The `replace` drops the space that the first line
  // would otherwise keep before its line break.
  throw new RefusedCommand(
    [`There is no page ${place}. `, ...pageRows(browser)].join('\n').replace(' \n', '\n'),
  );
}

function pageRows(browser: OpenBrowser): readonly string[] {
  // Numbers the pages from 1, as `pageAt` expects them back.
  return browser.pages.map((entry, place) => {
    const { title, url } = pageNamed(browser, entry);
    const selected = entry === browser.selected ? ' (your commands act on it)' : '';
    return `${place + 1}. "${title}" at ${url}${selected}`;
  });
}

/**
 * Used for `find` and for a wait that succeeded. Without a match no passage of the page is shown,
 * only the words that say so and the news.
 */
function showFound(reading: PageReading, words: string): TaskBrowserCommandResult {
  const found = linesHolding(reading.lines, words);
  const shown = [wordsFound(words, found)];
  if (found.length > 0) return showPage(reading, { kind: 'find', words }, { shown });
  return answerOf({ page: reading.page, news: newsOf(reading.browser, reading.eyes), shown });
}
