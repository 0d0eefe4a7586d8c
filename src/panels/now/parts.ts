import { nowGroupOf, type taskStatusOf, withPartsStatus } from '@ambrovex/contracts';
import { byUrgency, isClosed, type PanelTaskRow } from './taskBoard.ts';

/** How a part stands in the bar of its task: finished, under way, waiting on the captain, or not begun. */
export const PART_STATES = ['done', 'working', 'waiting', 'rest'] as const;
export type PartState = (typeof PART_STATES)[number];

export interface PartSegment {
  readonly state: PartState;
  /** Null for a part that the board no longer holds. */
  readonly id: string | null;
}

/** A task's parts in the order in which they are drawn: those that closed, in their order, then the others by urgency. */
export function segmentsOf(
  { children }: Pick<PanelTaskRow, 'children'>,
  parts: readonly PanelTaskRow[],
): readonly PartSegment[] {
  const known = new Set(parts.map(({ id }) => id));
  const closed = children.closedIds.map((id) => ({ state: 'done' as const, id: known.has(id) ? id : null }));
  const open = parts.filter((part) => !isClosed(part)).toSorted(byUrgency);
  return [...closed, ...open.map((part) => ({ state: stateOf(part), id: part.id }))];
}

/** A bar as one text, so that its row is drawn again only when the bar changes. */
export function barWords(segments: readonly PartSegment[]): string {
  return segments.map(({ state, id }) => `${state}:${id ?? ''}`).join(' ');
}

export function barSegments(words: string): readonly PartSegment[] {
  if (words === '') return [];
  return words.split(' ').flatMap((word) => {
    const [name, id] = [word.slice(0, word.indexOf(':')), word.slice(word.indexOf(':') + 1)];
    const state = PART_STATES.find((each) => each === name);
    return state ? [{ state, id: id === '' ? null : id }] : [];
  });
}

/** What the open parts of a task say of it together, while one of them is under way or waits on the captain. */
export type PartsStatus = Parameters<typeof taskStatusOf>[0]['partsStatus'];

export function partsStatusOf(task: PanelTaskRow, board: readonly PanelTaskRow[]): PartsStatus {
  const read: Parameters<typeof taskStatusOf>[0] = withPartsStatus(task, board);
  return read.partsStatus;
}

function stateOf(part: PanelTaskRow): PartState {
  const group = nowGroupOf(part);
  return group === 'waiting' || group === 'working' ? group : 'rest';
}
