import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type RequiredAction, requiredActionSchema } from '../../shared/cards/card.ts';
import { isClosedTask, shortTaskTitle, titleAndKey } from '../../shared/records/task.ts';
import type { CaptainAction, TaskDelivery } from '../../shared/records/taskDelivery.ts';
import type { TaskCloses } from './closes.ts';
import type { TaskFiling } from './filing.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';

/** What the merge card said the captain must do, kept at the click. */
export interface DeclaredActions {
  readonly cardId: string;
  readonly offerId: string;
  readonly actions: readonly RequiredAction[];
  /** The version that the card was about. */
  readonly head: string;
}

const declaredSchema = z.looseObject({ actions: z.array(requiredActionSchema).min(1) });

/**
 * What only the captain can do after a merge. It is agreed with the click, becomes a task of its own once the change
 * is merged, and ends with the captain's word or with what the app reads of the devices.
 */
export function requiredActionOperations(
  writer: TaskWriter,
  filing: TaskFiling,
  graph: TaskGraph,
  closes: TaskCloses,
) {
  const { delivery } = writer.tasks;

  function record(taskId: string, facts: Partial<TaskDelivery>): boolean {
    const changed = delivery.patch(taskId, facts);
    if (changed) writer.touched(taskId);
    return changed;
  }

  /** The action of a live task. */
  function actionOf(taskId: string): CaptainAction | undefined {
    const task = writer.mustGet(taskId);
    return isClosedTask(task) ? undefined : task.delivery?.captainAction;
  }

  return {
    declareRequiredActions: (taskId: string, declared: DeclaredActions): boolean =>
      writer.write(() => {
        const requiredActionOffer = declared.actions.length > 0 ? { ...declared } : undefined;
        return record(taskId, { requiredActionOffer });
      }),

    /** Files the task that waits for the captain; answers its id, or nothing when nothing was agreed. */
    activateRequiredActions: (mergedId: string): string | undefined =>
      writer.write(() => {
        const merged = writer.mustGet(mergedId);
        const declared = declaredSchema.safeParse(merged.delivery?.requiredActionOffer).data;
        if (declared === undefined) return undefined;
        const labels = declared.actions.map(({ label }) => label).join(', ');
        const { id } = filing.create({
          id: randomUUID(),
          kind: 'decision',
          title: shortTaskTitle(labels),
          goal: labels,
          prompt: `What only the captain can do after the merge of ${titleAndKey(merged)}: ${labels}`,
          projectId: merged.projectId,
          repoId: merged.repoId,
          startPolicy: 'on-request',
          gate: { kind: 'captain', reason: labels },
          actor: 'host',
        });
        graph.link(id, mergedId, 'discovered-from', 'host');
        record(mergedId, { requiredActionOffer: undefined });
        record(id, { captainAction: { state: 'ready', generation: 1, requirements: declared.actions } });
        return id;
      }),

    /** Keeps that the captain was shown the action as it stands. */
    recordActionShown: (taskId: string): void =>
      writer.write(() => {
        const action = actionOf(taskId);
        if (action) record(taskId, { captainAction: { ...action, shownGeneration: action.generation } });
      }),

    /** Puts a ready action off; its task stays open. */
    deferCaptainAction: (taskId: string): boolean =>
      writer.write(() => {
        const action = actionOf(taskId);
        return (
          action?.state === 'ready' && record(taskId, { captainAction: { ...action, state: 'deferred' } })
        );
      }),

    /**
     * Ends the action, and with it its task: by the captain's word, where they saw it as it stands and all of it is
     * done by hand, or by what the app read of the devices, where all of it shows there.
     */
    completeCaptainAction: (taskId: string, { mode, generation, result }: CompletedAction): boolean =>
      writer.write(() => {
        const action = actionOf(taskId);
        if (action?.state !== 'ready' || action.generation !== generation) return false;
        if (mode === 'confirmed' && action.shownGeneration !== generation) return false;
        const { requirements = [] } = action;
        const way = mode === 'confirmed' ? 'manual' : 'device-version';
        if (requirements.some(({ completion = 'manual' }) => completion !== way)) return false;
        record(taskId, { captainAction: { ...action, state: mode, completedAt: writer.now } });
        return closes.close(taskId, {
          status: 'done',
          reason: 'answered',
          actor: mode === 'confirmed' ? 'captain' : 'host',
          text: result,
          data: { generation, requirements },
        });
      }),
  };
}

export interface CompletedAction {
  /** By the captain's word, or by the versions that the devices run. */
  readonly mode: 'confirmed' | 'checked';
  /** The generation that the word or the reading is about. */
  readonly generation: number;
  readonly result: string;
}
