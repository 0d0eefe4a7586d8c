import type { Slot } from '../../shared/records/modelSlotsView.ts';
import type { CatalogModelView } from '../../shared/records/quota.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import type { ModelRef, ThinkingLevel } from '../session/contract.ts';
import type { PlacedWork } from './placedWorkScores.ts';

/** The models that one computer can serve, for a route over another computer than this one. */
export interface RoutingPool {
  readonly available: readonly ModelRef[];
  /** Those of providers that the allowance catalog has no row for. */
  readonly unowned: readonly ModelRef[];
  /** What that computer read of its own accounts, by model. */
  readonly catalog: readonly CatalogModelView[];
  /** The account there that serves each provider, and each model by its key. */
  readonly accounts: ReadonlyMap<string, string>;
  readonly modelAccounts: ReadonlyMap<string, string>;
  /** The accounts there that list a model, by its key. */
  readonly servedBy: ReadonlyMap<string, ReadonlySet<string>>;
  /** One line that says whose models these are. */
  readonly note: string;
}

export interface RouteOptions {
  /** Served by another provider wherever one can. */
  readonly avoidProvider?: string;
  /** The turn carries pictures. */
  readonly images?: boolean;
  readonly withoutProvider?: string;
  /** What a preview is limited to. */
  readonly only?: readonly ModelRef[];
  readonly pool?: RoutingPool;
}

/** Route options with what the record says of work that is placed already. */
export interface PreparedRouteOptions extends RouteOptions {
  readonly placed: PlacedWork;
}

export interface RouteResult {
  /** Absent when nothing can serve the work now. */
  readonly choice?: ModelRef;
  /** The level that the work asks for, and the one that serves it. */
  readonly bucket: Slot;
  readonly servedBucket: Slot;
  /** The rule that decided, such as "R8". */
  readonly rule: string;
  /** The work got less than it asked for: a provider whose models would have served it is held back, and why. */
  readonly withheld?: { readonly provider: string; readonly reason: string };
  readonly reasons: readonly string[];
}

export interface RoutePreview {
  readonly result: RouteResult;
  readonly reasons: readonly string[];
  /** The lower, the better it serves the work. Not finite when the choice has no rank. */
  readonly preferenceRank: number;
  /** The task would wait for its level rather than start on the one that serves now. */
  readonly requiresReasoningWait: boolean;
  /** There when the shape names a model. */
  readonly named?: { readonly model: string; readonly served: boolean };
}

/** Which model a task runs on, as whoever starts, moves or reviews work asks it. */
export interface TaskRouter {
  /** Reads what a route weighs; never rejects for want of an answer. */
  prepare(options?: RouteOptions): Promise<PreparedRouteOptions>;
  /** Decides and records why. */
  decide(taskId: string, prompt: string, shape: WorkShape, options: PreparedRouteOptions): RouteResult;
  /** Decides and records nothing. */
  preview(prompt: string, shape: WorkShape, options: PreparedRouteOptions): RoutePreview;
  /** Absent while it isn't known yet what the accounts serve. */
  holdsAtALevel(model: ModelRef, available?: readonly ModelRef[]): boolean | undefined;
  /** The model that the task was last given, and whether the captain had named it. */
  servedChoice(taskId: string): (ModelRef & { readonly named: boolean }) | undefined;
}

/** An account picked for a crewmate, whose two effects run only when the caller goes on with it. */
export interface AccountPick {
  /** Absent when no account can serve. */
  readonly accountId?: string;
  /** Writes down the decision. */
  record(): void;
  /** Marks the account as used now. */
  selected(): void;
}

/** Which of a provider's accounts serves a task, as crew and decision models ask it. */
export interface TaskAccounts {
  /**
   * Nothing when the provider has no accounts: the runtime's own configuration serves then. With the model's id, only
   * what bounds that model counts, and only accounts that list it.
   */
  selectForSpawn(taskId: string, providerId: string, modelId?: string): Promise<string | undefined>;
  pickForSpawn(taskId: string, providerId: string, modelId?: string): Promise<AccountPick>;
  /** The account stays unless it is gone, off, signed out or refused, or spent while another one can serve. */
  reselectForResume(
    taskId: string,
    accountId: string,
    modelId?: string,
  ): Promise<{ readonly accountId?: string; readonly changed: boolean }>;
  /** The same value as long as what the accounts serve is unchanged. */
  servingState(): object;
  servesNow(accountId: string, model: ModelRef): boolean;
  labelOf(accountId: string): string | undefined;
}

/** How hard a model thinks on work of a level, as the captain chose it. */
export type ReasoningChoice = (model: ModelRef, servedBucket: Slot) => ThinkingLevel | undefined;
