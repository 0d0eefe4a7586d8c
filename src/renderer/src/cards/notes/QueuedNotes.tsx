/*
 * Lists the notes that wait for the reply, one row each, with ways to go to the part, edit or
 * remove. Editing hands the note back to the store as a pick, so the popover opens on it with its
 * old comment, placed by the button that was pressed.
 */
import type { CardNote } from '../../../../shared/cards/notes.ts';
import { cardViewNoComment, designRemove, noteEdit, noteNotSent } from '../../../../shared/i18n/messages.ts';
import { CloseGlyph, IconButton } from '../../design/index.ts';
import { shellStore } from '../../state/shell.ts';
import { MarkedCopy } from '../pictures/MarkedCopy.tsx';
import { NoteAnchor } from './NoteAnchor.tsx';
import './QueuedNotes.css';

export interface QueuedNotesProps {
  readonly cardId: string;
  readonly notes: readonly CardNote[];
}

/** The notes that go with the next reply. Each leads to its part, and can be changed until then. */
export function QueuedNotes({ cardId, notes }: QueuedNotesProps) {
  // Only actions are taken from the store here, so this doesn't subscribe; the notes themselves
  // come in as props.
  const { pickAnnotation, removeReplyNote } = shellStore.getState();
  return notes.map((note) => {
    // A note without an id gets its key from its start and comment. MarkedCopy draws nothing for a
    // note that has no place on a picture.
    return (
      <div key={note.id ?? `${note.start} ${note.comment}`} className="queued-note" data-queued-note>
        <MarkedCopy note={note} />
        <div className="queued-note-words">
          <NoteAnchor cardId={cardId} note={note} />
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
