import { SLOTS } from '../../../shared/records/modelSlotsView.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import type { QueueOfOne } from '../../common/queueOfOne.ts';
import type { QuotaGates } from '../../quota/quota.ts';
import { NO_PLACED_WORK } from '../../routing/placedWorkScores.ts';
import type { RouteResult, TaskAccounts, TaskRouter } from '../../routing/routing.ts';
import type { ModelRef } from '../../session/contract.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { WakeFacts } from '../../wakes/wakeWords.ts';
import { NO_MODEL_NOW } from '../crewCore.ts';

const NO_MODEL_SEES = 'No model that can serve now reads the pictures that this task carries.';
const NO_MODEL_PLACED =
  'No model stands at any level of work. Place one in Settings → Intelligence, or sign in to an account.';

export interface StartRoutesHost {
  readonly router: Pick<TaskRouter, 'prepare' | 'preview' | 'decide'>;
  readonly accounts: Pick<TaskAccounts, 'pickForSpawn'>;
  readonly quotaGates: Pick<QuotaGates, 'quotaGateRefValid'>;
  readonly order: Pick<QueueOfOne, 'run'>;
}

/** What a start runs on. */
export interface StartRoute {
  readonly model: ModelRef;
  readonly accountId: string | null;
  readonly result: RouteResult;
  /** The model that the captain named, and whether it is the one that serves. */
  readonly named?: { readonly model: string; readonly served: boolean } | undefined;
  /** Marks the account as used; runs once the start goes on with it. */
  readonly taken: () => void;
}

type ReasoningWait = Omit<Extract<WakeFacts, { kind: 'reasoning-wait' }>, 'kind' | 'task'>;

/** Nothing can serve the level that the captain asked for, and a lower one was not asked for. */
export class ReasoningWaitError extends Error {
  override readonly name = 'ReasoningWaitError';
  readonly wait: ReasoningWait;

  constructor(wait: ReasoningWait) {
    super(`waiting for a ${wait.requested} model`);
    this.wait = wait;
  }
}

/** Nothing at all can serve the work now. */
export class NoModelError extends Error {
  override readonly name = 'NoModelError';
}

export interface RouteAsk {
  /** Whether it takes what serves now rather than wait for the level that it asks for. */
  readonly takesLower: boolean;
  readonly hasPictures: boolean;
}

/** Decides which model and which account a start gets, by what the task's record says once its turn has come. */
export function routeStart(
  current: () => TaskRecord,
  { takesLower, hasPictures: images }: RouteAsk,
  { router, accounts, quotaGates, order }: StartRoutesHost,
): Promise<StartRoute> {
  return order.run(async () => {
    const prepared = await router.prepare({ images });
    const { id, prompt, shape } = current();
    const asked: WorkShape = shape ?? {};
    const { result, named, requiresReasoningWait } = router.preview(prompt, asked, prepared);
    if (requiresReasoningWait && !takesLower) {
      const { bucket: requested, servedBucket: served } = result;
      const empty = !quotaGates.quotaGateRefValid(`bucket:${requested}`);
      const blind =
        images && !router.preview(prompt, asked, { ...prepared, images: false }).requiresReasoningWait;
      throw new ReasoningWaitError({ requested, served, empty, pictures: !empty && blind });
    }
    const { choice: model } = router.decide(id, prompt, asked, prepared);
    if (model === undefined) {
      const isBlind =
        images && router.preview(prompt, asked, { ...prepared, images: false }).result.choice !== undefined;
      const isPlaced = SLOTS.some((level) => quotaGates.quotaGateRefValid(`bucket:${level}`));
      throw new NoModelError(isBlind ? NO_MODEL_SEES : isPlaced ? NO_MODEL_NOW : NO_MODEL_PLACED);
    }
    const pick = await accounts.pickForSpawn(id, model.provider, model.id);
    pick.record();
    return { model, accountId: pick.accountId ?? null, result, named, taken: pick.selected };
  });
}

/** Whether any model can take the task now. */
export function findsModel(
  { prompt, shape }: TaskRecord,
  images: boolean,
  router: Pick<TaskRouter, 'preview'>,
): boolean {
  return router.preview(prompt, shape ?? {}, { images, placed: NO_PLACED_WORK }).result.choice !== undefined;
}

/** Whether the task would still wait for its level rather than start on the one that serves now. */
export function waitsForLevel(
  { prompt, shape }: TaskRecord,
  images: boolean,
  router: Pick<TaskRouter, 'preview'>,
): boolean {
  return router.preview(prompt, shape ?? {}, { images, placed: NO_PLACED_WORK }).requiresReasoningWait;
}

/** Whether the captain's message that asked for the work came with pictures. */
export function carriesPictures(taskId: string, { capture }: Pick<TaskService, 'capture'>): boolean {
  return (capture.messageBehind(taskId)?.attachments.length ?? 0) > 0;
}

/** What of a shape a route rests on that an edit can change meanwhile. */
export function routedBy({ shape }: TaskRecord): string {
  return JSON.stringify([shape?.override_model_id, shape?.basis, shape?.basis_verified]);
}
