import { type KeyboardEvent, useRef, useState } from 'react';
import { formatDate } from '../../../../shared/i18n/formats.ts';
import {
  settingsVersionMore,
  settingsVersionNoNewChanges,
  settingsVersionNotes,
} from '../../../../shared/i18n/messages.ts';
import type { ShownReleaseNote } from '../../../../shared/records/releaseNotes.ts';
import { ignored } from '../../common/ignored.ts';
import { Button, stepOfKey, stepTo } from '../../design/index.ts';
import { shellStore } from '../../state/shell.ts';
import './ReleaseNotesList.css';

/** How many notes stand in the row before somebody asks for more. */
const SHOWN_FIRST = 3;
const DAY = { day: 'numeric', month: 'short', year: 'numeric' } as const;

/** The notes about newer versions that were shown here, to read again. One of them is the list's Tab stop. */
export function ReleaseNotesList({ notes }: { readonly notes: readonly ShownReleaseNote[] }) {
  const [showsAll, setShowsAll] = useState(false);
  const [stop, setStop] = useState(0);
  const list = useRef<HTMLUListElement>(null);
  if (notes.length === 0) return null;
  const shown = showsAll ? notes : notes.slice(0, SHOWN_FIRST);
  const move = (event: KeyboardEvent) => {
    const step = stepOfKey(event);
    if (!step) return;
    event.preventDefault();
    const place = stepTo(step, stop, shown.length);
    list.current?.querySelectorAll<HTMLElement>('[data-release-note]')[place]?.focus();
  };
  return (
    <div className="release-notes">
      <h3>{settingsVersionNotes()}</h3>
      <ul ref={list}>
        {shown.map((note, place) => (
          <li key={note.version}>
            <button
              type="button"
              data-release-note={note.version}
              tabIndex={place === Math.min(stop, shown.length - 1) ? 0 : -1}
              onFocus={() => setStop(place)}
              onKeyDown={move}
              onClick={() => void showAgain(note)}
            >
              <span>
                {titled(note.name)}
                {!note.listed && ` ${settingsVersionNoNewChanges()}`}
              </span>
              <time dateTime={new Date(note.shownAt).toISOString()}>{formatDate(note.shownAt, DAY)}</time>
            </button>
          </li>
        ))}
      </ul>
      {shown.length < notes.length && (
        <Button size="sm" variant="ghost" onClick={() => setShowsAll(true)}>
          {settingsVersionMore()}
        </Button>
      )}
    </div>
  );
}

/** The home brings the card forward, which stands behind Settings. */
async function showAgain({ version }: ShownReleaseNote): Promise<void> {
  const shown = await ambrovex.update.showNote(version).catch(ignored);
  if (shown) shellStore.getState().setView('home');
}

/** The name of a version where it begins a line. */
export function titled(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}
