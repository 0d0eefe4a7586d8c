/*
 * Builds the HTML of a story's merge card as one string, section by section: why, what changed,
 * before against after, and what was checked. Each view goes one of two ways, into the table of
 * pictures or, where it has a map, below that table under its own caption. The story's texts are
 * escaped as they enter the markup, whereas a map goes in as it comes, so `mapOf` has to answer
 * finished markup.
 */
import { CARD_MEDIA_HOST, CARD_PICTURE_HOST, cardFileAddress } from '../cardMarkup/servedFiles.ts';
import { escapeCardText } from '../cards/text.ts';
import { hookAttribute, hookClass } from '../codeNames.ts';
import { said, saidMark } from '../i18n/said.ts';
import type { ChangePresentation, StoryView } from '../records/changeStory.ts';

type Told = Pick<
  ChangePresentation,
  'why' | 'whatChanged' | 'before' | 'after' | 'verification' | 'views' | 'noPicture'
>;

/**
 * A story as its merge card shows it. Its pictures and recordings are the app's own copies; a view whose map can be drawn
 * is that map.
 */
export function presentationCardBody(
  story: Told,
  mapOf: (view: StoryView) => string | undefined = () => undefined,
): string {
  const { why, whatChanged, verification } = story;
  // Asked once per view, as the answer decides in both places below; only undefined means no map,
  // so an empty one still keeps its view out of the table.
  const views = story.views.map((view) => ({ view, map: mapOf(view) }));
  return [
    heading('cardStoryWhy'),
    written(why),
    heading('cardStoryChanged'),
    written(whatChanged),
    heading('cardStoryCompared'),
    compared(story),
    pictures(views.flatMap(({ view, map }) => (map === undefined ? view : []))),
    ...views.map(({ view, map }) => (map === undefined ? '' : `${written([view.caption ?? ''])}${map}`)),
    story.views.length === 0 ? noPicture(story.noPicture ?? '') : '',
    heading('cardStoryChecked'),
    written(verification),
  ].join('');
}

type Heading = Parameters<typeof said>[0] &
  ('cardStoryWhy' | 'cardStoryChanged' | 'cardStoryCompared' | 'cardStoryChecked');

function heading(message: Heading): string {
  return saidMark(said(message), 'h3');
}

function written(paragraphs: readonly string[]): string {
  // Blank paragraphs leave nothing, so a side with only such words comes out as '' and `compared`
  // can drop it. Line breaks are put in after escaping, which would otherwise turn the tags into
  // text.
  return paragraphs
    .filter((text) => text.trim() !== '')
    .map((text) => `<p>${escapeCardText(text.trim()).replaceAll('\n', '<br>')}</p>`)
    .join('');
}

/** How it was beside how it is. */
function compared({ before, after }: Told): string {
  const told = [
    { name: saidMark(said('cardStoryBefore'), 'dt'), words: written(before) },
    { name: saidMark(said('cardStoryAfter'), 'dt'), words: written(after) },
  ].filter(({ words }) => words !== '');
  return told.length === 0
    ? ''
    : `<dl>${told.map(({ name, words }) => `${name}<dd>${words}</dd>`).join('')}</dl>`;
}

/** A column for each side that has something to show; what stands in one row is compared. */
function pictures(views: readonly StoryView[]): string {
  // A view without a side counts as after.
  const columns = [
    { name: saidMark(said('cardStoryBefore'), 'th'), shown: views.filter(({ side }) => side === 'before') },
    { name: saidMark(said('cardStoryAfter'), 'th'), shown: views.filter(({ side }) => side !== 'before') },
  ].filter(({ shown }) => shown.length > 0);
  if (columns.length === 0) return '';
  // The longer side sets the number of rows, and views pair up by their place in the list: two
  // before and one after make two rows, the second with an empty cell on the right.
  const rows = Array.from({ length: Math.max(...columns.map(({ shown }) => shown.length)) }, (_, row) => {
    const cells = columns.map(({ shown }) => `<td>${shown[row] ? figure(shown[row]) : ''}</td>`);
    return `<tr>${cells.join('')}</tr>`;
  });
  const names = columns.map(({ name }) => name).join('');
  return `<table><thead><tr>${names}</tr></thead><tbody>${rows.join('')}</tbody></table>`;
}

function figure({ asset = '', poster, caption = '', duration, width, height }: StoryView): string {
  const words = escapeCardText(caption);
  // With a poster the view is a recording: the poster is the still image, and the asset becomes
  // what the figure plays. Without one the asset is the picture itself.
  const still = cardFileAddress(CARD_PICTURE_HOST, poster?.asset ?? asset);
  // Both or neither: one measure alone, or a zero, leaves the size out.
  const size = width && height ? ` width="${width}" height="${height}"` : '';
  const image = `<img src="${escapeCardText(still)}" alt="${words}"${size}>`;
  const plays = poster
    ? ` ${hookAttribute('demo')}="${escapeCardText(cardFileAddress(CARD_MEDIA_HOST, asset))}" ${hookAttribute('demo-duration')}="${Math.round(duration ?? 0)}"`
    : '';
  return `<figure${plays}>${image}<figcaption>${words}</figcaption></figure>`;
}

function noPicture(reason: string): string {
  return `<p class="${hookClass('muted')}" ${hookAttribute('no-picture')}>${escapeCardText(reason)}</p>`;
}
