import { z } from 'zod';
import { formatDurationShort } from '../../shared/common/duration.ts';
import { kindWords } from './kindWords.ts';
import { aboutTask, type WakeKeyedTask, wakeKeyedTask } from './tasks.ts';
import type { TypedWake } from './wake.ts';

const begunFields = {
  why: z.enum(['waited-on', 'sibling-started', 'started-before']),
  /** The started work behind it: what waits on the task, or another part of the same task. */
  started: wakeKeyedTask.optional(),
  /** The task above, where the wait is on that. */
  via: wakeKeyedTask.optional(),
};
const begun = z.object(begunFields);

/** Why a task that nothing starts is part of work under way. */
export type BegunFacts = z.infer<typeof begun>;

/** Begun work that nothing will move. */
export const NEXT_MOVE_WORDS = {
  'next-move': kindWords(
    {
      task: wakeKeyedTask,
      ...begunFields,
      /** When the task began to stand with nothing to move it; another stay is other news. */
      since: z.number(),
      waitedMs: z.number(),
    },
    ({ task, waitedMs, ...facts }) =>
      `${aboutTask(task)} is begun work${reasonOf(facts)}. It has waited on request for ${formatDurationShort(waitedMs)}, and nothing starts it by itself. Give it its next move: start it, have it start when ready, or drop it; where the captain wants it left alone, say so with captain_stop. Else the captain is asked about it on a card.`,
  ),
};

/** Told once for each stay of the task, by when that began. Work that has a crewmate isn't started but taken up again. */
export function nextMoveWake(
  task: WakeKeyedTask & { readonly hasCrewmate: boolean },
  begun: BegunFacts,
  since: number,
  now: number,
) {
  const { hasCrewmate, ...named } = task;
  const startPolicy = { task: task.id, start_policy: 'when-ready' };
  return {
    facts: { kind: 'next-move', task: named, ...begun, since, waitedMs: now - since },
    ways: hasCrewmate
      ? [{ label: 'Have its crewmate go on', tool: 'update_task', args: startPolicy }]
      : [
          { label: 'Start it now', tool: 'update_task', args: { task: task.id, start_now: true } },
          { label: 'Start it once nothing holds it', tool: 'update_task', args: startPolicy },
        ],
    once: nextMoveOnce(since),
  } as const satisfies TypedWake;
}

export const nextMoveOnce = (since: number) => `next-move:${since}`;

function reasonOf({ why, started, via }: BegunFacts): string {
  if (why === 'started-before') return ' (it started before)';
  const named = started ? `: ${nameOf(started)}` : '';
  if (why === 'sibling-started') return `: another part of the same work has started${named}`;
  return `: started work waits on it${named}${via ? `, by way of ${nameOf(via)}` : ''}`;
}

function nameOf({ key, title }: WakeKeyedTask): string {
  return `${key} "${title}"`;
}
