import { FORM_RESEND, type HostBrowserAsk, type HostFileChooser } from '../../../shared/browser/engine.ts';
import type {
  OfferedSignIn,
  TaskBrowserAskAnswer,
  TaskBrowserHandle,
  TaskBrowserInput,
} from '../../../shared/browser/taskBrowser.ts';
import type { TaskBrowserOutcome, TaskBrowserReturn } from '../../../shared/channels/browser.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { oneLine } from '../../../shared/common/oneLine.ts';
import {
  taskBrowserAskEnded,
  taskBrowserFileFailed,
  taskBrowserGone,
  taskBrowserNoneKept,
  taskBrowserNoSignIn,
  taskBrowserNotTaken,
  taskBrowserNotWaiting,
  taskBrowserNotYours,
  taskBrowserToldDialog,
  taskBrowserToldForm,
} from '../../../shared/i18n/messages.ts';
import { QueuesOfOne } from '../../common/queueOfOne.ts';
import { hasSharedTarget } from '../destinations.ts';
import { isWithCaptain, type OpenBrowser, type OpenPage, siteOf } from '../openBrowser.ts';
import type { CaptainsHalf } from '../pageEvents.ts';
import type { TaskBrowsers } from '../taskBrowsers.ts';
import type { KeptProfile } from './keptProfile.ts';
import { SiteAsks } from './siteAsks.ts';
import { sameSignInSite, type WebSignIns } from './webSignIns.ts';

/** What a crewmate asks the captain to do in its browser. */
export interface HelpRequest {
  readonly site?: string | undefined;
  /** What the crewmate will do once it has the browser back. */
  readonly after?: string | undefined;
  /** The captain is to sign in, which later tasks may use. */
  readonly signIn?: boolean | undefined;
}

/** The captain is done with a task's browser, or let it use a sign-in that is kept. */
export interface BrowserReturned {
  readonly site: string;
  readonly after?: string | undefined;
  readonly saved?: true;
  /** What the captain wrote as they gave it back. */
  readonly words?: string | undefined;
  readonly browser: TaskBrowserHandle;
  /** The crewmate is told of it once. */
  readonly once: string;
}

export interface CaptainHandsOptions {
  readonly browsers: TaskBrowsers;
  readonly signIns: WebSignIns;
  readonly profile: KeptProfile;
  readonly onReturned: (taskId: string, returned: BrowserReturned) => void;
  readonly onStopped?: (taskId: string) => void;
  /** Tells the captain a line about a task. */
  readonly note: (taskId: string, words: string) => void;
}

/** What a browser has of the profile that keeps sign-ins, and what its crewmate asked. */
interface BrowserPart {
  request?: HelpRequest | undefined;
  /** The kept sites that it was given. */
  readonly given: Set<string>;
  /** Where the captain passed through as they signed in. */
  readonly passed: Set<string>;
  /** The kept site that is being given, while its page opens: that goes nowhere else with the captain's sign-ins. */
  giving?: string | undefined;
  keepAs?: string | undefined;
  returns: number;
}

const DIALOG_MAX = 300;

const REFUSED = (text: string): TaskBrowserOutcome => ({ ok: false, text });
const DONE: TaskBrowserOutcome = { ok: true };

/**
 * What the captain does with the browsers of tasks: takes a page, uses it, answers its sites and gives it back, and says
 * which of their sign-ins later tasks may use. Every call names the browser that they were shown, and no other one is
 * touched.
 */
export class CaptainHands implements CaptainsHalf {
  readonly #options: CaptainHandsOptions;
  readonly #parts = new WeakMap<OpenBrowser, BrowserPart>();
  readonly #asks: SiteAsks;
  readonly #inputs = new QueuesOfOne<string>();
  /** The browsers that have had a page of the kept profile. */
  readonly #withKept = new Set<OpenBrowser>();
  /** The kept sites that any of a task's browsers was given, also before the app last quit. */
  readonly #allowed = new Map<string, Set<string>>();

  constructor(options: CaptainHandsOptions) {
    this.#options = options;
    this.#asks = new SiteAsks((taskId) => options.browsers.changed(taskId));
    options.browsers.joinCaptain(this);
  }

  /** Has a browser wait for the captain; nothing where the task has none. */
  requestHelp(taskId: string, request: HelpRequest): TaskBrowserHandle | undefined {
    const { browsers } = this.#options;
    const browser = browsers.current(taskId);
    if (!browser) return undefined;
    this.#partOf(browser).request = request;
    if (!isWithCaptain(browser)) browsers.handTo(browser, 'waiting');
    return { session: browsers.session, generation: browser.generation };
  }

  /** The crewmate needs no help any more. False when it waited for none. */
  withdrawHelp(taskId: string): boolean {
    const browser = this.#options.browsers.current(taskId);
    if (browser?.control !== 'waiting') return false;
    this.#partOf(browser).request = undefined;
    this.#options.browsers.handTo(browser, undefined);
    return true;
  }

  async takeControl(taskId: string, handle: TaskBrowserHandle): Promise<TaskBrowserOutcome> {
    const { browsers } = this.#options;
    const browser = browsers.named(taskId, handle);
    if (!browser) return REFUSED(taskBrowserGone());
    const isSignIn = this.#partOf(browser).request?.signIn === true;
    const before = browser.control;
    // They can have the task's own page already, where no sign-in is kept.
    if (before === 'taking' || (before === 'captain' && (!isSignIn || browser.selected.isKept))) return DONE;
    browsers.handTo(browser, 'taking');
    try {
      if (isSignIn) await this.#showKept(browser);
      await browser.selected.page.showWindow?.(true);
    } catch (error) {
      console.error('[browser] The captain could not take a page:', error);
      if (!browsers.isLive(browser)) return REFUSED(taskBrowserGone());
      browsers.handTo(browser, before);
      return REFUSED(taskBrowserNotTaken());
    }
    if (!browsers.isLive(browser)) return REFUSED(taskBrowserGone());
    browsers.handTo(browser, 'captain');
    return DONE;
  }

  /** With `keep`, later tasks may use the sign-in that the captain made there. */
  async returnControl(
    taskId: string,
    handle: TaskBrowserHandle,
    { keep, words }: TaskBrowserReturn = {},
  ): Promise<TaskBrowserOutcome> {
    const { browsers, onReturned } = this.#options;
    const browser = browsers.named(taskId, handle);
    if (!browser) return REFUSED(taskBrowserGone());
    if (browser.control !== 'captain') return REFUSED(taskBrowserNotYours());
    const { selected } = browser;
    const warning = keep && selected.isKept ? await this.#keep(browser, keep) : undefined;
    await Promise.allSettled(
      browser.pages.flatMap(({ page }) => [page.revokeAsks(), page.showWindow?.(false)]),
    );
    // It may have ended meanwhile, or a second press was quicker.
    if (!browsers.isLive(browser)) return REFUSED(taskBrowserGone());
    if (browser.control !== 'captain') return REFUSED(taskBrowserNotYours());
    const part = this.#partOf(browser);
    const { request } = part;
    part.request = undefined;
    part.returns += 1;
    this.#asks.endAll(browser);
    browsers.handTo(browser, undefined);
    const once = `browser-returned:${browsers.session}:${browser.generation}:${part.returns}`;
    const { after } = request ?? {};
    const site = siteOf(browser.selected.url);
    onReturned(taskId, { site, once, browser: handle, ...givenFields({ after, words }) });
    return warning === undefined ? DONE : { ok: true, warning };
  }

  /** What the captain does on the page, in their order. What comes after they gave it back does nothing. */
  input(
    taskId: string,
    handle: TaskBrowserHandle,
    inputs: readonly TaskBrowserInput[],
  ): Promise<TaskBrowserOutcome> {
    return this.#inputs.run(taskId, async () => {
      const browser = this.#options.browsers.named(taskId, handle);
      if (!browser) return REFUSED(taskBrowserGone());
      for (const one of inputs) {
        if (browser.control !== 'captain') return REFUSED(taskBrowserNotYours());
        await this.#inputTo(browser, one);
      }
      return DONE;
    });
  }

  answerAsk(
    taskId: string,
    handle: TaskBrowserHandle,
    id: string,
    answer: TaskBrowserAskAnswer,
  ): TaskBrowserOutcome {
    const browser = this.#options.browsers.named(taskId, handle);
    if (!browser) return REFUSED(taskBrowserGone());
    return this.#asks.answer(browser, id, answer) ? DONE : REFUSED(taskBrowserAskEnded());
  }

  async chooseFiles(
    taskId: string,
    handle: TaskBrowserHandle,
    id: string,
    files: readonly string[],
  ): Promise<TaskBrowserOutcome> {
    const browser = this.#options.browsers.named(taskId, handle);
    if (!browser) return REFUSED(taskBrowserGone());
    const chooser = this.#asks.takeChooser(browser, id);
    if (!chooser) return REFUSED(taskBrowserAskEnded());
    try {
      await chooser.choose(chooser.multiple ? files : files.slice(0, 1));
      return DONE;
    } catch {
      return REFUSED(taskBrowserFileFailed());
    }
  }

  /** The kept sign-in that the captain may let a task's browser use at a site. */
  savedSignInFor(taskId: string, site: string): OfferedSignIn | undefined {
    const browser = this.#options.browsers.current(taskId);
    const entry = this.#options.signIns.covering(site);
    if (!entry || !browser || this.#isGiven(browser, entry.site)) return undefined;
    const { savedAt, failedAt } = entry;
    return { site: entry.site, savedAt, ...(failedAt !== undefined && { failedAt }) };
  }

  /** Lets the browser that waits use the sign-in that is kept for the site it is about. */
  async grantSavedSignIn(taskId: string, handle: TaskBrowserHandle): Promise<TaskBrowserOutcome> {
    const { browsers, onReturned } = this.#options;
    const browser = browsers.named(taskId, handle);
    if (!browser) return REFUSED(taskBrowserGone());
    if (browser.control !== 'waiting') return REFUSED(taskBrowserNotWaiting());
    const asked = this.#siteAsked(browser);
    const offer = this.savedSignInFor(taskId, asked);
    if (!offer) return REFUSED(taskBrowserNoneKept({ site: asked }));
    const part = this.#partOf(browser);
    part.giving = offer.site;
    browsers.handTo(browser, 'taking');
    try {
      // A page of another site stays as it is, and its crewmate goes to the one that it asked about.
      if (this.mayGo(browser, browser.selected.url)) await this.#showKept(browser);
    } catch (error) {
      console.error('[browser] A kept sign-in could not be used:', error);
      if (!browsers.isLive(browser)) return REFUSED(taskBrowserGone());
      browsers.handTo(browser, 'waiting');
      return REFUSED(taskBrowserNotTaken());
    } finally {
      part.giving = undefined;
    }
    if (!browsers.isLive(browser)) return REFUSED(taskBrowserGone());
    this.#give(browser, offer.site);
    const { after } = part.request ?? {};
    part.request = undefined;
    browsers.handTo(browser, undefined);
    const once = `browser-saved-sign-in:${browsers.session}:${browser.generation}:${offer.site}`;
    onReturned(taskId, { site: offer.site, saved: true, once, browser: handle, ...givenFields({ after }) });
    return DONE;
  }

  /** A crewmate says that the kept sign-in which its browser was given didn't sign its page in. */
  markSavedSignInFailed(taskId: string, site: string): boolean {
    const { browsers, signIns, note } = this.#options;
    const browser = browsers.current(taskId);
    const entry = signIns.covering(site);
    if (!browser || !entry || !this.#isGiven(browser, entry.site)) return false;
    signIns.markFailed(entry.site);
    note(taskId, `said your sign-in at ${entry.site} did not sign its page in`);
    return true;
  }

  /**
   * Shows the page that an address belongs in, before its crewmate opens it there: one with the captain's sign-ins where
   * the task may use them, and else one with nothing but what the task itself left.
   */
  async pageFor(browser: OpenBrowser, url: string): Promise<void> {
    const site = siteOf(url);
    // What an earlier browser of the task was given opens no signed-in page by itself.
    if (browser.selected.isKept ? this.mayGo(browser, url) : this.#isGivenFor(browser, url)) {
      if (!browser.selected.isKept) await this.#showKept(browser, '');
      return;
    }
    const entry = this.#options.signIns.covering(site);
    if (entry?.automatic) {
      this.#give(browser, entry.site);
      await this.#showKept(browser, '');
    } else if (browser.selected.isKept) await this.#showOwn(browser);
  }

  onAsk(browser: OpenBrowser, ask: HostBrowserAsk): Promise<boolean> {
    return this.#asks.ask(browser, ask);
  }

  onFileChooser(browser: OpenBrowser, page: OpenPage, chooser: HostFileChooser): void {
    this.#asks.askForFile(browser, page, chooser);
  }

  onDialog(browser: OpenBrowser, text: string): void {
    this.#asks.tell(browser, taskBrowserToldDialog({ dialog: excerpt(oneLine(text), DIALOG_MAX) }));
  }

  onNavigated(browser: OpenBrowser, page: OpenPage): void {
    this.#asks.moved(browser, page);
    if (!page.isKept) return;
    const { url } = page;
    this.#options.profile.visited(url);
    const part = this.#partOf(browser);
    if (!isWithCaptain(browser) || part.giving !== undefined) return;
    const site = siteOf(url);
    if (site !== '') part.passed.add(site);
    part.keepAs = undefined;
    this.#nameSignIn(browser, page, url);
  }

  mayGo(browser: OpenBrowser, url: string): boolean {
    // A sign-in that is being given opens its own site alone.
    if (this.#partOf(browser).giving !== undefined) return this.#isGivenFor(browser, url);
    if (isWithCaptain(browser)) return true;
    const { signIns } = this.#options;
    const earlier = browser.byCaptain
      ? []
      : this.signInsOf(browser.taskId).filter((site) => signIns.get(site));
    return this.#isGivenFor(browser, url, earlier);
  }

  /** A page with the captain's sign-ins wants to go where the task may not use them. It goes there without them. */
  ledAway(browser: OpenBrowser, page: OpenPage, url: string): void {
    const leave = async () => {
      if (!this.#options.browsers.isLive(browser) || browser.selected !== page) return;
      await this.#showOwn(browser);
      await browser.selected.page.load(url);
    };
    leave().catch((error: unknown) => console.error("[browser] A task's page was left where it was:", error));
  }

  factOf(browser: OpenBrowser) {
    const { given, keepAs } = this.#partOf(browser);
    const isKeeping = browser.control === 'captain' && browser.selected.isKept;
    const entry = isKeeping
      ? this.#options.signIns.covering(keepAs ?? siteOf(browser.selected.url))
      : undefined;
    const offer =
      browser.control === 'waiting'
        ? this.savedSignInFor(browser.taskId, this.#siteAsked(browser))
        : undefined;
    return {
      ...(isKeeping && keepAs !== undefined && { keepAs }),
      ...(entry && { rule: entry.automatic ? ('automatic' as const) : ('ask' as const) }),
      ...(offer && { offer }),
      ...(given.size > 0 && { saved: [...given] }),
      ...this.#asks.factOf(browser),
    };
  }

  signInsOf(taskId: string): readonly string[] {
    return [...(this.#allowed.get(taskId) ?? [])];
  }

  hadSignIns(taskId: string, sites: readonly string[]): void {
    this.#allowed.set(taskId, new Set([...this.signInsOf(taskId), ...sites]));
  }

  /** Whether a page with the captain's sign-ins may reach a port of this computer. */
  reaches(host: string, port: number, socketFrom?: string): boolean {
    const reaches = [...this.#withKept]
      .filter(({ taskId }) => !this.#options.browsers.isOthersPort(taskId, port))
      .map(({ origins, reached }) => origins.union(reached));
    return hasSharedTarget(reaches, host, port, socketFrom);
  }

  onStopped(browser: OpenBrowser): void {
    this.#asks.endAll(browser);
    this.#withKept.delete(browser);
    this.#options.onStopped?.(browser.taskId);
    const inUse = [...this.#withKept].flatMap((other) => [...this.#partOf(other).passed]);
    const passed = [...this.#partOf(browser).passed].filter(
      (site) => !inUse.some((used) => sameSignInSite(site, used)),
    );
    // Nobody let later tasks use them.
    this.#options.profile
      .signOutUnkept(passed)
      .catch((error: unknown) => console.error('[browser] A sign-in of no later use was not ended:', error));
  }

  /** The app quits: what the captain signed in to and let nobody use later ends with it. */
  async close(): Promise<void> {
    const passed = [...this.#withKept].flatMap((browser) => [...this.#partOf(browser).passed]);
    await this.#options.profile.signOutUnkept(passed);
  }

  async #inputTo(browser: OpenBrowser, input: TaskBrowserInput): Promise<void> {
    const { page } = browser.selected;
    // A page that is on its way elsewhere may drop one, and the next goes on.
    try {
      if (input.kind === 'back' || input.kind === 'forward') return void (await page.history(input.kind));
      if (input.kind !== 'reload') return await page.input(input);
      const outcome = await page.reload();
      if (!outcome.ok && outcome.code === FORM_RESEND) this.#asks.tell(browser, taskBrowserToldForm());
    } catch (error) {
      console.error(`[browser] The captain's ${input.kind} did not reach the page:`, error);
    }
  }

  /** Answers what the captain should know where nothing was kept. */
  async #keep(
    browser: OpenBrowser,
    { site, automatic }: { readonly site: string; readonly automatic: boolean },
  ): Promise<string | undefined> {
    const { signIns, profile } = this.#options;
    const { selected } = browser;
    const part = this.#partOf(browser);
    // A name that the page doesn't have would cover sites that nobody signed in to.
    const isNamed = [part.keepAs, siteOf(selected.url)].includes(site);
    if (!isNamed || !(await profile.holdsSignIn(site, selected))) return taskBrowserNoSignIn();
    signIns.record(
      site,
      automatic,
      [...part.passed].filter((host) => !sameSignInSite(host, site)),
    );
    this.#give(browser, site);
    return undefined;
  }

  /** Puts a page with the captain's sign-ins in the place of the selected one, at the same address. */
  async #showKept(browser: OpenBrowser, url = browser.selected.url): Promise<void> {
    if (browser.selected.isKept) return;
    const { browsers, profile } = this.#options;
    const own = browser.selected;
    const wasWithCaptain = isWithCaptain(browser);
    const kept = await browsers.openPage(browser, await profile.guard());
    try {
      await profile.endLeftovers();
    } catch (error) {
      await kept.page.close();
      throw error;
    }
    const place = browser.pages.indexOf(own);
    // What the captain took meanwhile stays as they found it.
    const isTaken = isWithCaptain(browser) && !wasWithCaptain;
    if (!browsers.isLive(browser) || place === -1 || isTaken) return void (await kept.page.close());
    browser.pages[place] = kept;
    browser.selected = kept;
    browser.wasHeld = true;
    kept.own = own;
    this.#withKept.add(browser);
    // What the task left there is its own until the browser ends.
    browser.ends.defer(() => own.page.close());
    if (url !== '') await kept.page.load(url);
  }

  /** Puts the task's own page back in the place of the one with the captain's sign-ins. */
  async #showOwn(browser: OpenBrowser): Promise<void> {
    const kept = browser.selected;
    if (!kept.isKept) return;
    const own = kept.own ?? (await this.#options.browsers.openPage(browser));
    const place = browser.pages.indexOf(kept);
    if (!this.#options.browsers.isLive(browser) || place === -1) return;
    browser.pages[place] = own;
    browser.selected = own;
    await kept.page.close();
    this.#options.browsers.changed(browser.taskId);
  }

  /** Looks up what the question of keeping the sign-in will name. */
  #nameSignIn(browser: OpenBrowser, page: OpenPage, url: string): void {
    const name = async () => {
      const site = await this.#options.profile.siteOfSignIn(url);
      if (!this.#options.browsers.isLive(browser) || page.url !== url) return;
      this.#partOf(browser).keepAs = site;
      this.#options.browsers.changed(browser.taskId);
    };
    name().catch((error: unknown) => console.error('[browser] The site of a sign-in was not found:', error));
  }

  #siteAsked(browser: OpenBrowser): string {
    return this.#partOf(browser).request?.site ?? siteOf(browser.selected.url);
  }

  #isGiven(browser: OpenBrowser, site: string): boolean {
    return this.#partOf(browser).given.has(site);
  }

  /** Whether an address is of a site that the browser was given, of these others, or on the way of their sign-ins. */
  #isGivenFor(browser: OpenBrowser, url: string, others: readonly string[] = []): boolean {
    const { given, giving, passed } = this.#partOf(browser);
    const sites = [...given, ...others, ...(giving === undefined ? [] : [giving])];
    const via = sites.flatMap((site) => this.#options.signIns.get(site)?.via ?? []);
    return [...sites, ...via, ...passed].some((site) => sameSignInSite(site, siteOf(url)));
  }

  #give(browser: OpenBrowser, site: string): void {
    this.#partOf(browser).given.add(site);
    this.hadSignIns(browser.taskId, [site]);
  }

  #partOf(browser: OpenBrowser): BrowserPart {
    const known = this.#parts.get(browser) ?? { given: new Set(), passed: new Set(), returns: 0 };
    this.#parts.set(browser, known);
    return known;
  }
}
