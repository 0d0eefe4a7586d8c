/*
 * Maps the `amx:cards:*` channels onto the card service, the click actions, the drafts and the
 * kept files. Reads return what their owner answers, while handlers that end in `done` flush the
 * pending broadcast first and then answer `OK`. Looking up a card falls back from the open ones to
 * past ones, and showing a past one is also announced as an event.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { CardActions } from './cardActions.ts';
import type { CardDrafts } from './cardDrafts.ts';
import type { CardService } from './cardService.ts';
import type { KeptCardFiles } from './keptFiles.ts';
import { CardChoiceUnavailableError } from './press.ts';

// No window asks for a card that it doesn't know, so these are for the steerwright.
const noCard = (cardId: string) => `No card ${cardId}. Read its id from the task record.`;
const noClosedCard = (cardId: string) =>
  `No closed card ${cardId}. Read the card id from the task's closing resolution (tasks by key); ` +
  'a card still on the stage is already shown.';

interface Cards {
  readonly cards: CardService;
  readonly cardActions: CardActions;
  readonly cardDrafts: CardDrafts;
  readonly cardFiles: KeptCardFiles;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** Each change is pushed before its answer goes out. */
export function cardHandlers({ cards, cardActions: actions, cardDrafts, cardFiles, broadcastEvent }: Cards) {
  const done = () => {
    cards.flushBroadcast();
    return OK;
  };
  // Announces only a card that was found; the callers turn undefined into their own error.
  const showPast = (cardId: string) => {
    const past = cards.past(cardId);
    if (past) broadcastEvent({ type: 'past_card_shown', cardId });
    return past;
  };
  return handlers({
    'amx:cards:list': () => cards.snapshot(),
    'amx:cards:thread': (cardId) => cards.thread(cardId),
    'amx:cards:picture': (name) => cardFiles.picture(name),
    'amx:cards:data': (name) => cardFiles.data(name),
    'amx:cards:media': (name, offset) => cardFiles.mediaPiece(name, offset),
    async 'amx:cards:act'(...click) {
      try {
        const result = await actions.act(...click);
        cards.flushBroadcast();
        return result;
      } catch (error) {
        // A choice that is no longer available is an expected outcome, so it is answered as a
        // refusal with its words. Other errors still reject the call.
        if (error instanceof CardChoiceUnavailableError) return { refusal: error.message };
        throw error;
      }
    },
    'amx:cards:close'(cardId) {
      // Closing a card that is already gone is no error: nothing is dismissed and the answer is
      // still `OK`.
      const card = cards.get(cardId) ?? cards.shown(cardId);
      if (card) cards.dismiss(card);
      return done();
    },
    'amx:cards:minimize'(cardId, aside) {
      cards.minimize(cardId, aside);
      return done();
    },
    async 'amx:cards:note-done'(cardId, _drawn, carried) {
      // Awaited so that the flush in `done` comes after the press has finished.
      await actions.pressNote(cardId, carried);
      return done();
    },
    'amx:cards:reply': (cardId, reply) => actions.replyToCard(cardId, reply),
    'amx:cards:draft': (cardId, change) => cardDrafts.change(cardId, change),
    'amx:cards:drafts': () => cardDrafts.read(),
    'amx:cards:seen'(cardId, offerId) {
      cards.seen(cardId, offerId);
      return done();
    },
    'amx:cards:seen-update'(cardId, lifecycleId, updateId) {
      cards.seenUpdate(cardId, lifecycleId, updateId);
      return done();
    },
    'amx:cards:show'(cardId) {
      // An open card is brought up before it is read, so the answer reflects that. `showPast` runs
      // only when nothing is shown under the id, which keeps the event to past cards.
      if (cards.has(cardId)) cards.showOpenCard(cardId);
      const card = cards.shown(cardId) ?? showPast(cardId);
      if (card === undefined) throw new Error(noCard(cardId));
      return card;
    },
    'amx:cards:show-past'(cardId) {
      const past = showPast(cardId);
      if (past === undefined) throw new Error(noClosedCard(cardId));
      return past;
    },
  });
}
