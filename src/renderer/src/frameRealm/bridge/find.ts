/*
 * Finds nothing itself: it gives the window the document's text, and lights the spans that the
 * window sends back. The spans count in the text of one reading, so its `seq` ties the later
 * messages to it. Spans, ranges and shown match are kept together, to be lit anew when nodes
 * change.
 */
import { lightFound, showFound } from '../../common/foundLights.ts';
import { rangesOf, type ShownText, type Span, shownText } from '../../common/shownText.ts';
import { FOUND_TEXT_MAX_CHARS } from '../limits.ts';
import { hear, tell } from './channel.ts';

/** What the window read last of this document, what it found there, and the match that it shows. */
let read: { readonly seq: number; readonly shown: ShownText } | undefined;
let found: readonly Span[] = [];
let ranges: readonly StaticRange[] = [];
let shownMatch: number | null = null;

hear('find-read', ({ seq }) => {
  read = { seq, shown: shownText(document.body, FOUND_TEXT_MAX_CHARS) };
  tell({ type: 'find-text', seq, text: read.shown.text });
});

hear('find-mark', ({ read: of, spans }) => {
  if (!read || read.seq !== of) return;
  found = spans;
  // An index into the earlier matches would point at some other range now.
  shownMatch = null;
  ranges = rangesOf(read.shown, found);
  light();
});

hear('find-show', ({ seq, read: of, match, inSight }) => {
  // A request for an older reading shows no match, but is still answered, without a place.
  shownMatch = read?.seq === of ? match : null;
  light();
  const range = shownMatch === null || !inSight ? undefined : ranges[shownMatch];
  tell({ type: 'find-shown', seq, ...(range && { place: { ...showFound(range), width: innerWidth } }) });
});

hear('find-end', () => {
  read = undefined;
  found = [];
  ranges = [];
  shownMatch = null;
  light();
});

/** Lights the same words once they stand in other nodes. */
export function lightAgain(): void {
  if (!read || found.length === 0) return;
  // The old ranges point into text nodes that linking has replaced. The spans still fit, because
  // links keep the words as they were.
  read = { ...read, shown: shownText(document.body, FOUND_TEXT_MAX_CHARS) };
  ranges = rangesOf(read.shown, found);
  light();
}

function light(): void {
  lightFound(ranges, shownMatch === null ? undefined : ranges[shownMatch]);
}
