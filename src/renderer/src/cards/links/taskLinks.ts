import { LINKED_KEYS_MAX } from '../../frameRealm/limits.ts';

/** What a key is looked up for. */
export interface LinkedTask {
  readonly id: string;
}

export interface TaskLinksHost {
  /** The task of a key on the board; nothing while the board has not been read. */
  readonly onBoard: ((key: string) => LinkedTask | undefined) | undefined;
  /** Looks up keys that the board doesn't list, so that old work opens as well. */
  readonly read: (keys: readonly string[]) => Promise<readonly (LinkedTask & { readonly key: string })[]>;
  /** Tells the body which of its keys are links. */
  readonly tell: (keys: readonly string[]) => void;
  /** The task whose own record shows the body. */
  readonly ownTaskId?: string | undefined;
}

/** The keys of a body that link, in its order: those of tasks, less the task's own on its record. */
export function linkedKeys(
  keys: readonly string[],
  taskOf: (key: string) => LinkedTask | undefined,
  ownTaskId?: string,
): readonly string[] {
  return keys.filter((key) => {
    const task = taskOf(key);
    return task !== undefined && task.id !== ownTaskId;
  });
}

/** The keys that one body names, and the tasks that they are. */
export class TaskLinks {
  readonly #host: () => TaskLinksHost;
  readonly #offBoard = new Map<string, LinkedTask | undefined>();
  #wanted: readonly string[] = [];
  #told = '';

  /** `host` is asked each time, since the board changes while a body is shown. */
  constructor(host: () => TaskLinksHost) {
    this.#host = host;
  }

  taskOf(key: string): LinkedTask | undefined {
    return this.#host().onBoard?.(key) ?? this.#offBoard.get(key);
  }

  /** A document names its keys, for the first time or because its words changed. */
  want(keys: readonly string[]): void {
    this.#wanted = keys;
    this.#told = '';
    this.follow();
  }

  /** Links what the board knows now, and asks once about every other key: a later task comes with the board. */
  follow(): void {
    const { onBoard, read } = this.#host();
    if (!onBoard) return;
    this.#tell();
    const missing = this.#wanted
      .filter((key) => !onBoard(key) && !this.#offBoard.has(key))
      // A script can name other keys for ever.
      .slice(0, LINKED_KEYS_MAX - this.#offBoard.size);
    if (missing.length === 0) return;
    for (const key of missing) this.#offBoard.set(key, undefined);
    read(missing).then(
      (found) => {
        for (const { key, id } of found) this.#offBoard.set(key, { id });
        this.#tell();
      },
      () => {
        // Nobody knows yet: the next board asks again.
        for (const key of missing) this.#offBoard.delete(key);
      },
    );
  }

  #tell(): void {
    const { tell, ownTaskId } = this.#host();
    const keys = linkedKeys(this.#wanted, (key) => this.taskOf(key), ownTaskId);
    const told = keys.join();
    if (told === this.#told) return;
    this.#told = told;
    tell(keys);
  }
}
