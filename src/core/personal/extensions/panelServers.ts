import { errorWords } from '../../../shared/common/errorWords.ts';
import type { StoreSlice, StoreValue } from '../../../shared/panels/panelStore.ts';
import type { PanelFailingRead, PanelStop } from '../../../shared/panels/snapshot.ts';
import type { CompiledModule } from '../compiler/compilePersonalModule.ts';
import type { PersonalStore } from '../personalStore.ts';
import { storeOf } from '../storeSlices.ts';

/** A server module that runs. */
export interface PanelServerRun {
  invoke(action: string, input?: StoreValue): Promise<StoreValue>;
  /** Ends it for good, without a word. */
  dispose(): void;
}

export interface PanelServerIdentity {
  readonly id: string;
  /** Of its compiled module. */
  readonly version: string;
}

/** What one panel's server module is given. */
export interface PanelServerServices {
  readonly store: {
    get(key: string): StoreValue | undefined;
    set(key: string, value: StoreValue): void;
    delete(key: string): void;
  };
  log(line: string): void;
  /** One run of a background job is over; with its words when it failed. */
  ran(job: string, everyMs: number, failure: string | null): void;
}

/** What runs server modules, each in a process of its own. */
export interface PanelServerHost {
  start(
    identity: PanelServerIdentity,
    entryPath: string,
    services: PanelServerServices,
    options: { readonly confined: boolean },
  ): Promise<PanelServerRun>;
  /** The stop that keeps a panel from running. */
  holding(identity: PanelServerIdentity): PanelStop | null;
  /** Lets a stopped panel run again; answers whether one was stopped. */
  release(id: string): boolean;
  /** Hears of each panel that was stopped, and of what becomes of its process. */
  subscribe(listener: (id: string) => void): () => void;
  log(panel: string, line: string): void;
}

export interface PanelServersOptions {
  readonly host: PanelServerHost;
  readonly store: Pick<PersonalStore, 'get' | 'set' | 'delete' | 'empty'>;
  readonly now: () => number;
  /** Something that is told of a panel has changed. */
  readonly changed: () => void;
}

interface Server {
  readonly version: string;
  readonly run: Promise<PanelServerRun>;
  /** Why it could not be started. */
  error: string | null;
  readonly failing: Map<string, PanelFailingRead>;
}

/** How a panel's server module stands. */
export interface PanelServerState {
  readonly error: string | null;
  readonly stopped: PanelStop | null;
  readonly failing: readonly PanelFailingRead[];
}

/** The server modules of the panels there are: for each panel one, and another for the one that is still being built. */
export class PanelServers {
  readonly #options: PanelServersOptions;
  /** By the store that they write to. */
  readonly #servers = new Map<string, Server>();

  constructor(options: PanelServersOptions) {
    this.#options = options;
    options.host.subscribe(() => options.changed());
  }

  /** Runs exactly these, each in the version given. Settles once each has started, or failed to. */
  async keep(
    wanted: readonly (StoreSlice & { readonly module: CompiledModule; readonly confined: boolean })[],
  ): Promise<void> {
    const stores = new Map(wanted.map((each) => [storeOf(each), each]));
    for (const [store, server] of this.#servers) {
      if (stores.get(store)?.module.hash !== server.version) this.#end(store);
    }
    for (const [store, { extensionId, module, confined }] of stores) {
      if (!this.#servers.has(store)) this.#start(store, extensionId, module, confined);
    }
    await Promise.allSettled([...this.#servers.values()].map(({ run }) => run));
  }

  stateOf(slice: StoreSlice): PanelServerState {
    const server = this.#servers.get(storeOf(slice));
    if (server === undefined) return { error: null, stopped: null, failing: [] };
    const stopped = this.#options.host.holding({ id: slice.extensionId, version: server.version });
    return { error: stopped ? null : server.error, stopped, failing: [...server.failing.values()] };
  }

  async invoke(slice: StoreSlice, action: string, input?: StoreValue): Promise<StoreValue> {
    const server = this.#servers.get(storeOf(slice));
    if (server === undefined) throw new Error(`${slice.extensionId} has no server.ts that runs`);
    return (await server.run).invoke(action, input);
  }

  /** Lets a stopped panel run again; the next `keep` starts it. Answers whether it was stopped. */
  release(id: string): boolean {
    if (!this.#options.host.release(id)) return false;
    for (const draft of [{}, { draft: true } as const]) this.#end(storeOf({ extensionId: id, ...draft }));
    return true;
  }

  #start(store: string, id: string, { hash, entryPath }: CompiledModule, confined: boolean): void {
    const { host, changed } = this.#options;
    const failing = new Map<string, PanelFailingRead>();
    const services = this.#servicesOf(store, id, failing);
    const run = host.start({ id, version: hash }, entryPath, services, { confined });
    const server: Server = { version: hash, run, error: null, failing };
    this.#servers.set(store, server);
    run.catch((error: unknown) => {
      server.error = errorWords(error);
      changed();
    });
  }

  #servicesOf(store: string, id: string, failing: Map<string, PanelFailingRead>): PanelServerServices {
    const { host, store: kept, now, changed } = this.#options;
    return {
      store: {
        get: (key) => kept.get(store, key),
        set: (key, value) => kept.set(store, key, value),
        delete: (key) => kept.delete(store, key),
      },
      log: (line) => host.log(id, line),
      ran: (task, _everyMs, failure) => {
        const before = failing.get(task);
        if (failure === null && before === undefined) return;
        if (failure === null) failing.delete(task);
        else {
          const { since, tries } = before ?? { since: now(), tries: 0 };
          failing.set(task, { read: { kind: 'background', task }, since, tries: tries + 1 });
        }
        changed();
      },
    };
  }

  #end(store: string): void {
    const server = this.#servers.get(store);
    this.#servers.delete(store);
    server?.run.then(
      (run) => run.dispose(),
      () => {},
    );
  }
}
