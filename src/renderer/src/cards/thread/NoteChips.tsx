import type { CardNote } from '../../../../shared/cards/notes.ts';
import { cardViewNoComment } from '../../../../shared/i18n/messages.ts';
import { NoteAnchor } from '../notes/NoteAnchor.tsx';

export interface NoteChipsProps {
  readonly cardId: string;
  readonly notes: readonly CardNote[];
}

/** Parts of a card that the captain pointed at, with what they say of each. */
export function NoteChips({ cardId, notes }: NoteChipsProps) {
  return notes.map((note, place) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: two notes may say the same of the same part.
    <span key={place} className="card-note">
      <NoteAnchor cardId={cardId} note={note} />
      <span dir="auto">{note.comment || cardViewNoComment()}</span>
    </span>
  ));
}
