/*
 * Checks the JSON that a card's body carries for its maps and other data blocks. Data that lies in
 * a file is read, judged and given a name for the copy to keep; data written in the body is judged
 * where it stands, once the map around it was found whole. The two ways share the rules for maps
 * but report differently: a bad file is refused by throwing, a bad body by returned words, with
 * undefined for no problem.
 */
import { inflateSync } from 'node:zlib';
import { MAP_DATA_MAX_CHARS, mapDataProblem, tooLargeWords } from '../../shared/cardMarkup/mapData.ts';
import { MAP_PIECES } from '../../shared/cardMarkup/mapPart.ts';
import { CARD_DATA_HOST, parseCardDataFileName, servedNameIn } from '../../shared/cardMarkup/servedFiles.ts';
import { hasHookClass, hookValue } from '../../shared/codeNames.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import {
  attributeOf,
  childrenOf,
  contentOf,
  elementsIn,
  type HtmlElement,
  type HtmlNode,
} from '../../shared/common/html.ts';
import { type CardFilesPlace, fileAt, type NamedFile, namedCopy, refuse } from './cardFiles.ts';

/** The blocks of a body whose JSON lies in a file. */
export function dataBlocksIn(nodes: readonly HtmlNode[]): readonly HtmlElement[] {
  return elementsIn(nodes).filter((each) => isDataBlock(each) && attributeOf(each, 'src') !== undefined);
}

/** The copy of such a file that the app is to keep, once it was found to hold what its block is for. */
export async function keptDataOf(block: HtmlElement, place: CardFilesPlace): Promise<NamedFile<undefined>> {
  const source = attributeOf(block, 'src') ?? '';
  // On a revision the src may already name a kept copy, whose file name is then parsed and handed
  // on with the source.
  const kept = servedNameIn(source, CARD_DATA_HOST);
  const { bytes, copy } = await fileAt(
    source,
    kept && parseCardDataFileName(kept),
    place,
    MAP_DATA_MAX_CHARS,
  );
  const text = Buffer.from(bytes).toString();
  // Only a map's block is held to the rules for maps; any other data block just has to parse.
  const problem = isMapBlock(block) ? mapDataProblem(text) : jsonProblem(text);
  if (problem !== undefined) refuse(`${source} can't be shown: ${problem}`);
  return { bytes, facts: undefined, ...namedCopy(copy, place.taskId, 'json') };
}

/** What is wrong with the maps that a body draws, but for the data that lies in files. */
export function mapPartProblem(nodes: readonly HtmlNode[]): string | undefined {
  const elements = elementsIn(nodes);
  const maps = elements.filter(({ attrs }) => hasHookClass(attrs, 'map'));
  const references = elements.filter(({ attrs }) => hookValue(attrs, 'part') === 'map');
  const whole = maps.filter((map) => isWhole(elementsIn(childrenOf(map))));
  // Counts both signs of a map, since a bad copy may have lost either. A lone script that refers
  // to the map part gives no map, one reference and none whole, and 0 < 1 refuses it. A reference
  // outside a whole map is caught likewise.
  if (whole.length < Math.max(maps.length, references.length)) {
    return 'a map is not whole: copy the map part to the letter, from its first <div> to its last </div>, and change only its data block.';
  }
  // Blocks with a src hold their data elsewhere, and keptDataOf judges it.
  for (const block of elements.filter((each) => isMapBlock(each) && attributeOf(each, 'src') === undefined)) {
    const problem = blockProblem(block);
    if (problem !== undefined) return `the data of a map can't be drawn: ${problem}.`;
  }
  return undefined;
}

/**
 * Whole means that each piece's class occurs somewhere inside, with exactly one data block and one
 * reference to the part. Neither the order nor the nesting of the pieces is looked at.
 */
function isWhole(inside: readonly HtmlElement[]): boolean {
  const classes = new Set(inside.flatMap((each) => attributeOf(each, 'class')?.split(/\s+/) ?? []));
  return (
    MAP_PIECES.every((piece) => classes.has(`map-${piece}`)) &&
    inside.filter(isMapBlock).length === 1 &&
    inside.filter(({ attrs }) => hookValue(attrs, 'part') === 'map').length === 1
  );
}

function blockProblem(block: HtmlElement): string | undefined {
  const text = contentOf(block);
  if (attributeOf(block, 'data-packed') === undefined) return mapDataProblem(text);
  try {
    // What a few bytes unpack to may be larger than any memory.
    const maxOutputLength = MAP_DATA_MAX_CHARS;
    return mapDataProblem(inflateSync(Buffer.from(text, 'base64'), { maxOutputLength }).toString());
  } catch (error) {
    // inflateSync throws a RangeError once the output would pass maxOutputLength, so this is data
    // that is too large, not data that is badly packed.
    if (error instanceof RangeError) return tooLargeWords();
    return 'it is marked data-packed, and is not deflated (zlib) and written in base64';
  }
}

/**
 * Parses only to see whether it throws; the value is dropped.
 */
function jsonProblem(text: string): string | undefined {
  try {
    JSON.parse(text);
    return undefined;
  } catch (error) {
    return `it is no JSON: ${errorWords(error)}`;
  }
}

function isDataBlock(element: HtmlElement): boolean {
  return element.tagName === 'script' && attributeOf(element, 'type') === 'application/json';
}

function isMapBlock(element: HtmlElement): boolean {
  return isDataBlock(element) && attributeOf(element, 'data-map') !== undefined;
}
