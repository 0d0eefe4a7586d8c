/*
 * Draws a small dialog beside what was pointed at, through a portal into the given layer. It has
 * two stages, told apart by isOffer: an offer with only buttons, then the field for the comment.
 * The pick lives in the shell store and the typed text in local state; accepting the offer puts
 * the same pick back with isOffer off, and cancelling clears it. Queueing hands the note with its
 * trimmed comment to onQueue and leaves the pick to the owner.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { CARD_NOTES_MAX, type CardNote, NOTE_COMMENT_MAX_CHARS } from '../../../../shared/cards/notes.ts';
import {
  designCancel,
  noteAnnotate,
  noteCommentLabel,
  notePointedAt,
  noteQueue,
} from '../../../../shared/i18n/messages.ts';
import { Button, isComposing, placeBeside } from '../../design/index.ts';
import { takeEscape } from '../../frameRealm/escapeInFrame.ts';
import type { AnnotationPick } from '../../state/cards/pointingSlice.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './NotePopover.css';

export interface NotePopoverProps {
  readonly pick: AnnotationPick;
  /** What it is drawn into: over the picture viewer, the viewer itself. */
  readonly layer: Element;
  /** Keeps the note with its comment. */
  readonly onQueue: (note: CardNote) => void;
}

/** Takes the captain's comment on what they pointed at. Selected words are offered to be commented on first. */
export function NotePopover({ pick, layer, onQueue }: NotePopoverProps) {
  const { cardId, note, box, isOffer } = pick;
  const panel = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const [comment, setComment] = useState(note.comment);
  const recording = useShellStore((state) => state.recording);
  // A note that is already among the queued ones can still be changed when the list is full; only
  // a further one is held back.
  const isFull = useShellStore(
    ({ replyNotes: { [cardId]: notes = [] } }) =>
      notes.length >= CARD_NOTES_MAX && !notes.some(({ id }) => id === note.id),
  );
  const { pickAnnotation } = shellStore.getState();
  // What was typed stays when another part is pointed at instead.
  useEffect(() => {
    // A note that brings its own comment, such as a queued one opened for editing, does replace
    // the text.
    if (note.comment !== '') setComment(note.comment);
  }, [note]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a longer comment makes the panel taller.
  useLayoutEffect(() => {
    // Placed before the browser paints, so the panel isn't seen at its old spot first.
    if (panel.current) placeBeside(panel.current, box);
  }, [box, comment, isOffer]);
  useLayoutEffect(() => {
    // The offer has no field to focus. The effect runs again when isOffer turns false, and the
    // field is there by then.
    if (isOffer) return;
    const before = document.activeElement;
    field.current?.focus({ preventScroll: true });
    return () => {
      // The focus goes back only if it is still in the panel or has fallen to the page's body.
      // Someone who has moved on to another element keeps their place.
      const isLeft =
        document.activeElement === document.body || panel.current?.contains(document.activeElement);
      if (isLeft && before instanceof HTMLElement) before.focus({ preventScroll: true });
    };
  }, [isOffer]);
  useEffect(
    () =>
      takeEscape(() => {
        pickAnnotation(null);
        return true;
      }),
    [pickAnnotation],
  );

  const queue = () => {
    if (!isFull) onQueue({ ...note, comment: comment.trim() });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter still makes a new line, and an Enter that ends a composed word, as in Japanese
    // input, belongs to that word.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return;
    event.preventDefault();
    queue();
  };
  return createPortal(
    <div
      ref={panel}
      className="note-popover"
      role="dialog"
      aria-label={noteCommentLabel()}
      data-note-popover={isOffer ? 'offer' : 'comment'}
    >
      {!isOffer && (
        <>
          {note.excerpt !== '' && (
            <blockquote aria-label={notePointedAt()} dir="auto">
              {note.excerpt}
            </blockquote>
          )}
          <textarea
            ref={field}
            aria-label={noteCommentLabel()}
            placeholder={noteCommentLabel()}
            dir="auto"
            rows={1}
            maxLength={NOTE_COMMENT_MAX_CHARS}
            readOnly={recording}
            value={comment}
            onChange={({ currentTarget }) => setComment(currentTarget.value)}
            onKeyDown={onKeyDown}
          />
        </>
      )}
      <div className="note-popover-actions">
        <Button size="sm" onClick={() => pickAnnotation(null)}>
          {designCancel()}
        </Button>
        {isOffer ? (
          <Button size="sm" variant="primary" onClick={() => pickAnnotation({ ...pick, isOffer: false })}>
            {noteAnnotate()}
          </Button>
        ) : (
          <Button size="sm" variant="primary" disabled={isFull} onClick={queue}>
            {noteQueue()}
          </Button>
        )}
      </div>
    </div>,
    layer,
  );
}
