import { resolve } from 'node:path';
import { orAborted } from '../common/orAborted.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';

/**
 * Who may use the login that the Claude Code client keeps in a configuration folder, and when.
 *
 * Clients run side by side: each renews and saves the login by itself. A store task (a sign-in, a renewal, the
 * read of the model list) has the store to itself among tasks, and no client starts while one runs or waits.
 *
 * A login is never rewritten under a running client, yet a turn can last hours and so can a person's sign-in.
 * So neither waits for the other's end:
 * - A task that only looks runs beside the clients. One that rewrites the login first asks them to let go
 *   (`withoutClients`). An idle client leaves at once, one in a turn between two calls. One with work in its
 *   background finishes that first. After `LET_GO_LIMIT_MS` each leaves in the midst of it; its turn goes on when
 *   the task has ended. The task hears whose clients it waits for, to show them to the person.
 * - A task has `STORE_TASK_LIMIT_MS`. After that it is told to stop as soon as a client waits for it.
 */
export const STORE_TASK_LIMIT_MS = 10 * 60_000;
export const LET_GO_LIMIT_MS = 5 * 60_000;

/** A client that runs on a store, or wants to. */
export interface StoreClient {
  /** Whose session it serves: a task's id, or the steerwright's. */
  readonly owner: string;
  /** The login is to be rewritten: the client ends as soon as nothing is lost by it, unless the signal aborts. */
  readonly letGo?: (withdrawn: AbortSignal) => void;
}

export interface HeldStore {
  /** Aborts when the task has had its time and clients wait for it. */
  readonly signal: AbortSignal;
  /** Resolves once no client runs on the store; `onWaiting` hears whose clients still do, at each change. */
  withoutClients(onWaiting?: (owners: readonly string[]) => void): Promise<void>;
}

export type StoreTask<Result> = (store: HeldStore) => Promise<Result>;

/**
 * Waits for the store's tasks to end and answers what gives the lease back. A client holds it from just before
 * its start until its process has exited. A request whose signal aborts rejects, and holds nothing.
 */
export function acquireSessionLease(
  configDir: string,
  client: StoreClient,
  signal?: AbortSignal,
): Promise<() => void> {
  return storeOf(configDir).admit(client, signal);
}

export function hasActiveSession(configDir: string): boolean {
  return storeOf(configDir).clients > 0;
}

/** Runs the task once the tasks before it have ended, and answers as it does. */
export function runExclusiveStoreTask<Result>(configDir: string, task: StoreTask<Result>): Promise<Result> {
  return storeOf(configDir).run(task);
}

/** Runs the task only when nobody uses the store now; it never makes anybody wait long. */
export async function tryExclusiveStoreTask<Result>(
  configDir: string,
  task: StoreTask<Result>,
): Promise<{ readonly ran: true; readonly result: Result } | { readonly ran: false }> {
  const store = storeOf(configDir);
  if (hasActiveSession(configDir) || store.hasTask) return { ran: false };
  return { ran: true, result: await store.run(task) };
}

const stores = new Map<string, ClaudeStore>();

function storeOf(configDir: string): ClaudeStore {
  const folder = resolve(configDir);
  const store = stores.get(folder) ?? new ClaudeStore();
  stores.set(folder, store);
  return store;
}

class ClaudeStore {
  readonly #clients = new Set<StoreClient>();
  readonly #queue = new QueueOfOne();
  /** Tasks that run or wait. */
  #tasks = 0;
  #waitingClients = 0;
  #tasksEnded = Promise.withResolvers<void>();
  /** Called at each change of who runs or waits. */
  #onChange: () => void = () => {};

  get clients(): number {
    return this.#clients.size;
  }

  get hasTask(): boolean {
    return this.#tasks > 0;
  }

  async admit(client: StoreClient, signal?: AbortSignal): Promise<() => void> {
    signal?.throwIfAborted();
    this.#waitingClients += 1;
    try {
      while (this.#tasks > 0) {
        this.#onChange();
        await orAborted(this.#tasksEnded.promise, signal);
      }
    } finally {
      this.#waitingClients -= 1;
    }
    this.#clients.add(client);
    return () => {
      if (this.#clients.delete(client)) this.#onChange();
    };
  }

  async run<Result>(task: StoreTask<Result>): Promise<Result> {
    this.#tasks += 1;
    try {
      return await this.#queue.run(() => this.#hold(task));
    } finally {
      this.#tasks -= 1;
      if (this.#tasks === 0) {
        this.#tasksEnded.resolve();
        this.#tasksEnded = Promise.withResolvers();
      }
    }
  }

  async #hold<Result>(task: StoreTask<Result>): Promise<Result> {
    const ended = new AbortController();
    const overtime = new AbortController();
    let isOver = false;
    let onClientsChange = () => {};
    this.#onChange = () => {
      onClientsChange();
      if (isOver && this.#waitingClients > 0) overtime.abort();
    };
    const limit = setTimeout(() => {
      isOver = true;
      this.#onChange();
    }, STORE_TASK_LIMIT_MS).unref();
    const withoutClients: HeldStore['withoutClients'] = (onWaiting) =>
      new Promise((resolve) => {
        onClientsChange = () => {
          if (this.#clients.size === 0) resolve();
          else onWaiting?.([...new Set([...this.#clients].map(({ owner }) => owner))]);
        };
        onClientsChange();
        for (const client of [...this.#clients]) client.letGo?.(ended.signal);
      });
    try {
      return await task({ signal: overtime.signal, withoutClients });
    } finally {
      clearTimeout(limit);
      this.#onChange = () => {};
      ended.abort();
    }
  }
}
