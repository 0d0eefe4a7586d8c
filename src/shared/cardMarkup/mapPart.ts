/** What the markup of the map part consists of, each piece known by its class: "map-" and its name. */
export const MAP_PIECES = [
  'canvas',
  'drawing',
  'tap',
  'bar',
  'up',
  'trail',
  'compared',
  'zoom',
  'out',
  'fit',
  'in',
  'full',
  'more',
  'status',
  'live',
  'open',
  'steps',
  'position',
  'previous',
  'next',
  'box',
  'problems',
] as const;
export type MapPiece = (typeof MAP_PIECES)[number];

const DATA_BLOCK = '<script type="application/json" data-map>';
const PACKED_DATA_BLOCK = '<script type="application/json" data-map data-packed>';
const BLOCK_END = '</script>';

/** The map part with its data put in: JSON, or JSON packed by deflate and base64. */
export function fillMapPart(part: string, data: string, packed: boolean): string {
  const start = part.indexOf(DATA_BLOCK);
  const end = start < 0 ? -1 : part.indexOf(BLOCK_END, start);
  if (end < 0) throw new Error('The map part has no data block to fill.');
  // The data must not close its own script element; in JSON an escaped "<" reads the same.
  const safe = packed ? data : data.replaceAll('<', '\\u003c');
  return `${part.slice(0, start)}${packed ? PACKED_DATA_BLOCK : DATA_BLOCK}\n${safe}\n${part.slice(end)}`;
}

const FILLED_BLOCK = /(<script type="application\/json" data-map[^>]*>)([\s\S]*?)(?=<\/script>)/g;
/** The longest data of a map that is still worth reading as it is. */
const READ_MAX_CHARS = 8_000;

/** A card's body as an agent reads it: without the data of maps that is packed, or too long for anybody's context. */
export function withoutLargeMaps(body: string): string {
  return body.replace(FILLED_BLOCK, (block, opening: string, data: string) =>
    data.length > READ_MAX_CHARS || opening.includes('data-packed')
      ? `${opening}[${data.length} characters of map data are left out]`
      : block,
  );
}
