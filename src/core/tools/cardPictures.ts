/*
 * Turns a body that names files of a working copy into one that names kept copies. The body is
 * parsed once; each picture, recording and data block is then read and checked in turn, while the
 * files to keep and the attribute edits pile up in two lists. Only when all have passed are the
 * copies written and the edits applied, so a refusal at any point leaves the disk untouched.
 * Helpers refuse by calling refuse, which does not return, and so can stand where a value is
 * expected.
 */
import { createHash } from 'node:crypto';
import {
  CARD_DATA_HOST,
  CARD_MEDIA_HOST,
  CARD_PICTURE_HOST,
  cardFileAddress,
  parseCardMediaFileName,
  parseCardPictureFileName,
  servedNameIn,
} from '../../shared/cardMarkup/servedFiles.ts';
import type { CardPicture } from '../../shared/cards/card.ts';
import { hasHookClass, hookAttribute, hookAttributes, hookValue } from '../../shared/codeNames.ts';
import {
  attributeOf,
  childrenOf,
  elementsIn,
  type HtmlElement,
  type HtmlNode,
  isElement,
  parseHtml,
} from '../../shared/common/html.ts';
import { checkedRecording, type Recording } from '../media/checkedRecording.ts';
import { isGif } from '../media/demoGif.ts';
import { type Picture, readPicture } from '../media/picture.ts';
import { dataBlocksIn, keptDataOf } from './cardData.ts';
import { type CardFilesPlace, fileAt, keepCopies, type NamedFile, namedCopy, refuse } from './cardFiles.ts';
import { MarkupEdits } from './cardMarkup.ts';

export interface VerifiedBody {
  /** The body, naming the copies alone. */
  readonly body: string;
  /**
   * In body order, posters included, each with its recording under demo. Images written into the
   * body as data: are left out.
   */
  readonly pictures: readonly CardPicture[];
}

/**
 * Checks every picture, recording and data file that a card's body names, keeps a copy of each, and has the body name the
 * copies. One that can't be shown refuses the whole body, in words for its author, before anything is copied.
 */
export async function verifyCardImages(body: string, place: CardFilesPlace): Promise<VerifiedBody> {
  // The edits below use the positions that this parse recorded, so it must read the same string
  // that MarkupEdits receives.
  const nodes = parseHtml(body);
  refuseOtherFiles(nodes);
  const demos = demosIn(nodes);
  // Keyed by the poster element, so the loop over pictures can tell which of them stand for a
  // recording. Two figures, one inside the other, that find the same img leave one entry for two
  // demos, and the smaller map gives the nesting away.
  const posters = new Map(demos.map((figure) => [posterOf(figure), figure]));
  if (posters.size < demos.length) refuse('one demo stands within another: give each a figure of its own');
  const files: NamedFile<unknown>[] = [];
  const pictures: CardPicture[] = [];
  const edits = new MarkupEdits(body);
  // Files are awaited one after another, so the author is told of the first bad picture in the
  // body, whichever file would be read fastest.
  for (const { image, group } of picturesIn(nodes)) {
    const source = attributeOf(image, 'src') ?? '';
    const alt = altOf(image, source);
    const picture = await pictureAt(source, place);
    const { width, height } = picture.facts;
    const figure = posters.get(image);
    // Checked against the facts of the poster just read, which is why the picture has to come
    // first.
    const recording = figure && (await recordingOf(figure, picture.facts, place));
    files.push(picture, ...(recording ? [recording] : []));
    namePicture(edits, image, picture);
    if (figure && recording) {
      edits.set(image, 'width', width);
      edits.set(image, 'height', height);
      nameRecording(edits, figure, recording);
    }
    // The id is the copy's file name without its ending, and the digest is taken from the bytes
    // that were checked, not from a second reading of the file.
    pictures.push({
      id: withoutEnding(picture.copy),
      sha256: createHash('sha256').update(picture.bytes).digest('hex'),
      alt,
      width,
      height,
      group,
      ...(recording && { demo: { id: withoutEnding(recording.copy), kind: recording.facts.kind } }),
    });
  }
  for (const block of dataBlocksIn(nodes)) {
    const data = await keptDataOf(block, place);
    files.push(data);
    edits.set(block, 'src', cardFileAddress(CARD_DATA_HOST, data.copy));
  }
  // Files that the body already named by the app's address are in place, so only the others are
  // written. This has to stay behind both loops, or a later refusal would leave copies behind.
  await keepCopies(
    files.filter(({ isKept }) => !isKept),
    place.picturesDir,
  );
  return { body: edits.changed(), pictures };
}

/**
 * Links are not listed, so an href on an <a> passes. The image here is the SVG element, not <img>,
 * which is handled as a picture.
 */
const SHOW_FILES = ['audio', 'embed', 'image', 'object', 'source', 'video'];
const NAME_FILES = ['data', 'href', 'src', 'srcset'];

/** Whatever else would show a file shows nothing on a card: there, pictures and the posters of recordings do. */
function refuseOtherFiles(nodes: readonly HtmlNode[]): void {
  // An element is refused if any of its naming attributes holds something other than a data:
  // image: <image href="data:image/png..."> passes and <video src="shots/demo.mp4"> does not. A
  // demo attribute outside a figure is refused as well, since demosIn would pass over it and the
  // recording would go unchecked.
  const other = elementsIn(nodes).find((each) => {
    const names = NAME_FILES.flatMap((name) => attributeOf(each, name) ?? []);
    const showsFile = SHOW_FILES.includes(each.tagName) && names.some((name) => !WRITTEN.test(name));
    return showsFile || (each.tagName !== 'figure' && hookValue(each.attrs, 'demo') !== undefined);
  });
  if (other === undefined) return;
  refuse(
    `a card can't show a file in <${other.tagName}>: show a recording as <figure ${DEMO}="its path"> around an <img> of one of its moments, and a picture as an <img>`,
  );
}

/**
 * Groups count from 0 in the order in which their first pictures appear.
 */
interface ShownPicture {
  readonly image: HtmlElement;
  readonly group: number;
}

/** The pictures of a body in their order. Those of one figure for pictures are a group, and each other is one of its own. */
function picturesIn(nodes: readonly HtmlNode[]): readonly ShownPicture[] {
  // Keyed by the element that owns the group, so the map's size is the next free number. For a
  // figure with a and b followed by a lone c, a takes 0, b finds 0 again, and c, as its own owner,
  // takes 1.
  const groups = new Map<HtmlElement, number>();
  const found: ShownPicture[] = [];
  const read = (among: readonly HtmlNode[], around: HtmlElement | undefined) => {
    for (const node of among) {
      if (!isElement(node)) continue;
      if (node.tagName === 'img' && !isWritten(node)) {
        const owner = around ?? node;
        const group = groups.get(owner) ?? groups.size;
        groups.set(owner, group);
        found.push({ image: node, group });
      }
      // The nearest figure for pictures wins when they are nested. Any other element passes on the
      // owner it was given, so pictures deeper inside still join the group.
      const gathers = node.tagName === 'figure' && hasHookClass(node.attrs, 'pictures');
      read(childrenOf(node), gathers ? node : around);
    }
  };
  read(nodes, undefined);
  return found;
}

/** A picture that is written into the body whole needs no file. */
const WRITTEN = /^data:image\//i;

/**
 * An img without a src counts as not written, so it goes on to be read as a file and is refused
 * there instead of being skipped.
 */
function isWritten(image: HtmlElement): boolean {
  return WRITTEN.test(attributeOf(image, 'src') ?? '');
}

function demosIn(nodes: readonly HtmlNode[]): readonly HtmlElement[] {
  return elementsIn(nodes).filter(
    (each) => each.tagName === 'figure' && hookValue(each.attrs, 'demo') !== undefined,
  );
}

/**
 * Takes the first img at any depth that names a file. It must skip the same images as picturesIn:
 * a data: image chosen here would never come up in the main loop, and its recording would not be
 * checked or copied.
 */
function posterOf(figure: HtmlElement): HtmlElement {
  const poster = elementsIn(childrenOf(figure)).find((each) => each.tagName === 'img' && !isWritten(each));
  return (
    poster ??
    refuse(`${demoSourceOf(figure)} has no poster: put an <img> of one of its moments into its figure`)
  );
}

/**
 * An alt of spaces alone is refused like a missing one, and the text is passed on trimmed.
 */
function altOf(image: HtmlElement, source: string): string {
  const alt = attributeOf(image, 'alt')?.trim() ?? '';
  return alt === '' ? refuse(`${source} needs alt text that says what the picture shows`) : alt;
}

async function pictureAt(source: string, place: CardFilesPlace): Promise<NamedFile<Picture>> {
  // Set only if the source is an address of the app's picture host. The parsed name then lets
  // fileAt take the kept copy, so a revised body still works after the working copy is gone.
  const kept = servedNameIn(source, CARD_PICTURE_HOST);
  const { bytes, copy } = await fileAt(source, kept && parseCardPictureFileName(kept), place);
  // Comes before readPicture, whose failure would tell the author only that the format is wrong,
  // not that a GIF can be shown as a demo.
  if (isGif(bytes)) {
    refuse(
      `${source} is a GIF; a GIF moves, so it is a demo: put it on a figure as ${DEMO}="${source}", around an <img> of one of its moments`,
    );
  }
  const facts = readPicture(bytes) ?? refuse(`${source} is not a structurally valid PNG, JPEG or WebP`);
  // The copy's ending follows the kind found in the bytes, whatever the source was called.
  return { bytes, facts, ...namedCopy(copy, place.taskId, facts.kind) };
}

/**
 * The poster's facts go along because its shape must fit the recording's: 48 × 27 suits 64 × 36,
 * while 40 × 40 is refused.
 */
async function recordingOf(
  figure: HtmlElement,
  poster: Picture,
  place: CardFilesPlace,
): Promise<NamedFile<Recording>> {
  const source = demoSourceOf(figure);
  const kept = servedNameIn(source, CARD_MEDIA_HOST);
  const { bytes, copy } = await fileAt(source, kept && parseCardMediaFileName(kept), place);
  const facts = await checkedRecording(source, bytes, poster, place.probe);
  return { bytes, facts, ...namedCopy(copy, place.taskId, facts.kind) };
}

/**
 * Functions further up use this too, which works because they run only after the module has
 * loaded.
 */
const DEMO = hookAttribute('demo');

function demoSourceOf(figure: HtmlElement): string {
  return hookValue(figure.attrs, 'demo') ?? '';
}

function namePicture(edits: MarkupEdits, image: HtmlElement, { copy }: NamedFile<Picture>): void {
  const address = cardFileAddress(CARD_PICTURE_HOST, copy);
  // With a srcset present, a browser may choose from it over src, so both have to name the copy.
  edits.set(image, 'src', address);
  // A sharper version of it would be asked for in its place.
  if (attributeOf(image, 'srcset') !== undefined) edits.set(image, 'srcset', address);
}

/** Names the recording's copy in the spelling that the author used and in the app's own, with its length beside it. */
function nameRecording(edits: MarkupEdits, figure: HtmlElement, { copy, facts }: NamedFile<Recording>): void {
  // The set keeps the app's spelling from being edited twice when the author used it too. Two
  // replacements of the same stretch of text would garble the body, as the second would cut by the
  // old length.
  const written = hookAttributes('demo').filter((name) => attributeOf(figure, name) !== undefined);
  for (const name of new Set([DEMO, ...written])) {
    edits.set(figure, name, cardFileAddress(CARD_MEDIA_HOST, copy));
  }
  // Given in milliseconds, and only beside the spellings that the author wrote: data-zw-demo gains
  // data-zw-demo-duration="2300".
  for (const name of written) edits.set(figure, `${name}-duration`, facts.durationMs);
}

/**
 * Needs a name that has an ending. Without a dot, lastIndexOf gives -1 and the slice would drop
 * the last character.
 */
function withoutEnding(copy: string): string {
  return copy.slice(0, copy.lastIndexOf('.'));
}
