import type { CrewSpeed } from '../../shared/records/crewChoices.ts';
import type { CutOff, ZwEvent } from '../../shared/records/event.ts';
import type { CommandRunner } from '../jobs/jobManager.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import type { BoundTool } from '../tools/boundTool.ts';

export type SessionBackend = 'claude' | 'pi';

/** The computer id that means this computer. */
export const LOCAL_MACHINE_ID = 'local';

export interface ModelRef {
  readonly provider: string;
  readonly id: string;
}

/**
 * What a session runs on. `Runtime` is the in-process backend's own model runtime; nobody else looks inside.
 */
export type SessionBinding<Runtime = unknown> =
  | { readonly backend: 'pi'; readonly runtime: Runtime; readonly accountId?: string }
  | { readonly backend: 'claude'; readonly accountId: string };

/** What a backend can do, declared once and read by owners instead of asking the backend at run time. */
export interface ControlProfile {
  /** Whether the running turn takes a steer itself, or the steer waits to become the next input. */
  readonly steer: 'native' | 'followup-queue';
  readonly interruptGranularity: 'turn';
  /** Whether the backend pushes allowance readings while it works. */
  readonly quotaEvents: boolean;
  /** Whose registry holds a session's background jobs. */
  readonly backgroundWork: 'host' | 'client';
  /** Whether a failed turn is told in prose or by typed signals. */
  readonly failureSignals: 'text' | 'typed';
}

export interface RoleNeeds {
  readonly steer?: ControlProfile['steer'];
}

export function admits(profile: ControlProfile, needs: RoleNeeds = {}): boolean {
  return needs.steer === undefined || needs.steer === profile.steer;
}

export type ThinkingLevel = 'off' | 'low' | 'medium' | 'high' | 'xhigh';

export interface ServedInstructions {
  readonly text: string;
  /** The sha256 of the text. */
  readonly sha: string;
}

/** Where a long conversation is shortened; without either limit each model's own point holds. */
export interface CompactionRule {
  readonly maxContextTokens?: number;
  readonly belowPriceStep?: boolean;
}

export type ResumeHandle =
  | { readonly backend: 'claude'; readonly sessionId: string }
  | { readonly backend: 'pi'; readonly sessionFile: string };

/** The text that a crewmate's task keeps to reopen its conversation. */
export function crewmateResumeToken(handle: ResumeHandle): string {
  return handle.backend === 'claude' ? handle.sessionId : handle.sessionFile;
}

/** Zero or absent means no such bound. */
export interface WatchedBounds {
  /** How long one model request may run. */
  readonly requestTimeoutMs?: number;
  /** How long one turn may run, its tool calls included. */
  readonly turnTimeoutMs?: number;
}

interface SessionBounds {
  /** Held by the bounds watcher, whichever backend serves the session. */
  readonly watched?: WatchedBounds;
  /** Held by the backend itself. */
  readonly request?: { readonly maxOutputTokens?: number; readonly maxModelTurns?: number };
}

interface CommonSpec {
  /** The id that every event carries as `taskId`. */
  readonly owner: string;
  readonly binding: SessionBinding;
  readonly model?: ModelRef;
  /** `quick` means no reasoning. */
  readonly thinking?: { readonly level: ThinkingLevel; readonly quick?: boolean };
  /** Faster, where the provider sells that; the model's own speed otherwise. */
  readonly speed?: CrewSpeed;
  readonly instructions: { readonly base: string; readonly served?: ServedInstructions };
  readonly cwd: string;
  readonly shell?: TaskShell;
  readonly tools: readonly BoundTool[];
  readonly bounds?: SessionBounds;
  readonly machine?: string;
  /** Read afresh at each prompt, so that a change in Settings reaches the next one. */
  readonly compaction?: () => CompactionRule;
  readonly log?: (line: string) => void;
}

/** The steerwright's rolling conversation. */
export interface SeatSpec extends CommonSpec {
  readonly role: 'seat';
  /** The folder that keeps the seat's records. */
  readonly sessionsDir: string;
  readonly resume?: ResumeHandle;
  readonly stamp?: ContractStamp;
}

/** A coding session in its task's working copy. */
export interface CrewmateSpec extends CommonSpec {
  readonly role: 'crewmate';
  readonly sessionsDir: string;
  readonly resumeToken?: string;
  /**
   * The folders of skills, one each, that it has beside its working copy's: the person's own, then those of runbooks. Of
   * one name the first counts, and the working copy's before all.
   */
  readonly skills?: () => readonly string[];
  /** The folders of the person's plugins, for a client that runs them; read at each start of one. */
  readonly plugins?: () => readonly string[];
  /**
   * Runs the session's shell commands, under its shell settings, where background work is the host's: a command that takes
   * long goes on as a job of the owner's. A client that has a shell of its own leaves it alone.
   */
  readonly commands: CommandRunner;
  /** It has the given tools alone: no shell, no files, and nothing that its working copy or the person adds. */
  readonly apart?: true;
}

/** One question and one answer; nothing of it is recorded. */
export interface QuestionSpec extends CommonSpec {
  readonly role: 'question';
}

export type SessionSpec = SeatSpec | CrewmateSpec | QuestionSpec;

/** The fingerprint of what serves a seat; its record keeps one line per change. */
export interface ContractStamp {
  /** Such as "1.1". */
  readonly version: string;
  readonly promptSha: string;
  readonly instructionsSha?: string;
  readonly toolsSha: string;
  readonly tools?: Readonly<Record<string, string>>;
}

/** The part of its contract that made a seat leave its conversation. */
export type RenewalCause = 'version' | 'prompt' | 'instructions' | 'tools';

export interface ClientBackgroundTask {
  readonly id: string;
  readonly description: string;
}

/** A running background job out of the host's sight, as its runner names it. */
export interface BackgroundJobName {
  readonly id: string;
  readonly command: string;
}

/** The fact of one completed call: digests of what was asked and what came back. */
export interface ToolObservation {
  readonly kind: 'completed';
  readonly callId: string;
  readonly toolName: string;
  readonly operation: string;
  readonly result: string;
  /** Absent when the source does not say. */
  readonly failed?: boolean;
}

type TurnEvent = Extract<
  ZwEvent,
  { type: 'assistant_delta' | 'thinking_delta' | 'tool_start' | 'tool_end' | 'turn_end' | 'turn_failed' }
>;

/**
 * What a session tells its owner. Records with a `taskId` may go on to the event stream; the others stay with
 * the owner. A failed turn is one "turn_failed", then "turn_end", then "turn_closed" without text.
 */
export type SessionEvent =
  | TurnEvent
  | { readonly type: 'request_started' }
  | { readonly type: 'turn_closed'; readonly text?: string }
  | { readonly type: 'context_compacted'; readonly turn?: 'goes-on' | 'unknown' }
  | {
      readonly type: 'background_work_changed';
      /** Absent when the membership is no longer known. */
      readonly count?: number;
      readonly tasks?: readonly ClientBackgroundTask[];
      readonly job?: BackgroundJobName;
    }
  | { readonly type: 'continuation_started' }
  | { readonly type: 'continuation_ended'; readonly error?: string; readonly cutOff?: CutOff }
  | {
      readonly type: 'model_served';
      readonly model: string;
      readonly fallback?: { readonly from: string; readonly category: string };
    }
  | ({ readonly type: 'tool_observation' } & ToolObservation);

export interface PromptPicture {
  /** Such as "image/png". */
  readonly mimeType: string;
  /** Base64. */
  readonly data: string;
}

/** A running tool call, as a safe stop names what it waits for. */
export interface RunningCall {
  readonly callId: string;
  readonly toolName: string;
}

/** A safe stop came before the prompt's words were sent: nothing of them reached the model. */
export class StoppedBeforeStartError extends Error {
  override readonly name = 'StoppedBeforeStartError';
  constructor() {
    super('The turn was stopped before its words were sent.');
  }
}

/** The turn was cut by a restart of the computer that ran it: nobody knows what its model still did. */
export class TurnCutError extends Error {
  override readonly name = 'TurnCutError';
  constructor() {
    super('The computer that ran the turn ended in the middle of it.');
  }
}

/** Words of a task's lane on their way to another computer, by an id that stays the same however often they are sent. */
export interface HandedOrder {
  readonly id: string;
  readonly kind: 'prompt' | 'steer';
  /** The rows of the lane. */
  readonly rows: readonly number[];
}

/**
 * What the owner of a conversation on another computer has to see to. What it hands over can arrive without an answer, and that
 * computer tells everything again that isn't on the record here.
 */
export interface HeldElsewhere {
  /** Names what is handed over next, within the write that takes its rows off the lane. */
  order(kind: HandedOrder['kind'], rows: readonly number[]): string;
  /** What an earlier run of this home handed over, the oldest first. */
  orders(): readonly HandedOrder[];
  /** The number of the last event that was told, and its name among all events of all computers. */
  heard(): { readonly through: number; readonly event: string };
  /** Called within the write that ends a turn: it need not be told again. */
  keep(through: number): void;
  /** No conversation is held there any more, and the next one is opened anew. */
  isLost(): boolean;
  /** Stops listening, and leaves it to go on there. */
  leave(): void;
}

/** One agent conversation, whichever runtime serves it. */
export interface ModelSession {
  readonly sessionId: string;
  readonly controlProfile: ControlProfile;
  /**
   * Starts a turn and settles when its last turn has closed and the backend is idle. A failure that the
   * provider reports is an event; only a failure of the transport rejects. A prompt that failed before any answer leaves
   * the conversation, and its owner sends it whole again. Where it was the first, the conversation can begin again under
   * another id, to which the old one leads as well. The order's id counts where the conversation is held elsewhere.
   */
  prompt(text: string, pictures?: readonly PromptPicture[], orderId?: string): Promise<void>;
  /** Hands words to the running turn; what no turn takes in waits for `takeUndeliveredSteers`. */
  steer(text: string, pictures?: readonly PromptPicture[], orderId?: string): Promise<void>;
  /** The steers no turn took in, in order, each given back once. */
  takeUndeliveredSteers(): readonly string[];
  /** Interrupts the running turn; with a reason the turn fails with exactly that sentence. */
  abort(reason?: string): Promise<void>;
  isStreaming(): boolean;
  subscribe(listener: (event: SessionEvent) => void): () => void;
  dispose(): void;
  /** Resolves once everything the session held is released; rejects when stopping the backend failed. */
  closed(): Promise<void>;
  resume(): ResumeHandle | undefined;
  recordPath(): string | undefined;
  modelRef(): ModelRef | undefined;
  modelLabel(): string | undefined;
  reasoning?(): { readonly level: ThinkingLevel } | undefined;
  /** Only of a conversation on another computer. */
  readonly elsewhere?: HeldElsewhere;
  /** At the next idle boundary lets go of everything held; the next prompt reattaches to the same record. */
  detach?(): Promise<void>;
  setThinkingLevel?(level: ThinkingLevel): void;
  serveInstructions?(instructions: ServedInstructions): void;
  /** What the seat's record holds of the last prompt it served, in the seat's own form. */
  servedState?(): unknown;
  /** Once: the conversation the seat left, and why. */
  takeRenewal?(): { readonly from: string; readonly changed: readonly RenewalCause[] } | undefined;
  /** Stops a crewmate where nothing is lost: after its running calls, before a further request. */
  stopSafely?(options?: {
    readonly signal?: AbortSignal;
    readonly waiting?: (calls: readonly RunningCall[]) => void;
  }): Promise<'stopped' | 'withdrawn'>;
}

export interface SessionFactory {
  readonly backend: SessionBackend;
  /** Readable before any session exists, and the same value that each session carries. */
  readonly controlProfile: ControlProfile;
  /** Rejects with a sentence when the spec cannot be served; nothing is left behind then. */
  open(spec: SessionSpec): Promise<ModelSession>;
}
