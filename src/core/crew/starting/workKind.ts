import type { TaskRecord } from '../../../shared/records/task.ts';
import type { Deliverable, WorkShape } from '../../../shared/records/workShape.ts';
import { deliverableFor, deliverableOf } from './workShape.ts';

/** What there is to tell the kind of a task's work by. */
export interface KindInput {
  readonly taskId: string;
  readonly title: string;
  readonly goal: string;
  /** Those of whoever asked for it. */
  readonly words: string;
  /** Only kinds that hand this back are offered. */
  readonly deliverable?: Deliverable | undefined;
}

export interface KindVerdict {
  readonly kind: string;
  readonly source: string;
  readonly version: string;
  /** The person's own model that answered. */
  readonly model?: string;
}

/** Says what kind of work a task is. It never fails: what it can't tell is "unclear", with the reason as the source. */
export interface KindClassifier {
  classify(work: KindInput): Promise<KindVerdict>;
}

/** The kind of a task's work, who said so and what it hands back, for its shape. */
export async function kindOfWork(
  task: TaskRecord,
  classifier: KindClassifier | undefined,
): Promise<WorkShape> {
  const { id, title, intent, goal } = task;
  const shape = task.shape ?? {};
  const settled = (kind: string, source: string) => ({
    ...{ kind, kind_source: source, deliverable: deliverableOf({ intent, shape: { ...shape, kind } }) },
  });
  if (shape.kind !== undefined && shape.kind !== 'unclear') {
    return settled(shape.kind, shape.kind_source ?? 'none');
  }
  if (shape.review_of !== undefined) return settled('review', 'host:review');
  if (shape.override_model_id) return settled('unclear', 'skipped:override');
  if (classifier === undefined || !kindIsOpen(task)) return settled('unclear', 'none');
  // Beside a kind that nobody could tell stands what an earlier start made of that, not what was asked.
  const asked = shape.kind === undefined ? shape.deliverable : undefined;
  const meant = intent?.goal || goal || '';
  const words = intent?.userWords || meant || title;
  const { kind, source } = await classifier.classify({
    taskId: id,
    title,
    goal: meant,
    words,
    deliverable: asked,
  });
  return { kind, kind_source: source, deliverable: asked ?? deliverableFor(intent, kind) };
}

/** Whether a model has to be asked for the kind: a review has its own, and no named model and no operation goes by it. */
export function kindIsOpen({ shape }: Pick<TaskRecord, 'shape'>): boolean {
  const { kind, override_model_id: named, deliverable, review_of: reviewed } = shape ?? {};
  const isKnown = kind !== undefined && kind !== 'unclear';
  return !isKnown && !named && !reviewed && deliverable !== 'operation';
}
