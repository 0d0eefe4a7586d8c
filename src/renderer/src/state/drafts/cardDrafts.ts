import type { CardAnswer } from '../../../../shared/cards/answers.ts';
import { CARD_DRAFTS, type CardDraft } from '../../../../shared/cards/draft.ts';
import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { listsChange } from '../../../../shared/contract/contractChanges.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { WindowStorage } from '../../common/windowStorage.ts';
import type { CardReading } from '../cards/cardAnswers.ts';
import { withEntry } from '../cards/cardSliceReply.ts';
import type { ShellState, ShellStore } from '../shellStore.ts';
import { DraftBases } from './draftBase.ts';
import type { DraftParts } from './draftParts.ts';
import { DraftSync, type DraftSyncHost } from './draftSync.ts';

export interface DraftsApi {
  readonly app: Pick<SteerwrightApi['app'], 'healthcheck'>;
  readonly cards: Pick<SteerwrightApi['cards'], 'draft' | 'drafts' | 'onDraft'>;
}

/** What the page gives the drafts of its cards. */
export interface DraftsPage extends Pick<DraftSyncHost, 'isTypingReply'> {
  readonly storage: WindowStorage;
  readonly later?: DraftSyncHost['later'];
}

export interface CardDrafts extends Pick<DraftSync, 'settle' | 'settleWords'> {
  readonly end: () => void;
}

/**
 * Keeps what is picked, typed and noted on the cards of this window the same in every other one, for as long as the window
 * lives.
 */
export function startCardDrafts(
  store: ShellStore,
  api: DraftsApi,
  { storage, later = afterTimeout, isTypingReply }: DraftsPage,
): CardDrafts {
  const bases = new DraftBases(storage);
  const newestReading = newestAnswer();
  /** Drafts of openings that the stack doesn't hold yet. */
  const early = new Map<string, CardDraft>();
  let isApplying = false;
  const change = (fields: Partial<ShellState>) => {
    isApplying = true;
    try {
      store.setState(fields);
    } finally {
      isApplying = false;
    }
  };
  const cardOf = (cardId: string) => store.getState().cards.find(({ id }) => id === cardId);

  const sync = new DraftSync({
    later,
    isTypingReply,
    bases,
    send: (cardId, draft) => api.cards.draft(cardId, draft),
    opening(cardId) {
      const card = cardOf(cardId);
      return card && { lifecycle: card.lifecycleId };
    },
    held: (cardId) => partsOf(store.getState(), cardId),
    apply: (cardId, parts) => change(withParts(store.getState(), cardId, parts)),
  });
  const isEarly = ({ cardId, lifecycle }: CardDraft) => cardOf(cardId)?.lifecycleId !== lifecycle;
  const hear = (draft: CardDraft) => {
    if (isEarly(draft)) early.set(draft.cardId, draft);
    else sync.heardLive(draft);
  };
  const readAll = async () => {
    const counts = newestReading.begin();
    const { changes } = await api.app.healthcheck();
    if (!listsChange(changes, CARD_DRAFTS)) return;
    const drafts = await api.cards.drafts();
    if (!counts()) return;
    for (const cardId of bases.cardIds()) if (!cardOf(cardId)) bases.drop(cardId);
    for (const draft of drafts) if (isEarly(draft)) early.set(draft.cardId, draft);
    const { cards, cardAnswers, replyDrafts, replyNotes } = store.getState();
    const written = [cardAnswers, replyDrafts, replyNotes].flatMap(Object.keys);
    sync.welcome(drafts, [...cards.map(({ id }) => id), ...written]);
  };
  // The next return of the link reads them again.
  const read = () => void readAll().catch(() => {});

  /** Lets go of cards that left or opened anew, and takes what was heard of an opening before it came. */
  const followStack = ({ cards }: ShellState, before: ShellState) => {
    const openings = new Map(before.cards.map(({ id, lifecycleId }) => [id, lifecycleId]));
    const now = new Map(cards.map(({ id, lifecycleId }) => [id, lifecycleId]));
    for (const [id, lifecycle] of openings) {
      if (!now.has(id) || now.get(id) !== lifecycle) sync.forget(id);
    }
    for (const [id, lifecycle] of now) {
      if (openings.has(id) && openings.get(id) === lifecycle) continue;
      const base = bases.read(id);
      if (base && base.lifecycle !== lifecycle) {
        // Picked before a restart, in an opening that has ended since.
        bases.drop(id);
        change({ cardAnswers: withEntry(store.getState().cardAnswers, id, undefined) });
      }
      const draft = early.get(id);
      if (!draft || draft.lifecycle !== lifecycle) continue;
      early.delete(id);
      sync.heardLive(draft);
    }
  };

  const ends = [
    api.cards.onDraft(hear),
    store.subscribe((state, before) => {
      if (state.cards !== before.cards) followStack(state, before);
      if (!isApplying) for (const cardId of changedCards(state, before)) sync.changedHere(cardId);
      const isLoaded = state.cardsSnapshotLoaded;
      if (isLoaded && !before.cardsSnapshotLoaded) read();
      const isBack = (state.thisMac.linkBack ?? 0) > (before.thisMac.linkBack ?? 0);
      // A window that missed something reads its stack anew first.
      if (isBack) queueMicrotask(() => store.getState().cardsSnapshotLoaded && read());
    }),
  ];
  return {
    settle: () => sync.settle(),
    settleWords: () => sync.settleWords(),
    end: () => {
      for (const end of ends) end();
    },
  };
}

function afterTimeout(run: () => void, ms: number): () => void {
  const timer = setTimeout(run, ms);
  return () => clearTimeout(timer);
}

function partsOf({ cardAnswers, replyDrafts, replyNotes }: ShellState, cardId: string): DraftParts {
  return {
    answers: answersOf(cardAnswers[cardId]),
    words: replyDrafts[cardId] ?? '',
    notes: replyNotes[cardId] ?? [],
  };
}

/**
 * What the person answered. What a script of the body set by itself can't be put into another window's, and where the body
 * didn't tell its questions, nobody knows which those are.
 */
function answersOf(reading: CardReading | undefined): readonly CardAnswer[] {
  if (!reading || reading.questionsGap !== undefined) return [];
  const staged = reading.questions?.filter(({ kind }) => kind === 'opaque').map(({ name }) => name) ?? [];
  return reading.answers.filter(({ name }) => !staged.includes(name));
}

function withParts(
  { cardAnswers, replyDrafts, replyNotes }: ShellState,
  cardId: string,
  { answers, words, notes }: Partial<DraftParts>,
): Partial<ShellState> {
  return {
    ...(answers && {
      cardAnswers: withEntry(cardAnswers, cardId, withAnswers(cardAnswers[cardId], answers)),
    }),
    ...(words !== undefined && { replyDrafts: withEntry(replyDrafts, cardId, words || undefined) }),
    ...(notes && { replyNotes: withEntry(replyNotes, cardId, notes.length > 0 ? notes : undefined) }),
  };
}

/** The reading with some answers given elsewhere. The body counts them again once they are in it. */
function withAnswers(reading: CardReading | undefined, given: readonly CardAnswer[]): CardReading {
  const names = new Set(given.map(({ name }) => name));
  const answers = [...(reading?.answers ?? []).filter(({ name }) => !names.has(name)), ...given];
  const picked = answers.filter(({ values }) => values.length > 0).length;
  const changed = answers.filter((answer) => answer.changed).length;
  return { ...reading, answers, answered: picked, of: answers.length, picked, changed };
}

/** The cards on which the captain picked, typed or noted something. */
function changedCards(state: ShellState, before: ShellState): readonly string[] {
  const { cards, cardAnswers, replyDrafts, replyNotes } = state;
  if (
    cardAnswers === before.cardAnswers &&
    replyDrafts === before.replyDrafts &&
    replyNotes === before.replyNotes
  ) {
    return [];
  }
  return cards
    .map(({ id }) => id)
    .filter(
      (id) =>
        replyDrafts[id] !== before.replyDrafts[id] ||
        replyNotes[id] !== before.replyNotes[id] ||
        (cardAnswers[id] !== before.cardAnswers[id] &&
          !sameValue(answersOf(cardAnswers[id]), answersOf(before.cardAnswers[id]))),
    );
}
