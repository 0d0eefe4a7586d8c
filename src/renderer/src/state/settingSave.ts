import { newestAnswer } from '../../../shared/common/newestAnswer.ts';
import {
  settingSaveNotLoaded,
  settingSaveNotReloaded,
  settingSaveReopen,
} from '../../../shared/i18n/messages.ts';
import { failureWords } from '../common/failureWords.ts';

export interface SettingSaveState<Value> {
  /** What the home last said is saved; null before it was read. */
  readonly value: Value | null;
  /** What went wrong, in the person's words. */
  readonly error: string | null;
  readonly saving: boolean;
}

export interface SettingSaveOptions<Value> {
  readonly read: () => Promise<Value>;
  readonly show: (state: SettingSaveState<Value>) => void;
  /** What the person can do when even the saved value can't be read again. */
  readonly recoveryHint?: () => string;
}

/**
 * One setting's way to the home and back. Writes run in the order they were asked, each with the read that follows a
 * refused one; an older read never takes the place of a newer answer.
 */
export class SettingSave<Value> {
  readonly #options: SettingSaveOptions<Value>;
  #state: SettingSaveState<Value> = { value: null, error: null, saving: false };
  #readFailed = false;
  /** A read is overtaken by each save, recovery and push, and by the answer of a later read. */
  readonly #reads = newestAnswer();
  #writes: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  constructor(options: SettingSaveOptions<Value>) {
    this.#options = options;
  }

  /** Reads the saved value, unless a write is under way. Asked for by the person, it rejects with what went wrong. */
  async refresh(asked = false): Promise<void> {
    if (this.#waiting > 0) return;
    const isNewest = this.#reads.begin();
    try {
      const value = await this.#options.read();
      if (!isNewest()) return;
      this.#show({ value, ...(this.#readFailed && { error: null }) });
      this.#readFailed = false;
    } catch (error) {
      if (asked) throw error;
      if (!isNewest()) return;
      this.#show({ error: settingSaveNotLoaded() });
      this.#readFailed = true;
    }
  }

  /** Takes a value that the home pushed. */
  apply(value: Value): void {
    this.#settle({ value, error: null, saving: false });
  }

  /** Runs a write that answers what is saved now; false when it was refused. */
  save(write: () => Promise<Value>): Promise<boolean> {
    this.#waiting += 1;
    const saved = this.#writes.then(() => this.#write(write));
    this.#writes = saved;
    return saved.finally(() => {
      this.#waiting -= 1;
    });
  }

  async #write(write: () => Promise<Value>): Promise<boolean> {
    this.#settle({ error: null, saving: true });
    try {
      this.#settle({ value: await write(), saving: false });
      return true;
    } catch (error) {
      await this.#recover(failureWords(error));
      return false;
    }
  }

  /** A refused write may have saved a part: what is shown is what is there. */
  async #recover(problem: string): Promise<void> {
    try {
      this.#settle({ value: await this.#options.read(), error: problem, saving: false });
    } catch {
      const hint = (this.#options.recoveryHint ?? settingSaveReopen)();
      this.#settle({ error: settingSaveNotReloaded({ problem, hint }), saving: false });
    }
  }

  #settle(change: Partial<SettingSaveState<Value>>): void {
    this.#reads.overtake();
    this.#readFailed = false;
    this.#show(change);
  }

  #show(change: Partial<SettingSaveState<Value>>): void {
    this.#state = { ...this.#state, ...change };
    this.#options.show(this.#state);
  }
}
