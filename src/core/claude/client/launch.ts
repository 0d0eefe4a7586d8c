import type { UUID } from 'node:crypto';
import type { AgentProgram } from '../../processes/agentPrograms.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import type { PromptPicture } from '../../session/contract.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import type { ClientMessage } from './messages.ts';

export type ClientEffort = 'low' | 'medium' | 'high' | 'xhigh';

/** Words pushed to a running client; it tells that it took them in by their id. */
export interface ClientInput {
  readonly uuid: UUID;
  readonly text: string;
  readonly pictures?: readonly PromptPicture[] | undefined;
  /** Taken in at the next step of the running turn, not after it. */
  readonly joinsTurn?: boolean;
}

/** A call that the client is about to run. */
export interface ClientCall {
  readonly sessionId: string;
  readonly toolUseId: string;
  readonly toolName: string;
  readonly input: unknown;
  readonly cwd: string;
}

/** Answers why a call may not run, in words for the model, or nothing. */
export type RefuseCall = (call: ClientCall) => string | undefined | Promise<string | undefined>;

/** The client's own settings that the app lays over the person's. */
export interface ClientSettings {
  readonly autoMemoryEnabled: false;
  readonly attribution?: { readonly commit: string; readonly pr: string };
  readonly autoCompactEnabled?: true;
  readonly autoCompactWindow?: number;
  readonly apiKeyHelper?: string;
  readonly otelHeadersHelper?: string;
}

/** A new conversation under an id, or one to go on with: whole, or only up to the entry named. */
export type ClientConversation =
  { readonly startAs: string } | { readonly resume: string; readonly upTo?: string };

/** Everything that one client process is started with. */
export interface ClientLaunch {
  readonly executable: string;
  readonly cwd: string;
  readonly env: ChildEnvironment;
  /** The client as one of the programs that run for agents, which ends what it can't end itself. */
  readonly program: AgentProgram;
  readonly model?: string | undefined;
  readonly conversation: ClientConversation | 'unrecorded';
  readonly instructions: string;
  /** With the client's own coding tools and instructions, which the app's then follow. */
  readonly coding: boolean;
  readonly effort: ClientEffort;
  readonly thinking: boolean;
  readonly tools: readonly BoundTool[];
  /** Folders of plugins. */
  readonly plugins: readonly string[];
  readonly settings: ClientSettings;
  readonly refuseCall?: RefuseCall | undefined;
  /** Asked once the calls of a request have ended; the turn ends there when it answers false. */
  readonly afterCalls?: () => Promise<boolean>;
  /** The client exits by itself once it has read to the end. */
  readonly input: AsyncIterable<ClientInput>;
}

export interface RunningClient {
  /** Throws when the process fails. */
  readonly messages: AsyncIterable<ClientMessage>;
  readonly hasExited: () => boolean;
  /** Resolves once the process is gone, however it ended, and nothing goes on that it left in the midst. */
  readonly exited: Promise<void>;
  /** Ends the running turn, and answers the ids of the words that it took back from behind it. */
  interrupt(): Promise<readonly string[]>;
  /** Takes back pushed words; false when a turn has them, or will. */
  takeBack(uuid: string): Promise<boolean>;
  setEffort(effort: ClientEffort): Promise<void>;
  /** Ends the process with everything it started. */
  stop(): void;
}

/** Starts one client; throws when it can't be started. */
export type ClaudeQuery = (launch: ClientLaunch) => Promise<RunningClient>;
