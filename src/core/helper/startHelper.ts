import { existsSync, readdirSync } from 'node:fs';
import { errorWords } from '../../shared/common/errorWords.ts';
import { dataPath } from '../common/dataFolder.ts';
import { dialOrFind } from '../connection/announcement.ts';
import { HomeLink, type HomeLinkOptions } from '../connection/homeLink.ts';
import { JoinedHome, type JoinedRecord } from '../connection/joinedHome.ts';
import type { HomeLinkState } from '../connection/workLink.ts';
import type { HostCapabilities } from '../host.ts';
import { FileJobRows } from '../jobs/fileJobRows.ts';
import type { Helper } from './createHelper.ts';
import { helperWords } from './helperWords.ts';
import { placeOf } from './homePlace.ts';
import { PlacedTasks } from './placedTasks.ts';
import { rosterOf } from './roster.ts';
import { holdWorkFolder } from './runLock.ts';
import { workFolder } from './workFolder.ts';

export interface StartHelperOptions {
  readonly dir: string;
  readonly appVersion: string;
  readonly build?: string | undefined;
  /** What crewmates run on here, over the work folder. It is made at the first order that needs it. */
  readonly host: () => Promise<HostCapabilities>;
  /** Writes lines for the person. */
  readonly say: (lines: readonly string[]) => void;
  /** The run's own log. */
  readonly log: (line: string) => void;
  readonly link?: Partial<Pick<HomeLinkOptions, 'dial' | 'pingMs' | 'retryMs'>>;
}

export interface HelperRun {
  state(): HomeLinkState;
  /** Ends everything that runs here; the next run goes on from the same folder. */
  stop(): Promise<void>;
  /** How the run ended. */
  readonly ended: Promise<'stopped' | 'removed'>;
}

export type HelperStart =
  | { readonly ok: true; readonly run: HelperRun }
  | { readonly ok: false; readonly reason: 'busy' | 'not-joined' };

/** Runs the work of the home that this folder joined, for as long as nobody ends it. One that only waits loads next to nothing. */
export function startHelper(options: StartHelperOptions): HelperStart {
  const { dir } = options;
  if (!new JoinedHome(dir).read()) return { ok: false, reason: 'not-joined' };
  const letGo = holdWorkFolder(workFolder(dir).lock);
  if (!letGo) return { ok: false, reason: 'busy' };
  // Somebody can have left the home before the folder was held.
  const joined = new JoinedHome(dir).read();
  if (joined) return { ok: true, run: new WorkRun(options, joined, letGo) };
  letGo();
  return { ok: false, reason: 'not-joined' };
}

/** As the list of computers names them. */
const SYSTEMS: Readonly<Partial<Record<NodeJS.Platform, string>>> = {
  darwin: 'macos',
  linux: 'linux',
  win32: 'windows',
};

class WorkRun implements HelperRun {
  readonly #options: StartHelperOptions;
  readonly #joined: JoinedHome;
  readonly #link: HomeLink;
  readonly #tasks: PlacedTasks;
  readonly #closing = new AsyncDisposableStack();
  readonly #ended = Promise.withResolvers<'stopped' | 'removed'>();
  readonly #letGo: () => void;
  #helper: Promise<Helper> | undefined;
  #name: string | null;
  #said = '';
  #stopping: Promise<void> | undefined;

  constructor(options: StartHelperOptions, { grant, name, homeNumber }: JoinedRecord, letGo: () => void) {
    const { dir, appVersion, build, log } = options;
    this.#options = options;
    this.#letGo = letGo;
    this.#name = name ?? null;
    this.#joined = new JoinedHome(dir);
    this.#link = new HomeLink({
      ...{ grant, as: 'work', appVersion, build, onPush: () => {}, now: Date.now, dial: dialOrFind() },
      system: { system: SYSTEMS[process.platform] ?? process.platform },
      ...(homeNumber !== undefined && { homeNumber }),
      ...options.link,
    });
    const onProblem = (line: string) => {
      // What the end of the run cuts off is told by the next one.
      if (!this.#stopping) log(line);
    };
    this.#tasks = new PlacedTasks(workFolder(dir), { home: this.#link, onProblem });
    this.#link.answerOrders((channel, args) => this.#answer(channel, args));
    this.#link.onState((state) => this.#follow(state));
    this.#link.start();
    this.#tasks.sweep(Date.now());
    if (leftSomething(dir, this.#tasks)) void this.#load().catch(() => {});
  }

  get ended(): Promise<'stopped' | 'removed'> {
    return this.#ended.promise;
  }

  state(): HomeLinkState {
    return this.#link.state();
  }

  async stop(): Promise<void> {
    this.#stopping ??= this.#end().then(() => {
      this.#letGo();
      this.#ended.resolve('stopped');
    });
    await this.#stopping;
  }

  /** An order that the end of the run cuts off gets no answer: the home then asks the next run again. */
  async #answer(channel: string, args: readonly unknown[]): Promise<unknown> {
    const unanswered = new Promise<never>(() => {});
    if (this.#stopping) return unanswered;
    if (channel === 'amx:session:roster' && !this.#helper) {
      return rosterOf(workFolder(this.#options.dir), this.#tasks);
    }
    try {
      return await (await this.#load()).answer(channel, args);
    } catch (error) {
      if (this.#stopping) return unanswered;
      throw error;
    }
  }

  /** What holds crewmates is loaded once, when it is first needed. */
  #load(): Promise<Helper> {
    this.#helper ??= this.#create().catch((error: unknown) => {
      this.#helper = undefined;
      this.#options.log(`the work could not be set up: ${errorWords(error)}`);
      throw error;
    });
    return this.#helper;
  }

  async #create(): Promise<Helper> {
    const { createHelper } = await import('./createHelper.ts');
    return createHelper({
      host: await this.#options.host(),
      home: this.#link,
      tasks: this.#tasks,
      closing: this.#closing,
      onProblem: this.#options.log,
    });
  }

  #follow(state: HomeLinkState): void {
    if (this.#stopping) return;
    if (state.removed) {
      this.#stopping = this.#leave();
      return;
    }
    if (state.contact === 'in-reach') {
      this.#name = state.name ?? this.#name;
      this.#keepHome();
      for (const task of this.#tasks.all()) task.line.contact();
    }
    // Between two tries it says nothing new.
    if (state.contact !== 'reaching') this.#tell(state);
  }

  #tell({ contact, quit }: HomeLinkState): void {
    const place = placeOf(this.#link.grant);
    const word = contact === 'in-reach' ? 'inReach' : quit ? 'quit' : 'outOfReach';
    // A home that quit is out of reach as well, until it is back.
    if (word === this.#said || (word === 'outOfReach' && this.#said === 'quit')) return;
    this.#said = word;
    this.#options.say(helperWords[word](place, this.#name));
  }

  #keepHome(): void {
    try {
      const addresses = this.#link.addresses();
      this.#joined.keep({ addresses, ...(this.#name !== null && { name: this.#name }) });
    } catch (error) {
      this.#options.log(`could not keep where the home listens: ${errorWords(error)}`);
    }
  }

  /** The home took this computer off its list: what is set up for it here goes, but for work that it doesn't have. */
  async #leave(): Promise<void> {
    const { dir, say, log } = this.#options;
    const place = placeOf(this.#link.grant);
    say(helperWords.removed(place, this.#name));
    try {
      const name = this.#name ?? place.host;
      this.#joined.leave({ name, reason: 'removed', at: Date.now() });
      await this.#end();
      const { removeHomesWork } = await import('./leaveHome.ts');
      say(helperWords.stays(await removeHomesWork(dir)));
    } catch (error) {
      log(`could not remove what the home left: ${errorWords(error)}`);
    }
    this.#letGo();
    this.#ended.resolve('removed');
  }

  async #end(): Promise<void> {
    await this.#helper?.catch(() => {});
    await this.#closing.disposeAsync();
    await this.#tasks.close();
    await this.#link.close();
  }
}

/** Whether an earlier run left something that has to be ended or told, though no order comes. */
function leftSomething(dir: string, tasks: PlacedTasks): boolean {
  const { jobs } = workFolder(dir);
  const programs = dataPath(dir, 'agent-programs');
  return (
    new FileJobRows(jobs).any() ||
    (existsSync(programs) && readdirSync(programs).length > 0) ||
    tasks.all().some((task) => task.state().exits.length > 0)
  );
}
