/*
 * Sends a row's start and pin requests through one function, ask, which drops a request while
 * another for the same task runs. Starting and pinning therefore block each other on one row, but
 * not on two.
 */
import { nowPanelRefused, type PanelTasks } from '@ambrovex/contracts';
import { useRef } from 'react';
import { startMoveOf } from './startMove.ts';
import type { RowActs } from './TaskRowView.tsx';
import { isPinned, type PanelTaskRow } from './taskBoard.ts';

/** What a row asks of the home, one thing at a time for each task. Where it refuses, the list says why. */
export function useTaskMoves(
  tasks: PanelTasks,
  say: (words: string | undefined) => void,
): Pick<RowActs, 'start' | 'pin'> {
  // A ref takes effect at once, so a second press is caught even before a render.
  const busy = useRef(new Set<string>());
  const ask = async ({ id, key }: PanelTaskRow, run: () => Promise<unknown>) => {
    if (busy.current.has(id)) return;
    busy.current.add(id);
    say(undefined);
    // Both a rejection and an answer with ok false end as words here, so the id below is freed
    // either way.
    const why = await run().then(refusalIn, (error) =>
      error instanceof Error ? error.message : String(error),
    );
    busy.current.delete(id);
    if (why !== undefined) say(nowPanelRefused({ task: key, why }));
  };
  return {
    start(task) {
      const move = startMoveOf(task);
      if (move) void ask(task, () => tasks.run(task.id, move));
    },
    pin: (task) => void ask(task, () => tasks.pin(task.id, !isPinned(task))),
  };
}

function refusalIn(answer: unknown): string | undefined {
  // An answer without a text, or one that is null, counts as no refusal.
  const { ok, text }: { readonly ok?: unknown; readonly text?: unknown } = Object(answer);
  return ok === false && typeof text === 'string' ? text : undefined;
}
