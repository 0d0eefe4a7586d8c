import { crewSpeedSchema, reasoningLevelSchema } from '../../../shared/records/crewChoices.ts';
import { type Slot, slotSchema } from '../../../shared/records/modelSlotsView.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { WorkShape } from '../../../shared/records/workShape.ts';
import type { ReasoningChoice, TaskAccounts, TaskRouter } from '../../routing/routing.ts';
import type { CrewmateSpec, ModelRef, SessionBackend, SessionBinding } from '../../session/contract.ts';
import { NO_MODEL_NOW } from '../crewCore.ts';

/** What a crewmate's conversation runs on. */
export interface CrewStand extends Pick<CrewmateSpec, 'thinking' | 'speed'> {
  readonly backend: SessionBackend;
  /** Absent where another computer serves it, which finds the account itself. */
  readonly binding?: SessionBinding;
  readonly model: ModelRef;
  /** Writes down a choice that was made anew; runs once the conversation is open on it. */
  readonly opened: () => void;
}

export interface CrewStandsOptions {
  /** The binding of an account, or without one that of a provider that needs none. */
  readonly bind: (accountId: string | null, providerId: string) => Promise<SessionBinding>;
  /** The runtime that serves the provider's models: another computer finds the account for it itself. */
  readonly backendOf: (providerId: string) => SessionBackend;
  readonly router: TaskRouter;
  readonly accounts: TaskAccounts;
  readonly reasoning: ReasoningChoice;
  readonly speed: (model: ModelRef, servedBucket: Slot) => CrewmateSpec['speed'];
  /** Every model that the accounts that are turned on list, also while they can't serve. */
  readonly listedModels: () => readonly ModelRef[];
  /** A preparation and the decision that uses it are one piece of work in this queue. */
  readonly inOrder: <Result>(work: () => Promise<Result>) => Promise<Result>;
  readonly serves: (accountId: string) => boolean;
  readonly accountsOf: (providerId: string) => readonly string[];
  readonly moved: (taskId: string, model: ModelRef, accountId: string | null) => void;
}

/** Decides what a task's conversation runs on, from what its record says and what can serve. */
export class CrewStands {
  readonly #options: CrewStandsOptions;

  constructor(options: CrewStandsOptions) {
    this.#options = options;
  }

  /** What the task's start chose, as its dispatch recorded it. */
  async recorded(task: TaskRecord): Promise<CrewStand> {
    const model = modelOf(task);
    if (model === undefined) throw new Error(NO_MODEL_NOW);
    return this.#stand(task, model, task.accountId);
  }

  /**
   * What a conversation goes on with when it is opened again: its own model for as long as the captain named it or it
   * stands on some level, on its account or on another that can serve it; else the task is routed again.
   */
  async reopened(task: TaskRecord): Promise<CrewStand> {
    const model = modelOf(task);
    const { router, accounts, listedModels, accountsOf } = this.#options;
    // What needs no account is on nobody's list, and another computer takes one of its own.
    const needsNone = task.deviceId !== null || (model && accountsOf(model.provider).length === 0);
    if (model && task.accountId === null && needsNone) return this.#stand(task, model, null);
    const isNamed = task.shape?.override_model_id !== undefined || router.servedChoice(task.id)?.named;
    const isKept = model && (isNamed || router.holdsAtALevel(model, listedModels()) !== false);
    if (!isKept || task.accountId === null) return this.#routed(task);
    const { accountId = null, changed } = await accounts.reselectForResume(task.id, task.accountId, model.id);
    if (accountId === null) throw new Error(NO_MODEL_NOW);
    const opened = changed ? () => this.#options.moved(task.id, model, accountId) : undefined;
    return this.#stand(task, model, accountId, opened);
  }

  /** Whether the task's own account, or another in its place, can serve a turn now. */
  canServe(task: TaskRecord): boolean {
    const { accountId } = task;
    return accountId === null || this.#options.serves(accountId) || this.isServedElsewhere(task);
  }

  /** Whether its own account can't serve the task now, and another in its place can. */
  isServedElsewhere(task: TaskRecord): boolean {
    const { accounts, serves, accountsOf } = this.#options;
    const { accountId } = task;
    const model = modelOf(task);
    if (accountId === null || model === undefined || serves(accountId)) return false;
    return accountsOf(model.provider).some((id) => id !== accountId && accounts.servesNow(id, model));
  }

  async #routed(task: TaskRecord): Promise<CrewStand> {
    const { router, accounts, inOrder, moved } = this.#options;
    const { id, prompt, shape } = task;
    return inOrder(async () => {
      const prepared = await router.prepare();
      const asked: WorkShape = shape ?? {};
      const { choice, servedBucket } = router.preview(prompt, asked, prepared).result;
      if (choice === undefined) throw new Error(NO_MODEL_NOW);
      const pick = await accounts.pickForSpawn(id, choice.provider, choice.id);
      const accountId = task.deviceId === null ? (pick.accountId ?? null) : null;
      return this.#stand({ ...task, difficulty: servedBucket }, choice, accountId, () => {
        router.decide(id, prompt, asked, prepared);
        pick.record();
        pick.selected();
        moved(id, choice, accountId);
      });
    });
  }

  async #stand(
    { shape, difficulty, deviceId }: TaskRecord,
    model: ModelRef,
    accountId: string | null,
    opened: () => void = () => {},
  ): Promise<CrewStand> {
    const { bind, backendOf, reasoning, speed } = this.#options;
    const level = slotSchema.safeParse(difficulty).data ?? 'medium';
    const thinking =
      reasoningLevelSchema.safeParse(shape?.override_reasoning).data ?? reasoning(model, level);
    const pace = crewSpeedSchema.safeParse(shape?.override_speed).data ?? speed(model, level);
    const binding = deviceId === null ? await bind(accountId, model.provider) : undefined;
    return {
      backend: binding?.backend ?? backendOf(model.provider),
      ...(binding && { binding }),
      model,
      ...(thinking && { thinking: { level: thinking } }),
      ...(pace && { speed: pace }),
      opened,
    };
  }
}

/** The model that the record names as the provider, a slash and the model's id. */
function modelOf({ model }: TaskRecord): ModelRef | undefined {
  const slash = model?.indexOf('/') ?? -1;
  if (!model || slash < 0) return undefined;
  return { provider: model.slice(0, slash), id: model.slice(slash + 1) };
}
