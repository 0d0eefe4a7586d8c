// Waits for the task board.

import type { ZwEventOf } from '../../shared/records/event.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { TaskService } from './taskService.ts';

export type CrewCounts = Omit<ZwEventOf<'crew_counts'>, 'type'>;

/** What a board's pass has worked out of a row's standing. */
type Posture = ZwEventOf<'task_changed'>['workPosture'];

/** Counts the crew from the postures that a pass over the tasks works out anyway. */
export function crewTally() {
  let working = 0;
  let idle = 0;
  return {
    /** The posture is asked for only where it counts. */
    see({ kind, status }: Pick<TaskRecord, 'kind' | 'status'>, postureOf: () => Posture): void {
      if (kind !== 'work' || status !== 'active') return;
      if (postureOf()?.state === 'active') working += 1;
      else idle += 1;
    },
    counts: ({ graph }: Pick<TaskService, 'graph'>): CrewCounts => ({
      working,
      idle,
      queued: graph.count('open', 'work'),
    }),
  };
}

/** The served slot of each piece of work among these tasks, asked for once; other tasks have no crewmate. */
export function tiersOf<Slot>(
  { tiers }: { readonly tiers?: (taskIds: readonly string[]) => ReadonlyMap<string, Slot> },
  tasks: readonly Pick<TaskRecord, 'id' | 'kind'>[],
): ReadonlyMap<string, Slot> {
  const work = tasks.flatMap(({ id, kind }) => (kind === 'work' ? id : []));
  return (work.length > 0 && tiers?.(work)) || new Map();
}
