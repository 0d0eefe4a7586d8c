import type { MapData } from '../../../../shared/cardMarkup/mapData.ts';
import type { FrameBridge } from '../../frameRealm/frameBridge.ts';

/** The data of a map's block, which is there at once when it stands in the block as it is. */
export function readMapData(
  block: HTMLScriptElement,
  amx: Pick<FrameBridge, 'data'>,
): MapData | Promise<MapData> {
  const src = block.getAttribute('src');
  if (src !== null) return amx.data(src).then((text) => dataFrom(String(text)));
  const text = block.textContent;
  return block.hasAttribute('data-packed') ? unpacked(text).then(dataFrom) : dataFrom(text);
}

function dataFrom(text: string): MapData {
  const data: MapData | null = JSON.parse(text);
  if (!data?.maps) throw new Error('it has no maps');
  return data;
}

function unpacked(text: string): Promise<string> {
  const bytes = Uint8Array.from(atob(text.replace(/\s+/g, '')), (character) => character.charCodeAt(0));
  return new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream('deflate'))).text();
}
