import type { ReadResult } from '@ambrovex/contracts';

type Board = ReadResult<'tasks.board'>;

/** A task of the board. A card that was put aside and belongs to no task is one, too, without a key. */
export type PanelTaskRow = Board['tasks'][number];
export type PanelProject = Board['projects'][number];

/** What the panel and its board card read. */
export interface PanelTaskBoard extends Pick<Board, 'at' | 'closedLeftOut'> {
  readonly tasks: readonly PanelTaskRow[];
  readonly projects: readonly PanelProject[];
}

/** A card that was put aside and belongs to no task lists among them. */
export function isTask({ key }: Pick<PanelTaskRow, 'key'>): boolean {
  return key !== '';
}

/** The card that a row stands for: all that there is of it. Null for work, which has a record. */
export function cardOf({ kind, waitingCardId }: Pick<PanelTaskRow, 'kind' | 'waitingCardId'>): string | null {
  return kind === 'work' ? null : waitingCardId;
}

/** What a task is called where something is said of it. A card that belongs to none has no key. */
export function nameOf({ key, title }: Pick<PanelTaskRow, 'key' | 'title'>): string {
  return key === '' ? title : key;
}

export function isClosed({ status }: Pick<PanelTaskRow, 'status'>): boolean {
  return status === 'done' || status === 'dropped';
}

/** Whether the task itself is pinned, not one that it is a part of. */
export function isPinned({ pinnedAt }: Pick<PanelTaskRow, 'pinnedAt'>): boolean {
  return pinnedAt !== null;
}

/** How many finished tasks the read left out, of the project in focus or of all. */
export function leftOutDone(
  { closedLeftOut }: Pick<PanelTaskBoard, 'closedLeftOut'>,
  projectId: string | null = null,
): number {
  const done = Object.entries(closedLeftOut?.done ?? {});
  return done.reduce(
    (sum, [id, ids]) => (projectId === null || projectId === id ? sum + ids.length : sum),
    0,
  );
}

/** The order of work: the most urgent first, then the oldest. */
export function byUrgency(one: PanelTaskRow, other: PanelTaskRow): number {
  return one.priority - other.priority || one.createdAt - other.createdAt;
}

/** The order of finished work: what closed last comes first. */
export function byClosing(one: PanelTaskRow, other: PanelTaskRow): number {
  return (other.closedAt ?? 0) - (one.closedAt ?? 0);
}
