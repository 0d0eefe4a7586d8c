import { useMemo } from 'react';
import { cardNavigationParts } from '../../../../shared/cardMarkup/navigationParts.ts';
import { notePartIn } from '../../../../shared/cardMarkup/notePlacement.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import {
  cardViewNoComment,
  designRemove,
  noteEdit,
  noteNotSent,
  notePointedAt,
  noteStale,
} from '../../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton } from '../../design/index.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { MarkedCopy } from '../pictures/MarkedCopy.tsx';
import './QueuedNotes.css';

export interface QueuedNotesProps {
  readonly cardId: string;
  readonly notes: readonly CardNote[];
  /** Shows what a note is on. */
  readonly onShow: (note: CardNote) => void;
}

/** The notes that go with the next reply. Each leads to its part, and can be changed until then. */
export function QueuedNotes({ cardId, notes, onShow }: QueuedNotesProps) {
  const body = useShellStore(({ cards }) => cards.find(({ id }) => id === cardId)?.body ?? '');
  const parts = useMemo(() => cardNavigationParts(body), [body]);
  const { pickAnnotation, removeReplyNote } = shellStore.getState();
  return notes.map((note) => {
    const isStale = notePartIn(parts, note) === undefined;
    return (
      <div key={note.id ?? `${note.start} ${note.comment}`} className="queued-note" data-queued-note>
        <MarkedCopy note={note} />
        <div className="queued-note-words">
          {isStale ? (
            <span className="queued-note-stale">{noteStale()}</span>
          ) : (
            <button type="button" className="queued-note-anchor" dir="auto" onClick={() => onShow(note)}>
              {note.excerpt || notePointedAt()}
            </button>
          )}
          <span dir="auto">{note.comment || cardViewNoComment()}</span>
        </div>
        <span className="queued-note-state">{noteNotSent()}</span>
        <button
          type="button"
          className="queued-note-edit"
          onClick={({ currentTarget }) =>
            pickAnnotation({ cardId, note, box: currentTarget.getBoundingClientRect() })
          }
        >
          {noteEdit()}
        </button>
        <IconButton size="sm" label={designRemove()} onClick={() => removeReplyNote(cardId, note)}>
          <CloseGlyph size={12} />
        </IconButton>
      </div>
    );
  });
}
