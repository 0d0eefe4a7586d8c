import type { CrewOnBoard } from '../../src/core/board/composeView.ts';
import type { CompletionCards } from '../../src/core/cards/crewmateCards.ts';
import type { HoldEvents } from '../../src/core/crew/holds/holds.ts';
import type { WitnessOwners } from '../../src/core/crew/reports/gatherWitnesses.ts';

/** A crew of which rows have nothing to show. */
export const QUIET_CREW: CrewOnBoard = {
  workPosture: () => undefined,
  isStopped: () => false,
  tier: () => undefined,
  waitFacts: () => ({ timerOwned: false }),
  place: () => undefined,
  cost: () => undefined,
  queueWait: () => undefined,
  deliverable: () => 'change',
};

/** Nothing happens outside that a hold could end with. */
export const NO_HOLD_EVENTS: HoldEvents = {
  listen(_, { event, integration }) {
    throw new Error(`Nothing connected tells "${event}" from "${integration}".`);
  },
  armed: async () => undefined,
  isListening: () => false,
  stop() {},
};

/** Lets every card up as it was written. */
export const ANY_COMPLETION: CompletionCards = {
  admit: async (_, card) => ({ card }),
  offers() {},
  shown() {},
};

/** No other area has anything going on for a task. */
export const QUIET_WITNESSES: WitnessOwners = {
  reviewsOf: () => ({ open: false, toReread: false }),
  unreadProof: () => undefined,
  onItsWayIn: () => ({ delivering: false, inLine: false }),
  servesTurn: () => false,
  putOff: () => undefined,
};
