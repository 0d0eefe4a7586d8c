import { CARD_NOTES_MAX, type CardNote } from '../../../../shared/cards/notes.ts';
import type { Box } from '../../common/bringIntoSight.ts';
import type { Slice } from '../slice.ts';
import { type CardFields, type MarkedPicture, withEntry } from './cardSliceReply.ts';

/** A part of a card that the captain has pointed at, before their comment on it is queued. */
export interface AnnotationPick {
  readonly cardId: string;
  readonly note: CardNote;
  /** Where the part is in the window. */
  readonly box: Box;
  /** Selected words, which are only offered to be commented on. */
  readonly isOffer?: boolean;
}

/** Pointing at parts of cards instead of describing them. What was pointed at waits in the card's field. */
export interface PointingSlice {
  /** The card in Point at mode. */
  readonly pointAtCard: string | null;
  readonly annotationPick: AnnotationPick | null;
  /** The note whose part the card shows; each asking is a new one. */
  readonly shownNote: { readonly cardId: string; readonly note: CardNote } | null;
  readonly togglePointAt: (cardId: string) => void;
  readonly pickAnnotation: (pick: AnnotationPick | null) => void;
  readonly showNote: (cardId: string, note: CardNote) => void;
  /** Keeps the note until the next reply; one that was queued before takes the new comment. */
  readonly queueNote: (cardId: string, note: CardNote, marked?: MarkedPicture) => void;
}

export const pointingSlice: Slice<PointingSlice, object> = ({ set, get }) => ({
  pointAtCard: null,
  annotationPick: null,
  shownNote: null,
  togglePointAt: (cardId) =>
    set(({ pointAtCard }) => ({
      pointAtCard: pointAtCard === cardId ? null : cardId,
      annotationPick: null,
    })),
  pickAnnotation: (annotationPick) => {
    if (get().annotationPick !== annotationPick) set({ annotationPick });
  },
  showNote: (cardId, note) => set({ shownNote: { cardId, note } }),
  queueNote: (cardId, note, marked) =>
    set((state) => ({
      annotationPick: null,
      replyNotes: withEntry(state.replyNotes, cardId, withNote(state, cardId, note)),
      ...(marked && note.id && { markedPictures: withEntry(state.markedPictures, note.id, marked) }),
    })),
});

function withNote({ replyNotes }: CardFields, cardId: string, note: CardNote): readonly CardNote[] {
  const notes = replyNotes[cardId] ?? [];
  if (note.id !== undefined && notes.some(({ id }) => id === note.id)) {
    return notes.map((each) => (each.id === note.id ? note : each));
  }
  return [...notes, note].slice(0, CARD_NOTES_MAX);
}
