import { type CardAnswer, fitsOnePress } from '../../../../shared/cards/answers.ts';
import { CARD_REPLY_MAX_CHARS } from '../../../../shared/cards/limits.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { CarriedPress } from '../../../../shared/cards/press.ts';
import { characterCount } from '../../../../shared/common/utf8.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import {
  PASTED_FILES_MAX,
  type PastedFile,
  TURN_IMAGES_MAX,
  type TurnImage,
} from '../../../../shared/records/attachment.ts';
import type { HeldPicture, HeldText, MessageNotice } from '../../attachments/fileDestination.ts';
import { isPreparing } from '../../attachments/intakeStore.ts';
import { failureWords } from '../../common/failureWords.ts';
import { takePictures } from '../composer/takePictures.ts';
import type { Slice } from '../slice.ts';
import type { CardReading } from './cardAnswers.ts';

/** What stands in the field of each card, by the card's id. */
export interface CardFields {
  readonly replyDrafts: Readonly<Record<string, string>>;
  /** Notes on parts of the card, which go with the words. */
  readonly replyNotes: Readonly<Record<string, readonly CardNote[]>>;
  readonly replyImages: Readonly<Record<string, readonly HeldPicture[]>>;
  readonly replyPastes: Readonly<Record<string, readonly HeldText[]>>;
  /** The pictures that notes on places of pictures go with, by the notes' ids. */
  readonly markedPictures: Readonly<Record<string, MarkedPicture>>;
}

/** A picture that was marked in this window. */
export interface MarkedPicture {
  /** The picture without the mark, as an address that holds all of it. */
  readonly source: string;
  readonly size: { readonly width: number; readonly height: number };
  /** The number at the mark. */
  readonly number: number;
  /** The picture with the mark drawn into it. */
  readonly sent: TurnImage;
}

export interface CardReplies extends CardFields {
  readonly replyNotices: Readonly<Record<string, MessageNotice>>;
  /** Why the last reply wasn't sent. */
  readonly replyErrors: Readonly<Record<string, string>>;

  readonly setReplyDraft: (cardId: string, words: string) => void;
  /** Sends what stands in the field as a reply under the card, which stays where it is. */
  readonly sendReply: (cardId: string) => Promise<void>;
  /** Takes as many pictures as one reply carries. */
  readonly attachReplyImages: (cardId: string, pictures: readonly HeldPicture[]) => void;
  readonly attachReplyText: (cardId: string, file: PastedFile) => void;
  readonly removeReplyImage: (cardId: string, id: string) => void;
  readonly removeReplyNote: (cardId: string, note: CardNote) => void;
  readonly removeReplyPaste: (cardId: string, id: string) => void;
  readonly noticeReply: (cardId: string, notice: MessageNotice) => void;
  readonly dismissReplyNotice: (cardId: string) => void;
}

export interface CardReplyApi {
  readonly cards: Pick<SteerwrightApi['cards'], 'reply'>;
}

/** What one card's field holds. */
export interface CardField {
  readonly words: string;
  readonly notes: readonly CardNote[];
  readonly images: readonly HeldPicture[];
  readonly pastes: readonly HeldText[];
  /** The pictures that notes go with, by the notes' ids. */
  readonly marked: readonly { readonly noteId: string; readonly sent: TurnImage }[];
}

export function fieldOf(fields: CardFields, cardId: string): CardField {
  const notes = fields.replyNotes[cardId] ?? [];
  return {
    words: fields.replyDrafts[cardId] ?? '',
    notes,
    marked: notes.flatMap(({ id: noteId = '' }) => {
      const { sent } = fields.markedPictures[noteId] ?? {};
      return sent ? [{ noteId, sent }] : [];
    }),
    images: fields.replyImages[cardId] ?? [],
    pastes: fields.replyPastes[cardId] ?? [],
  };
}

/** Whether one more picture can go with the card's field. */
export function hasRoomForPicture(fields: CardFields, cardId: string): boolean {
  const { images, marked } = fieldOf(fields, cardId);
  return images.length + marked.length < TURN_IMAGES_MAX;
}

/** Whether the field holds something besides words. */
export function holdsMore({ notes, images, pastes }: CardField): boolean {
  return notes.length + images.length + pastes.length > 0;
}

/** What goes with the field's words, each kind only where there is some. */
export function carriedOf({ notes, images, pastes, marked }: CardField): Omit<CarriedPress, 'answers'> {
  return {
    ...(notes.length > 0 && { notes: notes.map((note) => asSent(note, marked)) }),
    ...(pastes.length > 0 && { files: pastes.map(({ id: _, ...file }) => file) }),
    ...(images.length + marked.length > 0 && {
      images: [
        ...marked.map(({ sent }) => sent),
        ...images.map(({ name, mimeType, data }) => ({ mimeType, data, ...(name && { name }) })),
      ],
    }),
  };
}

/** A place that another window marked goes without its picture, so nothing may say that it comes along. */
function asSent(note: CardNote, marked: CardField['marked']): CardNote {
  const { line: _, ...rest } = note;
  return note.place && !marked.some(({ noteId }) => noteId === note.id) ? rest : note;
}

/** Whether a press has to wait for a file that would go along with it; the field says so for as long. */
export function waitsForFiles(
  { replyNotices, noticeReply, dismissReplyNotice }: CardReplies,
  cardId: string,
): boolean {
  const isWaiting = isPreparing(cardId);
  if (isWaiting) noticeReply(cardId, 'files-preparing');
  else if (replyNotices[cardId] === 'files-preparing') dismissReplyNotice(cardId);
  return isWaiting;
}

/** The fields without what was sent from one of them. What was put there since stays. */
export function withoutSent(fields: CardFields, cardId: string, sent: CardField): CardFields {
  const { words, notes, images, pastes } = fieldOf(fields, cardId);
  const replyNotes = withEntry(fields.replyNotes, cardId, others(notes, sent.notes));
  const rest = words.startsWith(sent.words) ? words.slice(sent.words.length).trimStart() : words;
  return {
    replyDrafts: withEntry(fields.replyDrafts, cardId, rest || undefined),
    replyNotes,
    replyImages: withEntry(fields.replyImages, cardId, others(images, sent.images)),
    replyPastes: withEntry(fields.replyPastes, cardId, others(pastes, sent.pastes)),
    markedPictures: picturesOf(replyNotes, fields.markedPictures),
  };
}

/** The marked pictures of notes that still wait. */
export function picturesOf(
  notes: CardFields['replyNotes'],
  marked: CardFields['markedPictures'],
): CardFields['markedPictures'] {
  const ids = new Set(Object.values(notes).flatMap((queued) => queued.map(({ id }) => id)));
  const kept = Object.entries(marked).filter(([id]) => ids.has(id));
  return kept.length === Object.keys(marked).length ? marked : Object.fromEntries(kept);
}

/** The record with another value under a key, or without the key. */
export function withEntry<Value>(
  record: Readonly<Record<string, Value>>,
  key: string,
  value: Value | undefined,
): Readonly<Record<string, Value>> {
  if (record[key] === value) return record;
  const { [key]: _, ...rest } = record;
  return value === undefined ? rest : { ...rest, [key]: value };
}

export const cardReplies: Slice<CardReplies, CardReplyApi> = ({ set, get, api }) => {
  let texts = 0;
  /** The cards whose reply is out: what still stands in their fields is not sent again. */
  const sending = new Set<string>();
  const notice = (cardId: string, kind: MessageNotice | undefined) =>
    set(({ replyNotices }) => ({ replyNotices: withEntry(replyNotices, cardId, kind) }));
  const fail = (cardId: string, words: string | undefined) =>
    set(({ replyErrors }) => ({ replyErrors: withEntry(replyErrors, cardId, words) }));

  return {
    replyDrafts: {},
    replyNotes: {},
    replyImages: {},
    replyPastes: {},
    markedPictures: {},
    replyNotices: {},
    replyErrors: {},

    setReplyDraft: (cardId, words) =>
      set(({ replyDrafts }) => ({ replyDrafts: withEntry(replyDrafts, cardId, words || undefined) })),

    async sendReply(cardId) {
      if (sending.has(cardId)) return;
      if (waitsForFiles(get(), cardId)) return;
      const field = fieldOf(get(), cardId);
      const text = field.words.trim();
      if ((text === '' && !holdsMore(field)) || characterCount(text) > CARD_REPLY_MAX_CHARS) return;
      fail(cardId, undefined);
      sending.add(cardId);
      const card = get().cards.find(({ id }) => id === cardId);
      const { offerId, lifecycleId } = card ?? {};
      const settings = changedSettings(get().cardAnswers[cardId]);
      try {
        const { messages } = await api.cards.reply(
          cardId,
          holdsMore(field) || settings.length > 0
            ? { text, ...carriedOf(field), ...(settings.length > 0 && { settings: [...settings] }) }
            : text,
          { id: crypto.randomUUID(), offerId, lifecycleId },
        );
        set((state) => withoutSent(state, cardId, field));
        get().applyThread(cardId, messages);
      } catch (error) {
        fail(cardId, failureWords(error));
      } finally {
        sending.delete(cardId);
      }
    },

    attachReplyImages(cardId, pictures) {
      const { images: held, marked } = fieldOf(get(), cardId);
      const { taken, refused } = takePictures(held, pictures, marked.length);
      if (refused) notice(cardId, 'pictures-max');
      if (taken.length === 0) return;
      set(({ replyImages }) => ({ replyImages: withEntry(replyImages, cardId, [...held, ...taken]) }));
    },
    attachReplyText(cardId, file) {
      const held = fieldOf(get(), cardId).pastes;
      if (held.length >= PASTED_FILES_MAX) return notice(cardId, 'texts-max');
      texts += 1;
      const pastes = [...held, { ...file, id: `${cardId}-text-${texts}` }];
      set(({ replyPastes }) => ({ replyPastes: withEntry(replyPastes, cardId, pastes) }));
    },
    removeReplyImage: (cardId, id) =>
      set(({ replyImages }) => ({
        replyImages: withoutMembers(replyImages, cardId, (one) => one.id === id),
      })),
    removeReplyNote: (cardId, note) =>
      set((state) => {
        const replyNotes = withoutMembers(state.replyNotes, cardId, (one) => one === note);
        return { replyNotes, markedPictures: picturesOf(replyNotes, state.markedPictures) };
      }),
    removeReplyPaste: (cardId, id) =>
      set(({ replyPastes }) => ({
        replyPastes: withoutMembers(replyPastes, cardId, (one) => one.id === id),
      })),
    noticeReply: notice,
    dismissReplyNotice: (cardId) => notice(cardId, undefined),
  };
};

/** What is set in the card's preview, once the captain set any of it. */
function changedSettings(reading: CardReading | undefined): readonly CardAnswer[] {
  const names = reading?.questions?.flatMap(({ kind, name }) => (kind === 'opaque' ? [name] : [])) ?? [];
  const settings = reading?.answers.filter(({ name }) => names.includes(name)) ?? [];
  return settings.some(({ changed }) => changed) && fitsOnePress(settings) ? settings : [];
}

function others<Member>(held: readonly Member[], sent: readonly Member[]): readonly Member[] | undefined {
  const rest = held.filter((member) => !sent.includes(member));
  return rest.length > 0 ? rest : undefined;
}

function withoutMembers<Member>(
  lists: Readonly<Record<string, readonly Member[]>>,
  cardId: string,
  isGone: (member: Member) => boolean,
): Readonly<Record<string, readonly Member[]>> {
  const gone = (lists[cardId] ?? []).filter(isGone);
  return withEntry(lists, cardId, others(lists[cardId] ?? [], gone));
}
