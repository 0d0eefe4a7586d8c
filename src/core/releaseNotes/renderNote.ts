/*
 * Turns selected release entries into the title and the HTML body of a card. The note's own
 * releases come first and the recovered ranges after them, each as a heading with a list.
 * Headings, areas and words are escaped where the HTML is put together, so they have to arrive as
 * plain text.
 */
import { escapeHtmlText } from '../../shared/common/htmlEscape.ts';
import {
  releaseNoteNothing,
  releaseNoteRecovered,
  releaseNoteTitle,
  releaseNoteUnread,
  releaseNoteUpdated,
} from '../../shared/i18n/messages.ts';
import { versionName } from '../../shared/words/versionName.ts';
import type { ReleaseEntry } from './catalog.ts';
import type { Selection } from './selectEntries.ts';

interface NoteWords {
  readonly title: string;
  readonly body: string;
}

/** The card that tells what changed up to a version. */
export function renderNote(version: string, { releases, recovered }: Selection): NoteWords {
  const parts = [
    ...releases.map((release) => part(versionName(release.version), release.entries)),
    ...recovered.map(({ range: { from, to }, entries }) => {
      // A range without a start is named by its end on both sides, as there is no earlier version
      // to name.
      const range = { from: versionName(from ?? to), to: versionName(to) };
      return part(releaseNoteRecovered(range), entries);
    }),
  ];
  // The title names the version even when there is nothing to list; the body is then one paragraph
  // that says so.
  return {
    title: releaseNoteTitle({ name: versionName(version) }),
    body: parts.length > 0 ? parts.join('') : paragraph(releaseNoteNothing({ name: versionName(version) })),
  };
}

/** For a version whose changes can't be read now: a later note lists them. */
export function renderUnread(version: string): NoteWords {
  return { title: releaseNoteUpdated(), body: paragraph(releaseNoteUnread({ name: versionName(version) })) };
}

/**
 * Expects at least one entry, or a heading would stand over an empty list. The selection sees to
 * that by dropping empty groups.
 */
function part(heading: string, entries: readonly ReleaseEntry[]): string {
  const lines = entries.map(
    ({ area, words }) => `<li><strong>${escapeHtmlText(area)}:</strong> ${escapeHtmlText(words)}</li>`,
  );
  return `<h3>${escapeHtmlText(heading)}</h3><ul>${lines.join('')}</ul>`;
}

function paragraph(words: string): string {
  return `<p>${escapeHtmlText(words)}</p>`;
}
