/*
 * Looks for the note's part in the card's present body and gives a button that shows the note
 * there, or a plain label when the part isn't found.
 */
import { useMemo } from 'react';
import { cardNavigationParts } from '../../../../shared/cardMarkup/navigationParts.ts';
import { notePartIn } from '../../../../shared/cardMarkup/notePlacement.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import { notePointedAt, noteStale } from '../../../../shared/i18n/messages.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './NoteAnchor.css';

/** What a note is on, as a way there; or that it has left the card. */
export function NoteAnchor({ cardId, note }: { readonly cardId: string; readonly note: CardNote }) {
  const body = useShellStore(({ cards }) => cards.find(({ id }) => id === cardId)?.body ?? '');
  // The body is taken apart again only when it or the note changes, not on every render of the
  // list around it.
  const isThere = useMemo(() => notePartIn(cardNavigationParts(body), note) !== undefined, [body, note]);
  if (!isThere) return <span className="note-stale">{noteStale()}</span>;
  return (
    <button
      type="button"
      className="note-anchor"
      dir="auto"
      onClick={() => shellStore.getState().showNote(cardId, note)}
    >
      {note.excerpt || notePointedAt()}
    </button>
  );
}
