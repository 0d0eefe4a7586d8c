import type { TaskBrowserFact, TaskBrowserHandle } from '../../../shared/browser/taskBrowser.ts';
import { canOpenAgain } from '../../../shared/browser/taskBrowser.ts';
import type { TaskBrowserOutcome } from '../../../shared/channels/browser.ts';
import {
  taskBrowserFullPress,
  taskBrowserFullReopen,
  taskBrowserNothingToReopen,
  taskBrowserNotOpened,
  taskBrowserNotServed,
  taskBrowserOpenedMeanwhile,
  taskBrowserOthersPort,
} from '../../../shared/i18n/messages.ts';
import { originOf } from '../destinations.ts';
import { type OpenBrowser, withoutQuery } from '../openBrowser.ts';
import { answersAt, type LocalPort, localPortOf } from '../starts/localPort.ts';
import type { FailedPageStart, PageStart, PageStartOutcome, PageStarts } from '../starts/pageStarts.ts';
import { BrowsersFullError, type TaskBrowsers } from '../taskBrowsers.ts';
import type { ProjectServer } from './projectFolder.ts';

/** A page of a task's project, by its path within the project's folder. */
export interface ProjectPage {
  readonly folder: string;
  readonly path: string;
}

/** Nothing answers at the page that the captain opened. */
export interface PageUnanswered {
  readonly site: string;
  readonly url: string;
  /** The crewmate is told of it once. */
  readonly once: string;
  readonly start?: FailedStart;
}

/** How the program failed that should serve it. */
export interface FailedStart {
  readonly command: string;
  readonly exit?: number | null;
  readonly ranOut?: true;
  readonly log: string;
}

export interface CaptainOpensOptions {
  readonly browsers: TaskBrowsers;
  readonly starts: PageStarts;
  readonly serve: (folder: string) => Promise<ProjectServer>;
  /** The folder that was served for a task's page as the app quit. */
  readonly keptFolder: (taskId: string) => string | undefined;
  readonly onUnanswered: (taskId: string, page: PageUnanswered) => void;
  /** The task whose program listens on a port of this computer. */
  readonly ownerOfPort: (port: number) => string | undefined;
  readonly answers?: (port: LocalPort) => Promise<boolean>;
}

interface StartedPage {
  readonly start: PageStart;
  readonly outcome: PageStartOutcome;
}

type Opened =
  { readonly ok: true; readonly handle: TaskBrowserHandle } | { readonly ok: false; readonly text: string };

/** The browsers that the captain opens with a click: a stopped one again, or one for a page of the task's project. */
export class CaptainOpens {
  readonly #options: CaptainOpensOptions;
  readonly #folders = new Map<string, string>();
  readonly #servers = new WeakMap<OpenBrowser, ProjectServer>();
  /** Tasks whose crewmate has been told that nothing answers. */
  readonly #toldOutage = new Set<string>();
  /** Browsers on their way: a second press waits for the first. */
  readonly #reopening = new Map<string, Promise<TaskBrowserOutcome>>();
  #outages = 0;

  constructor(options: CaptainOpensOptions) {
    this.#options = options;
  }

  /** The crewmate opened a page itself, so the next one that doesn't answer is news to it. */
  crewmateOpened(taskId: string): void {
    this.#toldOutage.delete(taskId);
    this.#folders.delete(taskId);
  }

  /** Opens a fresh browser where the stopped one was; nothing of that is left in it, and nobody drives it. */
  reopen(taskId: string): Promise<TaskBrowserOutcome> {
    const opening =
      this.#reopening.get(taskId) ?? this.#reopen(taskId).finally(() => this.#reopening.delete(taskId));
    this.#reopening.set(taskId, opening);
    return opening;
  }

  async #reopen(taskId: string): Promise<TaskBrowserOutcome> {
    const { browsers } = this.#options;
    const stopped = browsers.fact(taskId);
    if (!stopped || !canOpenAgain(stopped)) return { ok: false, text: taskBrowserNothingToReopen() };
    const folder = this.#folders.get(taskId) ?? this.#options.keptFolder(taskId);
    const server =
      folder === undefined ? undefined : await this.#options.serve(folder).catch(() => undefined);
    const url = server ? `${server.origin}${pathOf(stopped)}` : stopped.url;
    const started = server ? undefined : await this.#started(taskId, url);
    const port = localPortOf(url);
    const owner = port && !server ? this.#options.ownerOfPort(port.port) : undefined;
    if (owner !== undefined && owner !== taskId) {
      return { ok: false, text: taskBrowserOthersPort({ site: stopped.site }) };
    }
    try {
      const browser = await browsers.open(taskId, {
        ...{ url, origin: port && originOf(new URL(url)), again: true },
        note: `you opened its browser again at ${stopped.site}`,
      });
      if (server) this.#serves(browser, server);
      this.#options.starts.opened(taskId);
      const loaded = await browser.selected.page.load(url);
      if (!loaded.ok) this.#tellOutage(taskId, { url, site: stopped.site, started });
      return { ok: true };
    } catch (error) {
      await server?.close();
      if (error instanceof BrowsersFullError) return { ok: false, text: taskBrowserFullReopen() };
      console.error('[browser] A browser could not be opened again:', error);
      return { ok: false, text: taskBrowserNotOpened() };
    }
  }

  /** Opens a page of the task's project, in the captain's hands. */
  async openPage(taskId: string, page: ProjectPage): Promise<Opened> {
    const { browsers } = this.#options;
    const open = browsers.current(taskId);
    if (open) {
      browsers.handTo(open, 'captain');
      return this.#showPage(open, page);
    }
    return browsers.inTurn(taskId, async () => {
      if (browsers.isOpen(taskId)) return { ok: false, text: taskBrowserOpenedMeanwhile() };
      const server = await this.#options.serve(page.folder).catch(() => undefined);
      if (!server) return { ok: false, text: taskBrowserNotServed() };
      try {
        const browser = await browsers.open(taskId, {
          ...{ url: addressOf(server, page), origin: server.origin, byCaptain: true },
          note: `you opened ${page.path} from its project in its browser`,
        });
        this.#serves(browser, server);
        browsers.handTo(browser, 'captain');
        return await this.#showPage(browser, page);
      } catch (error) {
        await server.close();
        if (error instanceof BrowsersFullError) return { ok: false, text: taskBrowserFullPress() };
        console.error('[browser] A page of a project could not be opened:', error);
        return { ok: false, text: taskBrowserNotOpened() };
      }
    });
  }

  async #showPage(browser: OpenBrowser, page: ProjectPage): Promise<Opened> {
    const { browsers, serve } = this.#options;
    const running = this.#servers.get(browser);
    const server =
      running?.folder === page.folder ? running : await serve(page.folder).catch(() => undefined);
    if (!server) return { ok: false, text: taskBrowserNotServed() };
    if (!browsers.isLive(browser)) {
      await server.close();
      return { ok: false, text: taskBrowserNotOpened() };
    }
    this.#serves(browser, server);
    await browser.selected.page.load(addressOf(server, page));
    return { ok: true, handle: { session: browsers.session, generation: browser.generation } };
  }

  /** The folder is served for as long as its browser is open. */
  #serves(browser: OpenBrowser, server: ProjectServer): void {
    if (this.#servers.get(browser) === server) return;
    this.#servers.set(browser, server);
    this.#folders.set(browser.taskId, server.folder);
    browser.folder = server.folder;
    browser.origins.add(server.origin);
    browser.ends.defer(() => server.close());
  }

  /** Runs the program that serves an address, where nothing answers there and its crewmate said how. */
  async #started(taskId: string, url: string): Promise<StartedPage | undefined> {
    const { starts, answers = answersAt } = this.#options;
    const port = localPortOf(url);
    const start = starts.kept(taskId, url);
    if (!port || !start || (await answers(port))) return undefined;
    return { start, outcome: await starts.run(taskId, start) };
  }

  #tellOutage(
    taskId: string,
    {
      url,
      site,
      started,
    }: {
      readonly url: string;
      readonly site: string;
      readonly started: StartedPage | undefined;
    },
  ): void {
    if (this.#toldOutage.has(taskId)) return;
    this.#toldOutage.add(taskId);
    this.#outages += 1;
    const once = `page-unanswered:${this.#options.browsers.session}:${taskId}:${this.#outages}`;
    this.#options.onUnanswered(taskId, {
      // What a sign-in put behind its path is no business of the crewmate's.
      ...{ site, url: withoutQuery(url), once },
      ...(started?.outcome.kind === 'failed' && { start: failedStart(started.start, started.outcome) }),
    });
  }
}

function failedStart({ command }: PageStart, { kind: _, ...how }: FailedPageStart): FailedStart {
  return { command, ...how };
}

function addressOf({ origin }: ProjectServer, { path }: ProjectPage): string {
  return `${origin}/${path.split('/').map(encodeURIComponent).join('/')}`;
}

function pathOf({ url }: TaskBrowserFact): string {
  const { pathname = '/', search = '' } = URL.parse(url) ?? {};
  return pathname + search;
}
