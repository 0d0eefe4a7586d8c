import {
  type MergeActor,
  type TaskActor,
  type TaskRecord,
  taskHandle,
} from '../../../shared/records/task.ts';
import type { TaskGraph } from '../../tasks/taskGraph.ts';
import type { SettleAsk, SettleMode, SettleOutcome } from '../settlingCore.ts';

/** Whose close a merge's actor makes: what the app merges by itself, the host closes. */
export function closeActor(actor: MergeActor): TaskActor {
  return actor === 'app' ? 'host' : actor;
}

export function refused(text: string, more: Omit<SettleOutcome, 'ok' | 'text'> = {}): SettleOutcome {
  return { ok: false, text, ...more };
}

/** Why the task can't be settled like this as its record stands, whoever asks. */
export function recordRefusal(
  graph: Pick<TaskGraph, 'blockerRefusal' | 'partsRefusal'>,
  task: TaskRecord,
  mode: SettleMode,
  { proceedWithOpen = false }: SettleAsk,
): SettleOutcome | undefined {
  const handle = taskHandle(task);
  if (mode !== 'discard' && task.shape?.deliverable === 'answer') {
    return refused(`${handle} delivers an answer, not a change, so there is nothing of it to merge.`);
  }
  const parts = proceedWithOpen && mode !== 'discard' ? undefined : graph.partsRefusal(task);
  if (parts && mode === 'discard') return refused(parts.text, { refusal: parts });
  if (parts && mode === 'land') return refused(`Cannot merge: ${parts.text}`, { refusal: parts });
  if (parts) {
    const args = { task_id: handle, mode, proceed_with_open: true };
    const ways = [{ label: 'Merge it and leave its parts planned', tool: 'settle_task', args }];
    return refused(parts.text, { refusal: { ...parts, ways } });
  }
  const blocked = mode === 'discard' ? undefined : graph.blockerRefusal(task.id);
  return blocked && refused(`Cannot merge: ${blocked.text}`, { refusal: blocked });
}
