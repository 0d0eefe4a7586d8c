import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { deflateSync } from 'node:zlib';
import { fillMapPart } from '../../../shared/cardMarkup/mapPart.ts';
import { parseCardDataFileName } from '../../../shared/cardMarkup/servedFiles.ts';
import type { StoryView } from '../../../shared/records/changeStory.ts';

const MAP_PART = fileURLToPath(
  new URL('../../../../resources/runbooks/architecture/advanced-architecture/map.html', import.meta.url),
);

/** The map of a story's view as a merge card draws it; nothing where it can't be read, and the view's picture stands for it. */
export function drawnMap({ map }: Pick<StoryView, 'map'>, mediaDir: string): string | undefined {
  if (map === undefined || !parseCardDataFileName(map)) return undefined;
  try {
    const data = deflateSync(readFileSync(join(mediaDir, map)));
    return fillMapPart(readFileSync(MAP_PART, 'utf8'), data.toString('base64'), true);
  } catch (error) {
    console.error("[settle] a story's map can't be drawn, so its picture is shown:", error);
    return undefined;
  }
}
