import { givenFields } from '../../shared/common/givenFields.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { Deliverable, WorkShape } from '../../shared/records/workShape.ts';
import { deliverableFor, deliverableOf } from './workShape.ts';

/** Says what kind of work a task is. It never fails: what it can't tell is "unclear", with the reason as the source. */
export interface KindClassifier {
  classify(work: {
    readonly title: string;
    readonly words: string;
    readonly shape: WorkShape;
    /** Only kinds that hand this back are offered. */
    readonly deliverable?: Deliverable;
  }): Promise<{ readonly kind: string; readonly source: string; readonly confidence?: string }>;
}

/** The kind of a task's work, who said so and what it hands back, for its shape. */
export async function kindOfWork(
  task: TaskRecord,
  classifier: KindClassifier | undefined,
): Promise<{ readonly shape: WorkShape; readonly confidence?: string | undefined }> {
  const { title, intent, goal } = task;
  const shape = task.shape ?? {};
  const settled = (kind: string, source: string) => ({
    shape: { kind, kind_source: source, deliverable: deliverableOf({ intent, shape: { ...shape, kind } }) },
  });
  if (shape.kind !== undefined && shape.kind !== 'unclear') {
    return settled(shape.kind, shape.kind_source ?? 'none');
  }
  if (shape.override_model_id) return settled('unclear', 'skipped:override');
  if (classifier === undefined) return settled('unclear', 'none');
  const words = intent?.userWords || intent?.goal || goal || title;
  // Beside a kind that nobody could tell stands what an earlier start made of that, not what was asked.
  const asked = shape.kind === undefined ? shape.deliverable : undefined;
  const { kind, source, confidence } = await classifier.classify(
    givenFields({ title, words, shape, deliverable: asked }),
  );
  const deliverable = asked ?? deliverableFor(intent, kind);
  return { shape: { kind, kind_source: source, deliverable }, confidence };
}
