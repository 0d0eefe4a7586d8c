import { NOTE_DONE_ACTION_ID, type ShellEffect } from '../../../../shared/cards/actions.ts';
import { type CardAnswer, fitsOnePress, withAnythingElse } from '../../../../shared/cards/answers.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardPressSource, CardSubmission } from '../../../../shared/cards/press.ts';
import { FOLDED_INTO_16_SINCE } from '../../../../shared/contract/gates.ts';
import { speaksSince } from '../../../../shared/contract/version.ts';
import {
  cardAnswersTooLong,
  cardViewAnotherPress,
  cardViewAnswerFirst,
  cardViewNotesFirst,
  secretsBringRows,
  secretsWordsUnavailable,
} from '../../../../shared/i18n/messages.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import { failureWords } from '../../common/failureWords.ts';
import { ignored } from '../../common/ignored.ts';
import { changesOff, changesOffWords, isView } from '../home/place.ts';
import type { ScreenSlice } from '../home/screenSlice.ts';
import type { Slice } from '../slice.ts';
import { type CardReading, type CardReadings, savedCardAnswers } from './cardAnswers.ts';
import {
  type CardFields,
  carriedOf,
  fieldOf,
  holdsMore,
  picturesOf,
  waitsForFiles,
  withEntry,
  withoutSent,
} from './cardSliceReply.ts';
import { clearSecretValues, readBringPicks, readSecretValues } from './secretForms.ts';

/**
 * Asks a card's body for the answers given in it now, and with `focusUnanswered` puts the focus on the first question
 * without one. Nothing when the body doesn't answer.
 */
export type CollectAnswers = (focusUnanswered: boolean) => Promise<CardReading | undefined>;

/** A press whose request is out. */
export interface PendingPress {
  readonly actionId: string;
  /** The offer that was pressed. */
  readonly offerId: string | undefined;
}

export interface CardActions {
  /** What each card's body last told of the answers picked in it. */
  readonly cardAnswers: CardReadings;
  readonly pendingCardActions: Readonly<Record<string, PendingPress>>;
  /** Why the last press on a card came to nothing. */
  readonly cardActionErrors: Readonly<Record<string, string>>;

  readonly setCardAnswers: (cardId: string, reading: CardReading) => void;
  /**
   * Presses one of a card's choices, with the answers of its body and what stands in its field. The words of a refusal
   * stay on the card; a press of the body's own script rejects with them instead.
   */
  readonly actOnCard: (
    cardId: string,
    actionId: string,
    source?: CardPressSource,
    value?: unknown,
    collect?: CollectAnswers,
  ) => Promise<void>;
  /** Leaves a card without choosing; `bodyDrawn` is whether the person could read it. */
  readonly closeCard: (cardId: string, bodyDrawn: boolean) => Promise<void>;
  readonly minimizeCard: (cardId: string) => Promise<void>;
  /** Presses a note's one button, which takes along what stands in its field. */
  readonly pressNote: (cardId: string, bodyDrawn: boolean) => Promise<void>;
}

export interface CardActionApi {
  readonly app: Pick<SteerwrightApi['app'], 'healthcheck'>;
  readonly cards: Pick<SteerwrightApi['cards'], 'act' | 'close' | 'minimize' | 'noteDone'>;
  readonly secrets: Pick<SteerwrightApi['secrets'], 'bring' | 'keep'>;
}

/** What goes with a card. */
type OfCards = Pick<CardActions, 'cardAnswers' | 'pendingCardActions' | 'cardActionErrors'> & CardFields;

/**
 * What a snapshot of the cards leaves of the presses, readings and fields. Readings and presses go with their card, what
 * stands in its field only once the card opens anew; a press goes with the offer that it pressed, too.
 */
export function withoutLeftCards(
  state: OfCards & { readonly cards: readonly Card[] },
  cards: readonly Card[],
): OfCards {
  const now = new Map(cards.map((card) => [card.id, card]));
  const before = new Map(state.cards.map((card) => [card.id, card]));
  const opensAnew = (cardId: string) =>
    now.has(cardId) && now.get(cardId)?.lifecycleId !== before.get(cardId)?.lifecycleId;
  // What was picked before a restart is there before the first snapshot.
  const isOpen = (cardId: string) => now.has(cardId) && !(before.has(cardId) && opensAnew(cardId));
  const isWritten = (cardId: string) => !opensAnew(cardId);
  const replyNotes = kept(state.replyNotes, isWritten);
  return {
    cardAnswers: kept(state.cardAnswers, isOpen),
    cardActionErrors: kept(state.cardActionErrors, isOpen),
    pendingCardActions: kept(
      state.pendingCardActions,
      (cardId, { offerId }) => isOpen(cardId) && now.get(cardId)?.offerId === offerId,
    ),
    replyDrafts: kept(state.replyDrafts, isWritten),
    replyNotes,
    replyImages: kept(state.replyImages, isWritten),
    replyPastes: kept(state.replyPastes, isWritten),
    markedPictures: picturesOf(replyNotes, state.markedPictures),
  };
}

export const cardActions: Slice<CardActions, CardActionApi> = ({ set, get, api, storage }) => {
  const cardOf = (cardId: string) => get().cards.find(({ id }) => id === cardId);
  const fail = (cardId: string, words: string | undefined) =>
    set(({ cardActionErrors }) => ({ cardActionErrors: withEntry(cardActionErrors, cardId, words) }));
  const begin = (cardId: string, actionId: string): PendingPress => {
    const press = { actionId, offerId: cardOf(cardId)?.offerId };
    set(({ pendingCardActions, cardActionErrors }) => ({
      pendingCardActions: withEntry(pendingCardActions, cardId, press),
      cardActionErrors: withEntry(cardActionErrors, cardId, undefined),
    }));
    return press;
  };
  /** Answers whether the press was still the card's; a receipt never touches a later press. */
  const end = (cardId: string, press: PendingPress): boolean => {
    const isOwn = get().pendingCardActions[cardId] === press;
    if (isOwn) {
      set(({ pendingCardActions }) => ({
        pendingCardActions: withEntry(pendingCardActions, cardId, undefined),
      }));
    }
    return isOwn;
  };
  /** The words for a change that this window can't ask for now. */
  const offWords = () => {
    const { thisMac } = get();
    return isView(thisMac) && changesOff(thisMac) ? changesOffWords(thisMac) : undefined;
  };
  /** Whether the home takes notes, pictures and files along with a press. */
  const homeTakesFields = async () => {
    const home = await api.app.healthcheck().catch(() => null);
    return speaksSince(home?.protocolVersion, FOLDED_INTO_16_SINCE);
  };

  return {
    cardAnswers: savedCardAnswers(storage),
    pendingCardActions: {},
    cardActionErrors: {},

    setCardAnswers: (cardId, reading) =>
      set(({ cardAnswers }) => ({ cardAnswers: withEntry(cardAnswers, cardId, reading) })),

    async actOnCard(cardId, actionId, source = 'chrome', value, collect) {
      const card = cardOf(cardId);
      // It has left and is only still drawn: nothing may look chosen, and the field keeps its words.
      if (!card) return;
      if (get().pendingCardActions[cardId]) {
        if (source === 'frame') throw new Error(cardViewAnotherPress());
        return;
      }
      if (source === 'chrome' && waitsForFiles(get(), cardId)) return;
      const press = begin(cardId, actionId);
      const refuse = (words: string) => {
        if (end(cardId, press)) fail(cardId, words);
      };
      const isDeclined = card.actions.some(({ id, declines }) => id === actionId && declines);
      if (card.secretForm && source === 'chrome' && !isDeclined) {
        const why = offWords() ?? (await sendSecretForm(card, actionId, api.secrets));
        return why === undefined ? void end(cardId, press) : refuse(why);
      }
      const field = fieldOf(get(), cardId);
      let sent = value;
      let read: SubmittedReading = {};
      if (source === 'chrome') {
        const fresh = await collect?.(false);
        const reading = fresh ?? get().cardAnswers[cardId];
        const isDefault = card.actions.some(({ id, default: first }) => id === actionId && first);
        if (isDefault && reading && lacksAnswer(reading)) {
          refuse(cardViewAnswerFirst());
          await collect?.(true);
          return;
        }
        const answered = reading && reading.of > 0 ? reading.answers : [];
        const answers = withAnythingElse(answered, field.words.trim());
        if (!fitsOnePress(answers)) return refuse(cardAnswersTooLong());
        if (holdsMore(field) && !(await homeTakesFields())) return refuse(cardViewNotesFirst());
        if (answered.length > 0 && reading) read = submittedReading(reading, fresh !== undefined);
        if (answers.length > 0 || holdsMore(field)) {
          sent = { ...(answers.length > 0 && { answers }), ...carriedOf(field) };
        }
      }
      // The card has changed or gone while its body was asked: what was pressed isn't there any more.
      if (get().pendingCardActions[cardId] !== press) return;
      const label = card.actions.find(({ id }) => id === actionId)?.label;
      const submission: CardSubmission & SubmittedReading = {
        id: crypto.randomUUID(),
        ...(card.offerId !== undefined && { offerId: card.offerId }),
        ...(card.lifecycleId !== undefined && { lifecycleId: card.lifecycleId }),
        ...(label !== undefined && { label }),
        ...read,
      };
      try {
        const { effect, refusal, stays } = await api.cards.act(cardId, actionId, source, sent, submission);
        if (refusal !== undefined) throw new Error(refusal);
        const isOwn = end(cardId, press);
        if (source === 'chrome' && !stays) set((state) => withoutSent(state, cardId, field));
        if (isOwn && !stays) {
          const { cards, applyCards } = get();
          applyCards(
            cards.filter(({ id }) => id !== cardId),
            'window',
          );
        }
        if (effect?.target !== 'browser') {
          if (effect) openSettingsAt(effect, get().openSettings);
        } else if (effect.browser) get().openBrowserView(effect.browser.taskId, effect.browser);
      } catch (error) {
        if (source === 'chrome') return refuse(failureWords(error));
        end(cardId, press);
        throw error;
      }
    },

    async closeCard(cardId, bodyDrawn) {
      const off = offWords();
      if (off !== undefined) return fail(cardId, off);
      const field = fieldOf(get(), cardId);
      const hasWords = field.words.trim() !== '';
      if (cardOf(cardId)?.ended && waitsForFiles(get(), cardId)) return;
      if (cardOf(cardId)?.ended && (hasWords || (holdsMore(field) && (await homeTakesFields())))) {
        return get().pressNote(cardId, bodyDrawn);
      }
      await api.cards.close(cardId, bodyDrawn ? undefined : { unreadable: true }).catch(ignored);
    },

    async minimizeCard(cardId) {
      const off = offWords();
      if (off !== undefined) return fail(cardId, off);
      try {
        await api.cards.minimize(cardId, true);
      } catch (error) {
        fail(cardId, failureWords(error));
      }
    },

    async pressNote(cardId, bodyDrawn) {
      if (get().pendingCardActions[cardId]) return;
      const off = offWords();
      if (off !== undefined) return fail(cardId, off);
      if (waitsForFiles(get(), cardId)) return;
      const press = begin(cardId, NOTE_DONE_ACTION_ID);
      const field = fieldOf(get(), cardId);
      const answers = withAnythingElse([], field.words.trim());
      const takesMore = !holdsMore(field) || (await homeTakesFields());
      try {
        if (!takesMore) throw new Error(cardViewNotesFirst());
        await api.cards.noteDone(cardId, bodyDrawn, {
          ...(answers.length > 0 && { answers }),
          ...carriedOf(field),
        });
        end(cardId, press);
        set((state) => withoutSent(state, cardId, field));
      } catch (error) {
        if (end(cardId, press)) fail(cardId, failureWords(error));
      }
    },
  };
};

/**
 * Sends what the card's fields hold, or which rows are ticked, by a request that nothing records; a choice of its own
 * would carry neither. The home then takes the card down, or shows what comes next. Answers why it came to nothing.
 */
async function sendSecretForm(
  { id, secretForm }: Card,
  pass: string,
  secrets: CardActionApi['secrets'],
): Promise<string | undefined> {
  try {
    if (secretForm?.kind === 'picks') {
      const picked = [...(readBringPicks(id) ?? [])];
      if (secretForm.rows.length > 0 && picked.length === 0) return secretsBringRows();
      await secrets.bring({ pass, picked });
      return undefined;
    }
    const { kept, words } = await secrets.keep({ pass, values: readSecretValues(id) ?? [] });
    if (!kept) return words ?? secretsWordsUnavailable();
    clearSecretValues(id);
    return undefined;
  } catch {
    // What a failed request says may quote what was typed.
    return secretsWordsUnavailable();
  }
}

/** How the answers of a press were read, and what was asked, for the card's record. */
interface SubmittedReading extends Pick<CardSubmission, 'reading' | 'questionsGap'> {
  readonly questions?: CardReading['questions'];
}

function submittedReading({ questions, questionsGap }: CardReading, isFresh: boolean): SubmittedReading {
  if (!isFresh) return { reading: 'fallback', questionsGap: 'no-fresh-reading' };
  return {
    reading: 'fresh',
    ...(questions && { questions }),
    ...(questionsGap !== undefined && { questionsGap }),
  };
}

function lacksAnswer({ questions = [], answers }: CardReading): boolean {
  const answered = answers.filter(hasAnswer).map(({ name }) => name);
  return questions.some(({ name, required }) => required && !answered.includes(name));
}

function hasAnswer({ values, written = '' }: CardAnswer): boolean {
  return values.some((value) => value.trim() !== '') || written.trim() !== '';
}

/** Opens the place in Settings that a choice leads to, with what starts there on arrival. */
function openSettingsAt(effect: ShellEffect, open: ScreenSlice['openSettings']): void {
  const { target, section, item, signIn, make, remove, privateSite, folder } = effect;
  const place = privateSite === undefined ? target : 'integrations';
  open(section ?? (place === 'settings' ? null : place), {
    ...(signIn !== undefined && { pendingForgeSignIn: signIn }),
    ...(privateSite !== undefined && { pendingPrivateSite: privateSite }),
    ...(folder && { pendingProjectFolder: true }),
    ...(section === 'automation' && item !== undefined && { pendingAutomation: item }),
    ...(section === 'secrets' && item !== undefined && { pendingSecret: item }),
    ...(section === 'integrations' && item !== undefined && { pendingIntegration: item }),
    ...(target === 'devices' && item !== undefined && { pendingDeviceArrival: { show: item } }),
    ...(make && { pendingDeviceArrival: { make } }),
    ...(remove !== undefined && { pendingDeviceArrival: { remove } }),
  });
}

function kept<Value>(
  record: Readonly<Record<string, Value>>,
  stays: (cardId: string, value: Value) => boolean,
): Readonly<Record<string, Value>> {
  const entries = Object.entries(record).filter(([cardId, value]) => stays(cardId, value));
  return entries.length === Object.keys(record).length ? record : Object.fromEntries(entries);
}
