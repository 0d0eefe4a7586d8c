import type { Card } from '../../shared/cards/card.ts';
import type { CardThread } from '../../shared/cards/thread.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { CardObservationActor } from '../storage/cards/observation.ts';
import type { TaskService } from '../tasks/taskService.ts';

/** What cards show of the change that their task carries. */
export interface ChangeOnCards {
  /**
   * The card with what the app draws on it of its task's change: the words of its merge button, and the facts at its foot.
   * None of it is saved.
   */
  readonly withChange: (card: Card) => Card;
  /** Whether a crewmate's merge card waits for the app to merge its change. */
  readonly holdsUntilMerge: (card: Card) => boolean;
  /** Such a card once the change is merged. */
  readonly onceMerged: (card: Card) => Card;
  /**
   * Whether a merge card that was answered returns to the captain now: it may go on waiting, and lies aside while checks run
   * on the newer version that the answer brought.
   */
  readonly reworkVerdict: (card: Card) => 'returns' | 'waits' | 'aside';
}

/** What the card service asks of whoever builds it. */
export interface CardServiceHost extends Partial<ChangeOnCards> {
  readonly now: () => number;
  readonly tasks: Pick<TaskService, 'get' | 'capture' | 'close' | 'onChange'>;
  readonly cardStore: CardStore;
  /** A card about the task went up, changed or left: what the task waits on may be another thing now. */
  readonly syncCaptainGate: (taskId: string, at: number) => void;
  /** Closes the task whose answer the choice accepts; answers whether it did. */
  readonly closeAnsweredTask: (card: Card, actionId: string, by: CardObservationActor) => boolean;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly broadcastCards: (cards: Card[]) => void;
  readonly broadcastThread: (thread: CardThread) => void;
  /** Whether somebody takes the choices on the app's card of this id. */
  readonly isServed: (cardId: string) => boolean;
  /** The captain chose on a card or closed it; what it writes is kept with that or not at all. */
  readonly captainResponded?: (card: Card, how: 'choice' | 'close') => void;
  /** The captain closed a crewmate's card without choosing, or pressed a note's one button; told within that write. */
  readonly crewmateCardClosed?: (card: Card, isRead: boolean) => void;
}
