import type { Card } from '../../../shared/cards/card.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { checksRun, type HeldMergeCards, versionPast } from './heldMergeCards.ts';
import type { MergeCardWalks } from './mergeCardWalks.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'changes' | 'checks' | 'crew' | 'tasks'>;

/** Whether a merge card that the captain sent back with a reply returns to them at the end of its crewmate's turn. */
export type ReworkVerdict =
  | 'returns'
  /** The change's version isn't read yet, or the crewmate's next turn may bring the card up to it. */
  | 'waits'
  /** Checks run on the newer version. */
  | 'aside';

/** Brings merge cards back from their rework once, and when there is something to decide on them. */
export class ReworkedCards {
  readonly #host: Host;
  readonly #walks: MergeCardWalks;
  readonly #held: HeldMergeCards;
  /** The tasks whose changes have been read since their crewmates' last turns. */
  readonly #read = new Set<string>();
  /** The replies under which a card waited for one more turn already. */
  readonly #waited = new Set<string>();

  constructor(host: Host, walks: MergeCardWalks, held: HeldMergeCards) {
    this.#host = host;
    this.#walks = walks;
    this.#held = held;
  }

  verdict(card: Card): ReworkVerdict {
    const { id, taskId = '', sentBackAt } = card;
    const task = this.#host.tasks.get(taskId);
    if (task === undefined || sentBackAt === undefined || this.#walks.cardOf(taskId)?.id !== id)
      return 'returns';
    if (!this.#read.has(taskId)) return 'waits';
    if (versionPast(task, card) === undefined) return 'returns';
    if (checksRun(task)) return 'aside';
    const reply = `${id}@${sentBackAt}`;
    if (this.#waited.has(reply)) return 'returns';
    this.#waited.add(reply);
    return 'waits';
  }

  /** Reads where the change of a task with an open merge card stands, and lets the card return if it may. */
  async turnEnded(taskId: string): Promise<void> {
    const { cards, changes, checks, crew } = this.#host;
    if (this.#walks.cardOf(taskId) === undefined) return;
    try {
      if (typeof changes.locate(taskId) === 'string') await this.#walks.version(taskId);
      else await checks.checkOverall(taskId);
    } catch (error) {
      // The card then shows what is known, and a click reads the change again.
      console.error(`[settle] The change of task ${taskId} could not be read at its turn's end:`, error);
    }
    await this.#held.look(taskId);
    if (this.#walks.cardOf(taskId)?.awaiting !== 'close-out' || crew.sessions.conversationBusy(taskId))
      return;
    this.#read.add(taskId);
    try {
      cards.closeOut({ actor: 'crewmate', taskId });
    } finally {
      this.#read.delete(taskId);
    }
  }
}
