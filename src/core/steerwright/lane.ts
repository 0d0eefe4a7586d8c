import type { AskRecord } from '../../shared/records/ask.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { inboxBackoffMs } from '../storage/inbox/retryLadder.ts';
import { captainTurn } from '../wakes/captain.ts';
import { factsOf } from '../wakes/wakeWords.ts';
import type { SavedPicture } from './messagePictures.ts';

/** How long wakes gather, so that a burst of them is one turn. */
export const WAKE_COALESCE_MS = 3_000;
/** What the rows with the captain's typed words are about. */
export const CAPTAIN_TURN_REF = 'captain-turn';
/** What the wake is about that tells the steerwright of another seat. */
export const SEAT_MOVED_REF = 'seat-moved';

/** What somebody waits for is served at once, like the captain's own words. */
const AT_ONCE: ReadonlySet<string> = new Set(['captain-start', 'project-setup']);

/** The calls of the inbox that the lane makes. */
export type LaneRows = Pick<InboxStore, 'allFor' | 'pending' | 'enqueue' | 'releaseAfterProviderFailure'>;

/** Everything that reaches the steerwright, until a turn has read it. */
export class SteerwrightLane {
  readonly #inbox: LaneRows;
  readonly #now: () => number;
  readonly #coalesceMs: number;
  readonly #isHeld: (row: InboxRow) => boolean;

  /** A row that is held back is due for no turn, however long it has waited. */
  constructor(
    inbox: LaneRows,
    now: () => number,
    isHeld: (row: InboxRow) => boolean = () => false,
    coalesceMs = WAKE_COALESCE_MS,
  ) {
    this.#inbox = inbox;
    this.#isHeld = isHeld;
    this.#now = now;
    this.#coalesceMs = coalesceMs;
  }

  due(): readonly InboxRow[] {
    return this.#inbox.pending(STEERWRIGHT_RECIPIENT, this.#now()).filter((row) => !this.#isHeld(row));
  }

  holdsBack(): boolean {
    return this.#inbox.allFor(STEERWRIGHT_RECIPIENT).some(this.#isHeld);
  }

  /** Whether anything waits for a turn, due or not. */
  isAwaited(): boolean {
    return this.#inbox.allFor(STEERWRIGHT_RECIPIENT).length > 0;
  }

  /** How long the due rows have to wait for others, from the time the oldest was written; nothing when there are none. */
  waitMs(): number | undefined {
    const rows = this.due();
    const [oldest] = rows;
    if (oldest === undefined) return undefined;
    if (rows.some(({ origin, facts }) => origin === 'captain' || AT_ONCE.has(facts?.kind ?? ''))) return 0;
    const left = oldest.createdAt + this.#coalesceMs - this.#now();
    // A clock that was set back makes the row one of the future.
    return Math.min(Math.max(left, 0), this.#coalesceMs);
  }

  /** Puts a message's words on the lane and answers its row. */
  park(
    { id, text }: Pick<AskRecord, 'id' | 'text'>,
    pictures: readonly SavedPicture[],
    dropped = false,
  ): number {
    const words = captainTurn(text, dropped, pictures.length === 0 ? undefined : pictures, id);
    return this.#inbox.enqueue(STEERWRIGHT_RECIPIENT, words, CAPTAIN_TURN_REF, 'captain');
  }

  /** The messages whose words wait on the lane. */
  parkedAskIds(): ReadonlySet<string> {
    const rows = this.#inbox.allFor(STEERWRIGHT_RECIPIENT);
    return new Set(rows.flatMap((row) => askIdOf(row) ?? []));
  }

  /** Gives rows back that a failed turn held. With each failure in a row they wait longer, at least until `notBefore`. */
  failed(rowIds: readonly number[], inARow: number, notBefore = 0): void {
    const next = Math.max(notBefore, this.#now() + inboxBackoffMs(inARow));
    this.#inbox.releaseAfterProviderFailure(rowIds, { notBefore: next });
  }
}

/** The message that a row's words are, when its record can stand for the row. */
export function askIdOf(row: InboxRow): string | undefined {
  return factsOf(row, 'captain-turn')?.askId;
}
