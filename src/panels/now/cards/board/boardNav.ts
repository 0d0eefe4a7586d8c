import { type DrawnLane, shownTiles } from './boardViews.ts';

/** The middle of a tile that is drawn. */
export type PointAt = (taskId: string) => { readonly x: number; readonly y: number } | undefined;

/** Tiles in one row of the band stand within this many pixels of each other. */
const SAME_ROW = 8;

/**
 * The task that a key moves the focus to, or none. Up and down walk a lane, over its pages too; left and right go to the
 * nearest tile of the next lane that has any. Above the lanes lies what waits on the captain, which is walked in its rows.
 */
export function boardNavMove(
  layout: readonly DrawnLane[],
  from: string,
  key: string,
  pointAt: PointAt,
): string | undefined {
  const lane = layout.find(({ tiles }) => tiles.some(({ task }) => task.id === from));
  if (!lane) return undefined;
  const ids = lane.tiles.map(({ task }) => task.id);
  const place = ids.indexOf(from);
  const at = pointAt(from);
  const below = layout.filter(({ isBand, tiles }) => !isBand && tiles.length > 0);
  const band = layout.find(({ isBand }) => isBand);
  const nearest = (candidates: readonly string[], distance: (point: { x: number; y: number }) => number) =>
    candidates
      .flatMap((id) => {
        const point = pointAt(id);
        return point ? [{ id, away: distance(point) }] : [];
      })
      .toSorted((one, other) => one.away - other.away)[0]?.id;

  switch (key) {
    case 'Home':
      return ids[0];
    case 'End':
      return ids.at(-1);
    case 'ArrowUp':
    case 'ArrowDown': {
      const step = key === 'ArrowDown' ? 1 : -1;
      if (!lane.isBand) {
        if (step > 0 || place > 0) return ids[place + step];
        return nearest(band ? shownIds(band) : [], ({ x, y }) => Math.abs(x - (at?.x ?? 0)) - y * 1_000);
      }
      const ahead = shownIds(lane).filter((id) => {
        const y = pointAt(id)?.y;
        return at && y !== undefined && (y - at.y) * step > SAME_ROW;
      });
      const inBand = nearest(
        ahead,
        ({ x, y }) => Math.abs(x - (at?.x ?? 0)) + Math.abs(y - (at?.y ?? 0)) * 1_000,
      );
      if (inBand !== undefined || step < 0) return inBand;
      return nearest(
        below.flatMap((column) => shownIds(column).slice(0, 1)),
        ({ x }) => Math.abs(x - (at?.x ?? 0)),
      );
    }
    case 'ArrowLeft':
    case 'ArrowRight': {
      const step = key === 'ArrowRight' ? 1 : -1;
      if (lane.isBand) return ids[place + step];
      const next = below[below.indexOf(lane) + step];
      if (!next) return undefined;
      return nearest(shownIds(next), ({ y }) => Math.abs(y - (at?.y ?? 0))) ?? shownIds(next)[0];
    }
    default:
      return undefined;
  }
}

function shownIds(lane: DrawnLane): readonly string[] {
  return shownTiles(lane).map(({ task }) => task.id);
}
