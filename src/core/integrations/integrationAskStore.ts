import { join } from 'node:path';
import { z } from 'zod';
import { outsideAskGone } from '../../shared/i18n/messages.ts';
import { Listeners } from '../common/listeners.ts';
import { RecordFile } from '../common/recordFile.ts';
import {
  type IntegrationAsk,
  type IntegrationOutcome,
  integrationAskSchema,
  isSameCall,
  newAskId,
  removedWords,
} from './integrationAsk.ts';
import type { IntegrationCaller } from './integrationBinding.ts';

/** Which of the calls that wait are over, and why. */
export interface EndedAsks {
  /** Only this caller's. */
  readonly by?: IntegrationCaller;
  readonly isOver: (ask: IntegrationAsk) => boolean;
  /** In words for whoever made the call. */
  readonly why: (ask: IntegrationAsk) => string;
}

/** What holds calls for the captain, and shows them. */
export interface IntegrationAskHost {
  /** The asks of tasks, which lie on their records. */
  readonly tasks: {
    /** Answers the ask that waits: an earlier one, where that is the same call. */
    keep(taskId: string, ask: IntegrationAsk): IntegrationAsk;
    /** Once. Nothing for a task that is closed. */
    take(taskId: string, askId: string): IntegrationAsk | undefined;
    record(taskId: string, askId: string, outcome: IntegrationOutcome): void;
  };
  /** Puts a kept ask before the captain and answers the card that it waits on. Throws when it can't. */
  present(caller: IntegrationCaller, ask: IntegrationAsk): string;
  /** Brings a card before the captain again; false for one that is gone. */
  showOpenCard(card: string): boolean;
  /** Lets go of calls that no click may run any more, with their cards, and tells whoever waits for them. */
  end(ended: EndedAsks): void;
}

/** Taken once, or why not, in words for the captain. */
export type IntegrationAskTaken = { readonly ask: IntegrationAsk } | { readonly refused: string };

/** What keeping a call came to. A panel isn't heard again on what the captain declined. */
export interface IntegrationAskKept {
  readonly id: string;
  readonly state: 'asking' | 'declined';
  readonly card?: string | undefined;
}

const keptSchema = z.object({
  ask: integrationAskSchema,
  /** `sending` has been taken: it never leaves a second time, whatever became of it. */
  state: z.enum(['asking', 'sending', 'declined']),
  card: z.string().optional(),
});
type Kept = z.infer<typeof keptSchema>;

/** The calls that wait for the captain's click. A task's lie on its record, those of the steerwright and of panels here. */
export class IntegrationAskStore {
  readonly #host: IntegrationAskHost & { now(): number };
  readonly #file: RecordFile<readonly Kept[]>;
  readonly #changes = new Listeners<[]>();

  constructor(folder: string, host: IntegrationAskHost & { now(): number }) {
    this.#host = host;
    this.#file = new RecordFile(join(folder, 'asks.json'), z.array(keptSchema), []);
  }

  get onChange() {
    return this.#changes.subscribe;
  }

  /** Keeps a call and shows it to the captain. Throws when either fails: then nothing is kept here. */
  keep(caller: IntegrationCaller, ask: IntegrationAsk): IntegrationAskKept {
    if (caller.kind === 'task') {
      const kept = this.#host.tasks.keep(caller.taskId, ask);
      return { id: kept.id, state: 'asking', card: this.#host.present(caller, kept) };
    }
    const held = this.#file.readSaved().find((one) => isHeldFor(one, ask));
    if (held?.state === 'declined') return { id: held.ask.id, state: 'declined' };
    if (held) return { id: held.ask.id, state: 'asking', card: held.card };
    return { id: ask.id, state: 'asking', card: this.#raise(caller, ask, []) };
  }

  /** Hands a call out to be sent, once. */
  take(caller: IntegrationCaller, askId: string): IntegrationAskTaken {
    if (caller.kind === 'task') {
      const ask = this.#host.tasks.take(caller.taskId, askId);
      return ask ? { ask } : { refused: outsideAskGone() };
    }
    const kept = this.#file.readSaved();
    const found = kept.find(({ ask }) => ask.id === askId && ask.panel === panelOf(caller));
    if (found?.state !== 'asking') return { refused: outsideAskGone() };
    this.#write(kept.map((one) => (one === found ? { ...one, state: 'sending' } : one)));
    return { ask: found.ask };
  }

  record(caller: IntegrationCaller, askId: string, outcome: IntegrationOutcome, isDeclined: boolean): void {
    if (caller.kind === 'task') {
      this.#host.tasks.record(caller.taskId, askId, outcome);
      return;
    }
    this.#write(
      this.#file.readSaved().flatMap((one): readonly Kept[] => {
        if (one.ask.id !== askId) return [one];
        if (!isDeclined || caller.kind !== 'panel') return [];
        // The service's own words don't stay. It asks anew when the call does.
        const { confirming: _, ...ask } = one.ask;
        return [{ ...one, ask, state: 'declined' }];
      }),
    );
  }

  /** No click may run a call that its caller made anew, and that needs none by now. */
  endSame(caller: IntegrationCaller, isSame: (ask: IntegrationAsk) => boolean): void {
    const why = 'The same call was made again and needed no click, so it took the place of this one.';
    this.#host.end({ by: caller, isOver: isSame, why: () => why });
  }

  /** Nothing waits for a service that isn't connected any more. */
  endOthers(connected: ReadonlySet<string>): void {
    this.#host.end({
      isOver: ({ integration }) => !connected.has(integration),
      why: removedWords,
    });
  }

  /** Drops asks that are over, and answers those that waited for a click. What has left stays until its answer came. */
  drop(isOver: (ask: IntegrationAsk) => boolean): readonly Kept[] {
    const kept = this.#file.read();
    const over = kept.filter(({ ask, state }) => state !== 'sending' && isOver(ask));
    if (over.length > 0) this.#write(kept.filter((one) => !over.includes(one)));
    return over.filter(({ state }) => state === 'asking');
  }

  /** The captain lets a panel ask once more, `anew` as things stand now. False when it holds no such ask. */
  askAgain(
    panel: string,
    integration: string,
    action: string,
    anew: (ask: IntegrationAsk) => IntegrationAsk,
  ): boolean {
    const held = this.#file
      .readSaved()
      .find(({ ask }) => ask.panel === panel && ask.integration === integration && ask.action === action);
    if (held === undefined) return false;
    if (held.state === 'sending') return true;
    const isShown = held.state === 'asking' && held.card !== undefined && this.#host.showOpenCard(held.card);
    if (!isShown) {
      const ask = { ...anew(held.ask), id: newAskId(), at: this.#host.now() };
      this.#raise({ kind: 'panel', key: panel }, ask, [held]);
    }
    return true;
  }

  /** What waits for a click. */
  waiting(): readonly Kept[] {
    return this.#file.read().filter(({ state }) => state === 'asking');
  }

  /** Puts what waits before the captain once more. */
  showAgain(askId: string): void {
    const kept = this.#file.readSaved();
    const found = kept.find(({ ask, state }) => ask.id === askId && state === 'asking');
    if (!found) return;
    const { panel } = found.ask;
    const caller = panel === undefined ? STEERWRIGHT : ({ kind: 'panel', key: panel } as const);
    const card = this.#host.present(caller, found.ask);
    this.#write(kept.map((one) => (one === found ? { ...one, card } : one)));
  }

  /** What a panel asked for, for its marks. */
  held(panel?: string): readonly Kept[] {
    return this.#file.read().filter(({ ask }) => ask.panel === panel);
  }

  /** At launch: the calls that had left, or were about to, as the app ended. Nobody knows what became of them. */
  takeCutOff(): readonly IntegrationAsk[] {
    const kept = this.#file.read();
    const cutOff = kept.filter(({ state }) => state === 'sending');
    if (cutOff.length > 0) this.#write(kept.filter(({ state }) => state !== 'sending'));
    return cutOff.map(({ ask }) => ask);
  }

  #write(kept: readonly Kept[]): void {
    this.#file.write(kept);
    this.#changes.tell();
  }

  /** On the record before it is shown, so that no card stands for a call that nobody kept. */
  #raise(caller: IntegrationCaller, ask: IntegrationAsk, instead: readonly Kept[]): string {
    const before = this.#file.readSaved();
    const others = before.filter(({ ask: { id } }) => !instead.some((one) => one.ask.id === id));
    this.#write([...others, { ask, state: 'asking' }]);
    try {
      const card = this.#host.present(caller, ask);
      this.#write([...others, { ask, state: 'asking', card }]);
      return card;
    } catch (error) {
      this.#write(before);
      throw error;
    }
  }
}

const STEERWRIGHT: IntegrationCaller = { kind: 'steerwright' };

function panelOf(caller: IntegrationCaller): string | undefined {
  return caller.kind === 'panel' ? caller.key : undefined;
}

/** A panel asks once for an action, whatever its input; the steerwright once for a call. */
function isHeldFor({ ask: held, state }: Kept, ask: IntegrationAsk): boolean {
  if (held.panel !== ask.panel) return false;
  if (ask.panel === undefined) return state === 'asking' && isSameCall(held, ask);
  return held.integration === ask.integration && held.action === ask.action;
}
