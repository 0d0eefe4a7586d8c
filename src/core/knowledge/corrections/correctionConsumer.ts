import { CORRECTION_CARD } from '../../../shared/cards/ids.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import type { CaptainWords } from '../../cards/captainWords.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { Decisions } from '../../decisions/decision.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import { CORRECTION_CASES, CORRECTION_QUESTIONS } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { type ContextSources, contextOf } from './correctionContext.ts';
import type { CorrectionInput } from './correctionInput.ts';
import { CORRECTION_QUESTION, correctionState, IS_CORRECTION } from './correctionQuestion.ts';
import type { CorrectionRow, CorrectionRows } from './correctionRows.ts';

/** Whatever is longer is no direction but a text to work on. */
const WORDS_LIMIT = 4_000;

export interface CorrectionConsumerOptions {
  readonly rows: CorrectionRows;
  readonly decisions: Decisions;
  readonly records: Pick<DecisionStore, 'recordCorrection'>;
  readonly tasks: ContextSources['tasks'] & {
    readonly capture: Pick<TaskService['capture'], 'getAsk'>;
  };
  readonly now: () => number;
}

/**
 * Takes in all that the captain writes, as long as they want that, and has each message looked at once for a correction.
 * Their words have reached whomever they were written to by then.
 */
export class CorrectionConsumer {
  readonly #options: CorrectionConsumerOptions;
  readonly #stop = new AbortController();
  #draining: Promise<void> | undefined;

  constructor(options: CorrectionConsumerOptions) {
    this.#options = options;
  }

  /** Called within the write that keeps the message. */
  take(said: CaptainWords): void {
    const { rows, tasks, now } = this.#options;
    const words = excerpt(redactSecretWords(said.words.trim()), WORDS_LIMIT);
    // What is written under an offer is about the offer.
    if (words === '' || said.card?.id.startsWith(CORRECTION_CARD) || !this.#isWanted()) return;
    const { source: key, kind, askId } = said;
    const source = { key, kind, at: now(), ...(askId !== undefined && { askId }) };
    rows.add({ source, words, context: contextOf(said, { tasks }, now()) });
  }

  /** What the captain wrote, as long as anything may still come of it. */
  input(id: number): CorrectionInput | undefined {
    return this.#options.rows.get(id)?.input;
  }

  /** Words that the captain took back were never said. */
  stands({ source }: CorrectionInput): boolean {
    const ask = this.#options.tasks.capture.getAsk(source.askId ?? '');
    return ask === undefined || ask.takenBackAt === null;
  }

  /** Has what waits looked at, one message after the other. */
  drain(): Promise<void> {
    this.#draining ??= this.#drain().finally(() => {
      this.#draining = undefined;
    });
    return this.#draining;
  }

  /** Once the captain wants no checks any more, what waits for one is forgotten, and so is what nobody has offered yet. */
  followSwitch(): void {
    if (this.#isWanted()) return;
    const { rows } = this.#options;
    const unoffered = rows.list(CORRECTION_CASES).filter(({ input }) => input.offer === undefined);
    this.#forget([...rows.list(CORRECTION_QUESTIONS), ...unoffered]);
  }

  purge(): void {
    this.#forget(this.#options.rows.list(CORRECTION_QUESTIONS));
  }

  /** A message that is being looked at now is looked at again after the next start. */
  async stop(): Promise<void> {
    this.#stop.abort();
    await this.#draining;
  }

  #isWanted(): boolean {
    return this.#options.decisions.allowsUse('reply-checks');
  }

  #forget(forgotten: readonly CorrectionRow[]): void {
    const { rows } = this.#options;
    if (forgotten.length === 0) return;
    rows.atomic(() => {
      for (const row of forgotten) rows.drop(row);
    });
  }

  async #drain(): Promise<void> {
    this.followSwitch();
    for (const { id } of this.#options.rows.list(CORRECTION_QUESTIONS)) {
      if (this.#stop.signal.aborted) return;
      await this.#judge(id);
    }
  }

  async #judge(id: number): Promise<void> {
    const { rows, decisions, records } = this.#options;
    const row = rows.get(id, CORRECTION_QUESTIONS);
    if (row === undefined) return;
    const { input } = row;
    const taskId = input.context.task?.id;
    const caller = { purpose: 'reply-checks', use: 'reply-checks', ...(taskId && { taskId }) } as const;
    const { signal } = this.#stop;
    const asked = { correction: CORRECTION_QUESTION };
    const { correction: answer } = await decisions.decide(caller, correctionState(input), asked, signal);
    // The switch or a purge may have taken it away meanwhile.
    if (signal.aborted || !this.#isWanted() || !rows.get(id, CORRECTION_QUESTIONS)) return;
    rows.atomic(() => {
      const isFirst = records.recordCorrection({ source: input.source.key, taskId, answer });
      if (isFirst && answer.value === IS_CORRECTION && this.stands(input)) rows.openCase(row);
      else rows.drop(row);
    });
  }
}
