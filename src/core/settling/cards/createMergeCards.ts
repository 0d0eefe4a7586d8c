/*
 * Builds the parts that handle merge cards and wires them to one shared host. The order matters:
 * the walks come first, the held cards need them, and the reworked cards need both.
 */
import type { Card } from '../../../shared/cards/card.ts';
import type { ChangeOnCards } from '../../cards/cardHost.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { withChange } from './changeOnCard.ts';
import { HeldMergeCards } from './heldMergeCards.ts';
import { MergeCardWalks } from './mergeCardWalks.ts';
import { ReworkedCards } from './reworkedCards.ts';
import { StoryNotes } from './storyNotes.ts';

/** Everything about the cards on which crewmates offer their changes for a merge. */
export function createMergeCards(settling: SettleServiceHost) {
  const walks = new MergeCardWalks(settling);
  const held = new HeldMergeCards(settling, walks);
  const reworked = new ReworkedCards(settling, walks, held);
  const notes = new StoryNotes(settling);
  // A narrow view for the code that shows cards: each function passes its question on to the part
  // that answers it.
  const shown: ChangeOnCards = {
    withChange: (card: Card) => withChange(settling, card),
    holdsUntilMerge: (card) => notes.holdsUntilMerge(card),
    onceMerged: (card) => notes.onceMerged(card),
    reworkVerdict: (card) => reworked.verdict(card),
  };
  return { walks, held, reworked, notes, shown };
}

export type MergeCardParts = ReturnType<typeof createMergeCards>;
