import { z } from 'zod';
import { RecordFile } from '../common/recordFile.ts';
import type { HeldConversation } from './heldConversation.ts';

/** A home that asks nothing more for so long updates nothing here: the crew goes on. */
export const SAVE_KEPT_MS = 15 * 60_000;

export interface UpdateSavesHost {
  /** Outlives the restart that the update brings. */
  readonly file: string;
  readonly held: () => Iterable<readonly [task: string, held: HeldConversation]>;
  /** Resolves once the home has all that the task's conversation told. */
  readonly flushed: (task: string) => Promise<void>;
}

interface Save {
  /** How many times the home has asked for it. */
  asked: number;
  /** By the tasks whose turns are to stop. */
  readonly stops: Map<string, Promise<Awaited<ReturnType<HeldConversation['stopSafely']>>>>;
  readonly takenBack: AbortController;
  readonly over: PromiseWithResolvers<void>;
  letsGo?: NodeJS.Timeout;
}

const schema = z.object({ stopped: z.array(z.string()) });

/** Has the crewmates here stand still before this computer's app is replaced, and says whom the home has to wake behind that. */
export class UpdateSaves {
  readonly #host: UpdateSavesHost;
  readonly #file: RecordFile<{ readonly stopped: readonly string[] }>;
  #save: Save | undefined;

  constructor(host: UpdateSavesHost) {
    this.#host = host;
    this.#file = new RecordFile(host.file, schema, { stopped: [] });
  }

  /** Resolves as soon as a turn may begin. */
  async free(): Promise<void> {
    while (this.#save) await this.#save.over.promise;
  }

  /** Resolves once the crew's work is saved, also at the home. */
  async save(): Promise<{ readonly stopped: string[] }> {
    this.#save ??= this.#begin();
    const save = this.#save;
    save.asked += 1;
    clearTimeout(save.letsGo);
    save.letsGo = setTimeout(() => void this.#end(save), SAVE_KEPT_MS).unref();
    let asked: number;
    do {
      asked = save.asked;
      this.#stopWorking(save);
      await Promise.all(save.stops.values());
      if (this.#save !== save) break;
      const told = Promise.all(Array.from(this.#host.held(), ([task]) => this.#host.flushed(task)));
      await Promise.race([told, save.over.promise]);
    } while (this.#save === save && save.asked !== asked);
    return this.#stopped();
  }

  async release(): Promise<{ readonly stopped: string[]; readonly withdrawn: string[] }> {
    const withdrawn = this.#save ? await this.#end(this.#save) : [];
    return { ...this.#stopped(), withdrawn };
  }

  /** Whoever waits for a turn hears that there is none. */
  close(): void {
    clearTimeout(this.#save?.letsGo);
    this.#save?.over.resolve();
    this.#save = undefined;
  }

  #begin(): Save {
    this.#file.write({ stopped: [] });
    return {
      ...{ asked: 0, stops: new Map(), takenBack: new AbortController() },
      over: Promise.withResolvers(),
    };
  }

  #stopWorking({ stops, takenBack }: Save): void {
    for (const [task, held] of this.#host.held()) {
      if (stops.has(task) || !held.isWorking) continue;
      const stop = held.stopSafely(takenBack.signal).then((outcome) => {
        if (outcome === 'stopped') this.#file.write({ stopped: [...this.#file.read().stopped, task] });
        return outcome;
      });
      stops.set(task, stop);
      // The home hears of it, and its next ask tries again.
      stop.catch(() => stops.delete(task));
    }
  }

  /** Takes back the stops that haven't happened, and answers whose they were. */
  async #end(save: Save): Promise<string[]> {
    this.#save = undefined;
    clearTimeout(save.letsGo);
    save.takenBack.abort();
    const outcomes = await Promise.all(
      Array.from(save.stops, async ([task, stop]) => ({ task, outcome: await stop.catch(() => 'ended') })),
    );
    save.over.resolve();
    return outcomes.flatMap(({ task, outcome }) => (outcome === 'withdrawn' ? task : []));
  }

  #stopped(): { readonly stopped: string[] } {
    return { stopped: [...this.#file.read().stopped] };
  }
}
