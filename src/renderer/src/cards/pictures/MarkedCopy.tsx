import type { CardNote } from '../../../../shared/cards/notes.ts';
import { noteMarkedPicture } from '../../../../shared/i18n/messages.ts';
import { useShellStore } from '../../state/shell.ts';
import { PictureMark, useMarkLook } from './PictureMark.tsx';
import './MarkedCopy.css';

/** The most that a copy takes of the field, in pixels. */
export const MARKED_COPY = { width: 120, height: 72 } as const;

const MARK_WEIGHT = 3.5;

/** The picture that a queued note points at, with its mark; nothing for what was marked in another window. */
export function MarkedCopy({ note }: { readonly note: CardNote }) {
  const marked = useShellStore(({ markedPictures }) => markedPictures[note.id ?? '']);
  const look = useMarkLook();
  if (!note.place || !marked) return null;
  const { source, size, number } = marked;
  const scale = Math.min(MARKED_COPY.width / size.width, MARKED_COPY.height / size.height, 1);
  return (
    <span
      className="marked-copy"
      role="img"
      aria-label={noteMarkedPicture()}
      style={{ width: size.width * scale, height: size.height * scale }}
    >
      <img src={source} alt="" />
      <PictureMark place={note.place} number={number} size={size} look={look} weight={MARK_WEIGHT} />
    </span>
  );
}
