import { fieldNames } from '../../shared/common/fieldNames.ts';
import type { TaskActor } from '../../shared/records/task.ts';
import { REFERENCE_KIND_OF, type WorkShape } from '../../shared/records/workShape.ts';
import type { ReferenceTarget } from '../storage/tasks/referenceStore.ts';
import type { TaskWriter } from './taskWriter.ts';

/**
 * Writes the given fields of a task's work shape, each where its owner keeps it; one given as undefined is taken
 * away. Answers whether anything changed.
 */
export function changeShape(
  writer: TaskWriter,
  taskId: string,
  fields: Partial<WorkShape>,
  actor: TaskActor,
): boolean {
  const { shapes, policies } = writer.tasks;
  const owned = shapes.patch(taskId, fields);
  const asked = policies.patch(taskId, fields);
  const named = changeReferences(writer, taskId, fields, actor);
  if (!owned && !asked && !named) return false;
  writer.touched(taskId);
  // What a task needs of the ones it waits for decides what it waits on.
  writer.moved(taskId);
  return true;
}

function changeReferences(
  writer: TaskWriter,
  taskId: string,
  fields: Partial<WorkShape>,
  actor: TaskActor,
): boolean {
  let changed = false;
  for (const field of fieldNames(REFERENCE_KIND_OF)) {
    if (!Object.hasOwn(fields, field)) continue;
    const refs = [fields[field] ?? []].flat();
    const targets = refs.map((ref) => targetOf(writer, ref));
    if (writer.tasks.references.set(taskId, REFERENCE_KIND_OF[field], targets, actor, writer.now)) {
      changed = true;
    }
  }
  return changed;
}

/** A reference names its task by key, and follows it to another key. */
export function targetOf(writer: TaskWriter, ref: string): ReferenceTarget {
  const task = writer.tasks.resolve(ref);
  return task === undefined ? { ref, targetId: null } : { ref: task.key || task.id, targetId: task.id };
}
