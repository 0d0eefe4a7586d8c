import { randomUUID } from 'node:crypto';
import { pathToFileURL } from 'node:url';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { panelStoreAskSchema, type StoreValue, storeValueSchema } from '../../../shared/panels/panelStore.ts';
import type { PanelStop } from '../../../shared/panels/snapshot.ts';
import { LoopTurns } from '../../common/loopTurns.ts';
import type { HostChildProcess } from '../../host.ts';
import type { PanelServerIdentity, PanelServerRun, PanelServerServices } from '../extensions/panelServers.ts';
import { endSurely } from './endSurely.ts';
import {
  MIN_BACKGROUND_INTERVAL_MS,
  type PanelChildMessage,
  type PanelParentMessage,
  type PanelStartMessage,
  panelChildMessageSchema,
} from './messages.ts';
import { PanelStoppedError } from './panelStoppedError.ts';
import type { PanelStops } from './panelStops.ts';
import { type PanelClock, PanelWatch, type RuntimeSettings } from './panelWatch.ts';

export interface PanelRuntimeOptions extends RuntimeSettings {
  readonly stops: PanelStops;
  readonly clock: PanelClock;
  /** Kills a process by its number. */
  readonly killPid: (pid: number) => void;
  /** Hears of each runtime that is stopped. */
  readonly onStop?: (runtime: PanelRuntime, stop: PanelStop) => void;
  /** Hears of each that is over, however it ended. */
  readonly onOver: (runtime: PanelRuntime) => void;
}

type Said<Type extends PanelChildMessage['type']> = Extract<PanelChildMessage, { readonly type: Type }>;

/** A module that asks for more at once is refused. */
const ASKS_MAX = 1_000;
const STORE = 'store.';

/** One server module in its process. */
export class PanelRuntime implements PanelServerRun {
  readonly identity: PanelServerIdentity;
  readonly #child: HostChildProcess;
  readonly #services: PanelServerServices;
  readonly #options: PanelRuntimeOptions;
  readonly #watch: PanelWatch;
  readonly #loaded = Promise.withResolvers<void>();
  readonly #calls = new Map<number, PromiseWithResolvers<StoreValue>>();
  readonly #turns = new LoopTurns();
  /** The period of each background job. */
  readonly #jobs = new Map<string, number>();
  #actions: readonly string[] = [];
  /** Once it has been stopped or ended: what later calls are told. */
  #over: PanelStoppedError | undefined;
  #callsMade = 0;
  #asksWaiting = 0;

  constructor(
    identity: PanelServerIdentity,
    child: HostChildProcess,
    services: PanelServerServices,
    options: PanelRuntimeOptions,
  ) {
    this.identity = identity;
    this.#child = child;
    this.#services = services;
    this.#options = options;
    this.#watch = new PanelWatch(options, options.clock, (silentMs) => this.#stop('unresponsive', silentMs));
    child.onMessage((message) => this.#hear(message));
    // The last lines of a process that has ended say why.
    child.onOutput?.((line, stream) => services.log(`${stream}: ${line}`));
    child.onExit(() => this.#stop('exited', null));
  }

  get actions(): readonly string[] {
    return this.#actions;
  }

  /** Resolves once the module has loaded; rejects with its own words when it can't be. */
  load(entryPath: string, how: Pick<PanelStartMessage, 'modules' | 'confined'>): Promise<void> {
    const { beatMs } = this.#options;
    const entry = pathToFileURL(entryPath).href;
    this.#say({ type: 'start', entry, beatMs, minIntervalMs: MIN_BACKGROUND_INTERVAL_MS, ...how });
    return this.#loaded.promise;
  }

  /** Runs an action of the module; rejects with its own words when it fails. */
  invoke(action: string, input?: StoreValue): Promise<StoreValue> {
    if (this.#over) return Promise.reject(this.#over);
    this.#callsMade += 1;
    const answer = Promise.withResolvers<StoreValue>();
    this.#calls.set(this.#callsMade, answer);
    this.#say({ type: 'invoke', call: this.#callsMade, action, input });
    return answer.promise;
  }

  /** Ends it for good; nothing is wrong with it. */
  dispose(): void {
    if (this.#over) return;
    this.#finish(PanelStoppedError.ended(), PanelStoppedError.ended());
    endSurely(this.#child, this.#options);
  }

  #stop(reason: PanelStop['reason'], silentMs: number | null): void {
    if (this.#over) return;
    const { stops, clock, onStop } = this.#options;
    const { id, version } = this.identity;
    const stop: PanelStop = {
      incidentId: randomUUID(),
      reason,
      at: clock.now(),
      silentMs,
      termination: reason === 'exited' ? 'confirmed' : 'pending',
      version,
    };
    tried(() => stops.hold(id, stop));
    this.#finish(PanelStoppedError.since(stop), PanelStoppedError.now(reason));
    onStop?.(this, stop);
    if (reason === 'exited') return;
    endSurely(this.#child, this.#options, (outcome) =>
      tried(() => stops.ended(id, stop.incidentId, outcome)),
    );
  }

  /** From here on it is over: those who wait are told one thing, those who come another. */
  #finish(later: PanelStoppedError, waiting: Error): void {
    this.#over = later;
    this.#watch.end();
    this.#options.onOver(this);
    this.#loaded.reject(waiting);
    for (const call of this.#calls.values()) call.reject(waiting);
    this.#calls.clear();
  }

  #hear(told: unknown): void {
    const message = panelChildMessageSchema.safeParse(told).data;
    if (this.#over || !message) return;
    if (message.type === 'beat') this.#watch.beat();
    else if (message.type === 'loaded') this.#hasLoaded(message);
    else if (message.type === 'failed') this.#isNoModule(message.message);
    else if (message.type === 'result') this.#answerCall(message);
    else if (message.type === 'ask') void this.#answerAsk(message);
    else this.#hasRun(message);
  }

  #hasLoaded({ actions, background }: Said<'loaded'>): void {
    this.#actions = actions;
    for (const { id, everyMs } of background) this.#jobs.set(id, everyMs);
    this.#watch.loaded();
    this.#loaded.resolve();
  }

  #isNoModule(words: string): void {
    this.#finish(PanelStoppedError.ended(), new Error(words));
    endSurely(this.#child, this.#options);
  }

  #hasRun(run: Said<'ran'>): void {
    const everyMs = this.#jobs.get(run.task);
    if (everyMs !== undefined) this.#services.ran(run.task, everyMs, run.ok ? null : run.message);
  }

  #answerCall(result: Said<'result'>): void {
    const call = this.#calls.get(result.call);
    this.#calls.delete(result.call);
    try {
      if (!result.ok) throw new Error(result.message);
      call?.resolve(storeValueSchema.parse(result.value));
    } catch (error) {
      call?.reject(error);
    }
  }

  /** A module that asks without end gets its answers one by one, and the app its own work done in between. */
  async #answerAsk({ ask, op, input }: Said<'ask'>): Promise<void> {
    this.#asksWaiting += 1;
    if (this.#asksWaiting <= ASKS_MAX) await this.#turns.next();
    this.#asksWaiting -= 1;
    if (this.#over) return;
    try {
      if (this.#asksWaiting >= ASKS_MAX) throw new Error(`More than ${ASKS_MAX} requests wait already.`);
      this.#say({ type: 'answer', ask, ok: true, value: this.#serve(op, input) ?? null });
    } catch (error) {
      this.#say({
        type: 'answer',
        ask,
        ok: false,
        message: errorWords(error),
      });
    }
  }

  #serve(op: string, [first, ...more]: readonly unknown[]): StoreValue | undefined {
    const { store, log } = this.#services;
    if (op === 'log') {
      log(String(first));
      return;
    }
    if (!op.startsWith(STORE)) throw new Error(`There is no "${op}".`);
    const asked = { op: op.slice(STORE.length), key: first, ...(more.length > 0 && { value: more[0] }) };
    const { data: ask, error } = panelStoreAskSchema.safeParse(asked);
    if (!ask) throw new Error(`${op}: ${error.issues[0]?.message}`);
    if (ask.op === 'get') return store.get(ask.key);
    if (ask.op === 'set') store.set(ask.key, ask.value);
    else store.delete(ask.key);
    return;
  }

  #say(message: PanelParentMessage): void {
    this.#child.postMessage(message);
  }
}

/** Whatever the record says, a process that hangs is ended. */
function tried(write: () => void): void {
  try {
    write();
  } catch (error) {
    console.error('[panels] The stop of a panel was not written down:', error);
  }
}
