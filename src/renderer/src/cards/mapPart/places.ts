import type { MapComparison, MapData } from '../../../../shared/cardMarkup/mapData.ts';
import { placeAt } from './markedPlace.ts';

/** Where a reader is: in a place of the project, or in one of its groups, its machines, or the machines that a box holds. */
export interface Place {
  readonly path: string;
  readonly group?: string;
  readonly machine?: string;
  readonly holder?: string;
}

/** The map that a reader walks through, with what it is compared with now. */
export interface ReadMap {
  readonly data: MapData;
  readonly comparison?: MapComparison | undefined;
}

export function firstPlace({ data }: ReadMap): Place {
  return { path: Object.keys(data.maps)[0] ?? '' };
}

/** The places from the outermost to this one. */
export function trailTo(map: ReadMap, place: Place): readonly Place[] {
  const above = placeAbove(map, place);
  return above ? [...trailTo(map, above), place] : [place];
}

/** The place around this one. The first place of the map lies around every place that no other holds. */
export function placeAbove(map: ReadMap, { path, ...within }: Place): Place | undefined {
  if (Object.keys(within).length > 0) return { path };
  const home = firstPlace(map).path;
  if (path === home) return undefined;
  const around = Object.keys(map.data.maps).filter((other) => isWithin(path, other) && other !== path);
  const nearest = around.toSorted((one, other) => other.length - one.length)[0];
  // The home may lie inside another place, which would lead there and back for ever.
  return { path: nearest === undefined || isWithin(home, nearest) ? home : nearest };
}

export function isWithin(path: string, folder: string): boolean {
  return path === folder || folder === '' || folder === '.' || path.startsWith(`${folder}/`);
}

export function nameOf({ data }: ReadMap, { path, group, machine, holder }: Place): string {
  return (
    group ?? machine ?? holder ?? placeAt(data.maps, path)?.label ?? (path.split('/').at(-1) || 'Project')
  );
}

/** What a reference leads to, when there is something to show. */
export function leadOf({ data, comparison }: ReadMap, opens: string | undefined): Place | undefined {
  if (opens === undefined) return undefined;
  const versions = [data.maps, ...(comparison ? [comparison.was] : [])];
  const isShown = versions.some((places) => {
    const { boxes = [], outside = [], machines = [] } = placeAt(places, opens) ?? {};
    return boxes.length + outside.length + machines.length > 0;
  });
  if (isShown) return { path: opens };
  const cut = opens.lastIndexOf('#');
  const [path, machine] = [opens.slice(0, Math.max(0, cut)), opens.slice(cut + 1)];
  const isMachine = versions.some((places) =>
    placeAt(places, path)?.machines?.some(({ name }) => name === machine),
  );
  return cut >= 0 && isMachine ? { path, machine } : undefined;
}
