import { excerpt } from '../../shared/common/cutText.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { withoutFences } from '../../shared/outsideWords.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import { fenceOutside } from '../common/fenceOutside.ts';
import { schemaThread } from '../common/schemaThread.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { KeptWords } from '../storage/outsideWordsStore.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS } from '../tools/answerFiles.ts';
import {
  type IntegrationApprovalChoice,
  type IntegrationAsk,
  type IntegrationAskSent,
  type IntegrationConfirming,
  type IntegrationOutcome,
  isSameCall,
  newAskId,
  removedWords,
  type SameCall,
} from './integrationAsk.ts';
import type { IntegrationAskStore } from './integrationAskStore.ts';
import {
  type IntegrationActionSpec,
  type IntegrationAnswer,
  type IntegrationCaller,
  IntegrationOutcomeUnknown,
  IntegrationRefusal,
} from './integrationBinding.ts';
import { type ConnectedRow, type IntegrationRows, runnableAction } from './integrationRows.ts';

/** What a panel's manifest names of one integration. */
export interface PanelReach {
  readonly actions: readonly string[];
  readonly events: readonly string[];
}

/** By the names of integrations. */
export type PanelIntegrationsReach = Readonly<Record<string, PanelReach>>;

export interface IntegrationCallsHost {
  readonly rows: IntegrationRows;
  readonly asks: IntegrationAskStore;
  readonly tasks: Pick<TaskService, 'get'> & {
    readonly delivery: Pick<TaskService['delivery'], 'markReaderHolds'>;
  };
  /** What a panel may reach now; nothing for a panel that is gone. */
  readonly panelReach: (key: string) => PanelIntegrationsReach | undefined;
  /** Notes that a caller reads words which may be kept for some days only. */
  readonly noteRead: (caller: IntegrationCaller, words: KeptWords) => void;
  /** Of the words that a panel has read, those that may be kept for the fewest days. */
  readonly readByPanel: (key: string) => KeptWords | undefined;
  readonly allowAlways: (id: string, action: string) => void;
  readonly now: () => number;
}

export interface IntegrationCall {
  readonly integration: string;
  readonly action: string;
  readonly input?: Readonly<Record<string, unknown>>;
  /** Why the caller needs it, for the captain. */
  readonly reason?: string;
  readonly signal?: AbortSignal;
}

export interface IntegrationServed {
  readonly text: string;
  readonly refused?: 'refused' | 'invalid';
  /** The service failed, and didn't refuse. */
  readonly isFailure?: true;
  /** What ran does so much. */
  readonly effect?: IntegrationActionSpec['effect'];
  /** It waits for the captain, or they declined it. */
  readonly held?: 'asking' | 'declined';
  /** The app's own card on which the call waits. */
  readonly card?: string;
}

/** What a call that was let through came to. */
interface Ran {
  readonly outcome: IntegrationOutcome;
  readonly served: IntegrationServed;
  /** Whether the served words are the service's. */
  readonly isAnswer?: true;
  readonly confirming?: IntegrationConfirming;
}

/** A call that may run now, but for the captain's click. */
interface Runnable {
  readonly row: ConnectedRow;
  readonly spec: IntegrationActionSpec;
  readonly input: Readonly<Record<string, unknown>>;
}

/** So much of an answer reaches the steerwright after the captain's click. */
export const TOLD_CHARACTERS = 10_000;
/** So much of an answer that it asked for itself: strangers write mails of any length, and its conversation goes on for long. */
const SEAT_CHARACTERS = ANSWER_WHOLE_MAX_CHARACTERS - 1_000;
const STEERWRIGHT: IntegrationCaller = { kind: 'steerwright' };
/** For words of a kind that has no fence of its own. */
export const READER_LABEL = 'integration-data';
const NOT_NOW = 'The captain chose Not now. Nothing was sent.';
const READER_ONCE =
  'This task reads words strangers can write, so a change runs on "Only this time" alone. Nothing was sent.';
const OTHER_ACCOUNT = 'is signed in to another account than when the call was kept. Nothing was sent.';
const DOES_MORE = 'The action changes things by now, and the card said that it only reads. Nothing was sent.';
const ASKS_FIRST = 'The service asks the captain before it acts. Nothing was done yet.';

/** The one road of every call to an outside service, whoever makes it and whether or not it waited for the captain. */
export class IntegrationCalls {
  readonly #host: IntegrationCallsHost;

  constructor(host: IntegrationCallsHost) {
    this.#host = host;
  }

  async call(caller: IntegrationCaller, call: IntegrationCall): Promise<IntegrationServed> {
    const { integration, action, input = {}, reason, signal } = call;
    try {
      const find = () => this.#runnable(caller, this.#named(caller, integration, action), action, input);
      const misfit = await inputMisfit(find());
      if (misfit !== undefined) return { text: misfit, refused: 'invalid' };
      // The captain may have changed something while the input was checked.
      const found = find();
      const waits = this.#waitsBecause(caller, found);
      if (waits !== undefined) return this.#hold(caller, found, waits, reason);
      const called = sameCallOf(found);
      this.#host.asks.endSame(caller, (ask) => isSameCall(ask, called));
      const { outcome, served, confirming } = await this.#run(caller, found, { signal });
      if (outcome.kind !== 'refused' && found.spec.effect !== 'reads') {
        this.#host.asks.endSame(caller, ({ confirming: _, ...ask }) => isSameCall(ask, called));
      }
      return confirming ? this.#hold(caller, found, ASKS_FIRST, reason, confirming) : served;
    } catch (error) {
      if (error instanceof IntegrationRefusal) return { text: error.message, refused: 'refused' };
      throw error;
    }
  }

  /** The captain's click on a kept call. Throws, in words for them, when none waits by that id. */
  async sendAsk(
    caller: IntegrationCaller,
    askId: string,
    choice: IntegrationApprovalChoice,
  ): Promise<IntegrationAskSent> {
    const { asks, rows } = this.#host;
    const taken = asks.take(caller, askId);
    if ('refused' in taken) throw new IntegrationRefusal(taken.refused);
    const { ask } = taken;
    const ran = await this.#answer(caller, ask, choice);
    const { served, isAnswer, confirming } = ran;
    let { outcome } = ran;
    asks.record(caller, askId, outcome, choice === 'deny');
    try {
      if (confirming) asks.keep(caller, { ...ask, id: newAskId(), at: this.#host.now(), confirming });
    } catch (error) {
      outcome = { kind: 'refused', why: notKept(error) };
    }
    return {
      ok: outcome.kind === 'answered',
      ask,
      call: ask.action,
      place: rows.byId(ask.integration)?.name ?? ask.place,
      outcome,
      ...(isAnswer && { answer: served.text }),
    };
  }

  /** Lets a panel put a call before the captain once more, as it would run now. False when it holds no such call. */
  askAgain(panel: string, integration: string, action: string): boolean {
    const row = this.#host.rows.byId(integration);
    if (row === undefined) return false;
    const { name: place, connection } = row;
    return this.#host.asks.askAgain(panel, integration, action, ({ account: _, ...ask }) => ({
      ...{
        ...ask,
        place,
        effect: connection.actions.find(({ name }) => name === action)?.effect ?? ask.effect,
      },
      ...accountOf(row),
    }));
  }

  /** Whether the captain's "Always allow" lets the caller run an action without a click. */
  runsAlways(
    caller: IntegrationCaller,
    { binding, settings }: ConnectedRow,
    spec: IntegrationActionSpec,
  ): boolean {
    const isHeldBack = this.#isReader(caller) && (spec.effect !== 'reads' || binding.kind === 'mcp');
    return settings.always.has(spec.name) && !isHeldBack;
  }

  async #answer(
    caller: IntegrationCaller,
    ask: IntegrationAsk,
    choice: IntegrationApprovalChoice,
  ): Promise<Ran> {
    if (choice === 'deny') return refusedRun(NOT_NOW);
    try {
      const find = () => {
        const row = this.#host.rows.byId(ask.integration);
        const { since = 0, account } = row?.connection ?? {};
        if (row === undefined || since >= ask.at) throw new IntegrationRefusal(removedWords(ask));
        if (ask.account !== undefined && ask.account !== account) {
          throw new IntegrationRefusal(`${row.name} ${OTHER_ACCOUNT}`);
        }
        if ((this.#host.rows.named(ask.place) ?? row).connection.id !== ask.integration) {
          throw new IntegrationRefusal(
            `Another integration is named ${ask.place} by now than when the card was shown. Nothing was sent.`,
          );
        }
        this.#checkReach(caller, row.name, ask.action);
        const found = this.#runnable(caller, row, ask.action, JSON.parse(ask.input));
        if (ask.effect === 'reads' && found.spec.effect !== 'reads') throw new IntegrationRefusal(DOES_MORE);
        return found;
      };
      const misfit = await inputMisfit(find());
      if (misfit !== undefined) return refusedRun(misfit);
      const found = find();
      if (choice === 'always') {
        if (this.#isReader(caller) && found.spec.effect !== 'reads') return refusedRun(READER_ONCE);
        this.#host.allowAlways(ask.integration, ask.action);
      }
      return await this.#run(caller, found, { confirmed: asAsked(ask.confirming), isTold: true });
    } catch (error) {
      // All that happens once the call may have left is an outcome already.
      return refusedRun(redactSecretWords(errorWords(error)));
    }
  }

  #named(caller: IntegrationCaller, name: string, action: string): ConnectedRow {
    this.#checkReach(caller, name, action);
    const row = this.#host.rows.named(name);
    if (row) return row;
    throw new IntegrationRefusal(
      `No integration is named ${JSON.stringify(name)}. List them to see their names.`,
    );
  }

  #checkReach(caller: IntegrationCaller, name: string, action: string): void {
    if (caller.kind !== 'panel') return;
    const reach = this.#host.panelReach(caller.key) ?? {};
    const isNamed = Object.hasOwn(reach, name) && reach[name]?.actions.includes(action);
    if (!isNamed) throw new IntegrationRefusal(undeclaredIntegrationMessage(name, action));
  }

  #runnable(
    caller: IntegrationCaller,
    row: ConnectedRow,
    action: string,
    input: Readonly<Record<string, unknown>>,
  ): Runnable {
    if (caller.kind === 'task') {
      const task = this.#host.tasks.get(caller.taskId);
      if (task === undefined || isClosedTask(task))
        throw new IntegrationRefusal('The task is closed. Nothing was sent.');
    }
    return { row, spec: runnableAction(row, action), input };
  }

  /** Why the call needs the captain's click; nothing for one that runs at once. */
  #waitsBecause(caller: IntegrationCaller, { row, spec }: Runnable): string | undefined {
    if (this.runsAlways(caller, row, spec)) return undefined;
    return row.settings.always.has(spec.name)
      ? 'Not sent: this task reads words strangers can write, so the captain allows each such call.'
      : 'Not sent: the captain allows this call first.';
  }

  #hold(
    caller: IntegrationCaller,
    { row, spec, input }: Runnable,
    why: string,
    reason?: string,
    confirming?: IntegrationConfirming,
  ): IntegrationServed {
    try {
      const page = spec.page?.(input);
      const kept = this.#mayQuote(caller, row);
      const { id, state, card } = this.#host.asks.keep(caller, {
        id: newAskId(),
        at: this.#host.now(),
        place: row.name,
        effect: spec.effect,
        ...sameCallOf({ row, spec, input }),
        ...(row.binding.kind === 'mcp' && { claimed: true }),
        ...(page !== undefined && { page }),
        ...(reason !== undefined && { reason }),
        ...(caller.kind === 'panel' && { panel: caller.key }),
        ...(confirming && { confirming }),
        ...(kept && { kept }),
      });
      const text =
        state === 'declined'
          ? `Not sent: the captain chose Not now for ${spec.name} of ${row.name}. They can let the panel ask again.`
          : `${why} It waits as ask ${id} on the app's own card, which runs it and tells what came of it. Do not repeat this call.`;
      return { text, refused: 'refused', held: state, ...(card !== undefined && { card }) };
    } catch (error) {
      return { text: notKept(error), refused: 'refused' };
    }
  }

  /** The words that a held call may quote and that may be kept for some days only. */
  #mayQuote(caller: IntegrationCaller, { binding }: ConnectedRow): KeptWords | undefined {
    const { fence: label, keptDays } = binding;
    const own = label === undefined || keptDays === undefined ? undefined : { label, keptDays };
    if (caller.kind !== 'panel') return own;
    // What a panel sends can hold anything that it ever read.
    const kept = own ?? this.#host.readByPanel(caller.key);
    // Its card lies in the saved record, which is gone through with the steerwright's conversation.
    if (kept) this.#host.noteRead(STEERWRIGHT, kept);
    return kept;
  }

  async #run(
    caller: IntegrationCaller,
    { row, spec, input }: Runnable,
    how: {
      readonly signal?: AbortSignal | undefined;
      readonly confirmed?: IntegrationConfirming | undefined;
      /** The steerwright hears the answer, and hands it on. */
      readonly isTold?: true;
    },
  ): Promise<Ran> {
    const { binding, connection, name } = row;
    let answer: IntegrationAnswer;
    try {
      answer = await binding.call(connection.id, spec.name, input, {
        caller,
        ...(how.signal && { signal: how.signal }),
        ...(how.confirmed && { confirmed: how.confirmed }),
      });
    } catch (error) {
      if (error instanceof IntegrationOutcomeUnknown) {
        const why = `${spec.name} left for ${name} and no answer came: unknown outcome. It may have taken effect. Do not repeat this call.`;
        return {
          outcome: { kind: 'unknown', why },
          served: { text: why, refused: 'refused', isFailure: true },
        };
      }
      if (error instanceof IntegrationRefusal) return refusedRun(error.message);
      // A failure may quote the service, and so what a stranger wrote.
      answer = { text: redactSecretWords(errorWords(error)), refused: 'refused' };
    }
    const { text, refused, confirming } = answer;
    if (confirming) {
      const question = this.#served(caller, row, spec.name, confirming.question, how.isTold);
      const outcome = { kind: 'refused', why: ASKS_FIRST, confirming: question } as const;
      // What is kept for the card holds its marks too, so that it goes in time.
      return { ...refusedRun(ASKS_FIRST), outcome, confirming: { ...confirming, question } };
    }
    const words = this.#served(caller, row, spec.name, text, how.isTold);
    return refused === undefined
      ? { outcome: { kind: 'answered' }, served: { text: words, effect: spec.effect }, isAnswer: true }
      : {
          outcome: { kind: 'refused', why: `${name} refused ${spec.name}.` },
          served: { text: words, refused, ...(refused === 'refused' && { isFailure: true }) },
          isAnswer: true,
        };
  }

  /** The service's words as this caller may read them. The call has run, so whatever fails here never says otherwise. */
  #served(
    caller: IntegrationCaller,
    row: ConnectedRow,
    action: string,
    words: string,
    isTold = false,
  ): string {
    const { binding, name } = row;
    const isReader = this.#isReader(caller);
    if (isReader && words.length > ANSWER_WHOLE_MAX_CHARACTERS) {
      return `Not served: ${name}'s ${action} answered ${words.length} characters, past the ${ANSWER_WHOLE_MAX_CHARACTERS} that a task like this one reads whole. Ask for less.`;
    }
    const { fence: label = isReader ? READER_LABEL : undefined, keptDays } = binding;
    try {
      if (caller.kind === 'task' && isReader) this.#host.tasks.delivery.markReaderHolds(caller.taskId, name);
      if (label !== undefined && keptDays !== undefined) {
        this.#host.noteRead(caller, { label, keptDays });
        // It hears the answer of a task's call, and what a panel's is asked first lies on a card of the record.
        if (isTold && caller.kind !== 'steerwright') this.#host.noteRead(STEERWRIGHT, { label, keptDays });
      }
    } catch (error) {
      return `Not served: ${name} answered ${action}, but the app could not note who reads it: ${errorWords(error)} Do not repeat this call.`;
    }
    const limit = isTold ? TOLD_CHARACTERS : caller.kind === 'steerwright' ? SEAT_CHARACTERS : Infinity;
    const read = excerpt(words, limit);
    const served = label === undefined ? read : fenceOutside(label, this.#host.now(), read);
    if (isTold || words.length <= limit) return served;
    return `${served}\nThis is the beginning of ${words.length} characters. Ask for less, or have a task read it all.`;
  }

  #isReader(caller: IntegrationCaller): boolean {
    const task = caller.kind === 'task' ? this.#host.tasks.get(caller.taskId) : undefined;
    return task !== undefined && isUnsafeDataReader(task);
  }
}

/** The one wording for whatever a panel's manifest doesn't name, whether or not it exists. */
export function undeclaredIntegrationMessage(integration: string, what: string): string {
  return `This panel's manifest doesn't name ${what} of ${integration}, so the panel can't reach it.`;
}

function notKept(error: unknown): string {
  return `Not sent: the app could not keep the call: ${redactSecretWords(errorWords(error))}`;
}

function sameCallOf({ row, spec, input }: Runnable): SameCall {
  return {
    integration: row.connection.id,
    action: spec.name,
    input: JSON.stringify(input),
    ...accountOf(row),
  };
}

function accountOf({ connection: { account } }: ConnectedRow): Pick<SameCall, 'account'> {
  return account === undefined ? {} : { account };
}

/** The question in the service's own words, by which it is known again. */
function asAsked(confirming: IntegrationConfirming | undefined): IntegrationConfirming | undefined {
  return confirming && { ...confirming, question: withoutFences(confirming.question) };
}

function refusedRun(why: string): Ran {
  return { outcome: { kind: 'refused', why }, served: { text: why, refused: 'refused' } };
}

/** What is wrong with the input, before anything is sent. */
async function inputMisfit({ row, spec, input }: Runnable): Promise<string | undefined> {
  const verdict = await schemaThread.judge({ schema: spec.input, value: input });
  const lead = `Not sent: the input of ${spec.name}`;
  switch (verdict.kind) {
    case 'fits': {
      const why = spec.misfit?.(input);
      return why && `${lead} doesn't fit: ${why}`;
    }
    case 'misfit': {
      // The message quotes the schema, which may be a stranger's.
      const { place, message, keyword } = verdict.misfit;
      const why = row.binding.fence === undefined ? message : `fails its rule "${keyword}"`;
      return `${lead} doesn't fit: ${place || 'it'} ${why}. Show ${row.name} to see what it takes.`;
    }
    case 'unusable':
      return `${lead} can't be checked, since its schema can't be used: ${verdict.reason}.`;
    case 'endless':
      return `${lead} takes too long to check. Give it shorter texts.`;
  }
}
