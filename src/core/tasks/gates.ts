import { sameGate, type TaskActor, type TaskGate } from '../../shared/records/task.ts';
import type { TaskWriter } from './taskWriter.ts';

/** Sets what holds a task, or lifts it, with a line that says so; answers whether that changed anything. */
export function changeGate(
  writer: TaskWriter,
  taskId: string,
  gate: TaskGate | null,
  why?: string,
  actor: TaskActor = 'host',
): boolean {
  if (sameGate(writer.mustGet(taskId).gate, gate)) return false;
  writer.patch(taskId, { gate });
  const held = gate?.reason === undefined ? 'held' : `held - ${gate.reason}`;
  const text = why ?? (gate ? held : 'no longer held');
  writer.addEvent({ taskId, actor, kind: 'status', text, data: { gate } });
  return true;
}
