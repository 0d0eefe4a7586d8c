import { parseJson } from '../../storage/columns.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import {
  CORRECTION_CASES,
  CORRECTION_QUESTIONS,
  STEERWRIGHT_RECIPIENT,
} from '../../storage/inbox/recipients.ts';
import { correctionReviewWake } from '../../wakes/corrections.ts';
import { type CorrectionInput, correctionInputSchema } from './correctionInput.ts';

/** A message on its way, by the id that it keeps from its first lane to its end. */
export interface CorrectionRow {
  readonly id: number;
  readonly input: CorrectionInput;
}

type CorrectionLane = typeof CORRECTION_QUESTIONS | typeof CORRECTION_CASES;

/** What the captain wrote, on the two lanes that it goes over, and what the steerwright is told of it. */
export class CorrectionRows {
  readonly #inbox: InboxStore;

  constructor(inbox: InboxStore) {
    this.#inbox = inbox;
  }

  /** Keeps several changes together, or none. */
  atomic<T>(work: () => T): T {
    return this.#inbox.transaction(work);
  }

  add(input: CorrectionInput): void {
    // A transaction of its own: what fails here must not fail the captain's message.
    this.atomic(() =>
      this.#inbox.enqueue(CORRECTION_QUESTIONS, JSON.stringify(input), input.source.key, 'captain'),
    );
  }

  /** Those of a lane that this version can read, the oldest first. */
  list(lane: CorrectionLane): readonly CorrectionRow[] {
    return this.#inbox.allFor(lane).flatMap((row) => readRow(row) ?? []);
  }

  get(id: number, lane?: CorrectionLane): CorrectionRow | undefined {
    const row = this.#inbox.get(id);
    const isIts = row && [lane ?? [CORRECTION_QUESTIONS, CORRECTION_CASES]].flat().includes(row.recipient);
    return isIts ? readRow(row) : undefined;
  }

  save({ id, input }: CorrectionRow): void {
    if (!this.#inbox.rewrite(id, JSON.stringify(input))) throw new Error(`The correction ${id} is gone.`);
  }

  /** The words hold a correction: the steerwright says whether later work should follow it. */
  openCase(row: CorrectionRow): void {
    this.#inbox.reassign([row.id], CORRECTION_CASES);
    this.askSteerwright(row);
  }

  askSteerwright({ id, input }: CorrectionRow): void {
    const wake = correctionReviewWake(id, input);
    this.#inbox.enqueue(STEERWRIGHT_RECIPIENT, wake, input.source.key, 'agent');
  }

  /** Whether the steerwright has yet to read what it was last told of this, or reads it now. */
  isBeforeSteerwright({ input }: CorrectionRow): boolean {
    const lane = [
      ...this.#inbox.allFor(STEERWRIGHT_RECIPIENT),
      ...this.#inbox.inFlight(STEERWRIGHT_RECIPIENT),
    ];
    return lane.some(({ ref }) => ref === input.source.key);
  }

  /** Forgets the words, also where they wait for the steerwright. */
  drop({ id, input }: CorrectionRow): void {
    const told = this.#inbox.allFor(STEERWRIGHT_RECIPIENT).filter(({ ref }) => ref === input.source.key);
    this.#inbox.takeBack([id, ...told.map((row) => row.id)]);
  }
}

function readRow({ id, text = '' }: InboxRow): CorrectionRow | undefined {
  const input = parseJson(text, correctionInputSchema);
  return input && { id, input };
}
