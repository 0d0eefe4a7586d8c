import type { AddedServer } from '../../shared/channels/integrations.ts';
import type { GoogleClient } from '../../shared/integrations/googleClient.ts';
import type { IntegrationHealth, IntegrationKind } from '../../shared/integrations/integrationsView.ts';
import type { IntegrationConfirming } from './integrationAsk.ts';
import type { OpensSignInPage, RunsSignIn } from './integrationSignIns.ts';

/** What a caller gets: data to read, or why there is none. */
export interface IntegrationAnswer {
  /** As the service gave it; whoever serves it to an agent fences it. */
  readonly text: string;
  /** `invalid` for an input that doesn't fit: nothing was sent. */
  readonly refused?: 'refused' | 'invalid';
  /** What the service asks the captain before it acts. The call hasn't run. */
  readonly confirming?: IntegrationConfirming;
}

/** Whether the call arrived can't be known, so nobody may send it again. */
export class IntegrationOutcomeUnknown extends Error {}

/** The app's own refusal, as a whole sentence: the row is paused, gone, or has no such event. */
export class IntegrationRefusal extends Error {}

export interface IntegrationActionSpec {
  readonly name: string;
  readonly effect: 'reads' | 'changes';
  readonly description: string;
  /** A JSON Schema, which may be somebody else's: judge by `schemaThread` alone. */
  readonly input: Readonly<Record<string, unknown>>;
  /** What is wrong with an input that fits the schema; nothing when it can be sent. */
  readonly misfit?: (input: Readonly<Record<string, unknown>>) => string | undefined;
  /** Where the captain can look at what a call is about: ids say nothing to them. */
  readonly page?: (input: Readonly<Record<string, unknown>>) => string | undefined;
  /** Why it can't run now. */
  readonly unavailable?: string;
}

export interface IntegrationEventSpec {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  /** Minutes between two looks. */
  readonly every: number;
  readonly filters?: readonly {
    readonly name: string;
    readonly label: string;
    readonly defaultValue?: string;
    readonly required?: boolean;
  }[];
}

export interface IntegrationConnection {
  readonly id: string;
  /** The name that it has unless the captain gave it another. */
  readonly name: string;
  /** When it was connected. What had been asked of an earlier one by its id isn't meant for it. */
  readonly since?: number;
  readonly account?: string;
  /** The code host whose sign-in it is. */
  readonly host?: string;
  readonly health: IntegrationHealth;
  readonly problem?: string;
  readonly actions: readonly IntegrationActionSpec[];
  readonly events?: readonly IntegrationEventSpec[];
  readonly client?: GoogleClient;
}

/** What became new since a cursor. Without a cursor a look only answers where the next begins. */
export interface IntegrationLook {
  readonly cursor: string;
  /** The oldest first. */
  readonly items: readonly { readonly id: string; readonly summary: string; readonly at: number }[];
  /** The cursor isn't known any more, and what came since nobody can tell. */
  readonly lost?: true;
}

/** Whoever makes a call. Whether a task reads what strangers wrote is for its record to say. */
export type IntegrationCaller =
  | { readonly kind: 'task'; readonly taskId: string }
  | { readonly kind: 'steerwright' }
  | { readonly kind: 'panel'; readonly key: string };

/** One kind of outside service. It knows neither the captain's settings nor who may call what: the service over all kinds does. */
export interface IntegrationBinding {
  readonly kind: IntegrationKind;
  /** The label of the fence around this kind's words. */
  readonly fence?: string;
  /** For how many days words of this kind may stay in saved conversations; absent for a kind whose words are tied to no term. */
  readonly keptDays?: number;
  /** Synchronous, from what is known; `onChange` tells when it differs. */
  connections(): readonly IntegrationConnection[];
  /** Whether one more can be added now. */
  addable(): { readonly client?: GoogleClient; readonly problem?: string } | undefined;
  /** Set up, whether or not its saved sign-in can be read. */
  hasConnections(): boolean;
  onChange(listener: () => void): () => void;
  /** The captain accepts a notice of the service's right before each sign-in. */
  readonly hasNotice?: true;
  /** In place of a sign-in, for a kind that is only on or off: it waits for nobody's browser. */
  turnOn?(): void;
  /** Answers the connection's id. Rejects when the signal aborts, and then keeps nothing. */
  signIn?(
    signal: AbortSignal,
    how: {
      /** The connection that signs in anew. */
      readonly again?: string;
      readonly opens: OpensSignInPage;
    },
  ): Promise<string>;
  /** Keeps the application of the captain's own that the service's file describes. Throws, in words for them, and keeps nothing when it can't. */
  keepClient?(file: string): Promise<void>;
  /**
   * Connects what the captain described, and answers its id. `signIn` runs the steps of a sign-in where one is needed; without
   * it none may open, and what needs one is refused. Rejects when it fails, and then keeps nothing.
   */
  add?(server: AddedServer, signIn: RunsSignIn | undefined, signal?: AbortSignal): Promise<string>;
  /** Asks the service now, so that its health is current. */
  check(id: string): Promise<void>;
  remove(id: string): Promise<void>;
  /** Sends at most once. Throws `IntegrationOutcomeUnknown` when it can't be known whether that arrived. */
  call(
    id: string,
    action: string,
    input: Readonly<Record<string, unknown>>,
    by: {
      /** Files that the call saves land with them. */
      readonly caller: IntegrationCaller;
      readonly signal?: AbortSignal;
      /** The question that the captain said yes to. Where the service asks another one, that is the answer. */
      readonly confirmed?: IntegrationConfirming;
    },
  ): Promise<IntegrationAnswer>;
  look?(
    id: string,
    event: string,
    cursor: string | undefined,
    filter: Readonly<Record<string, string>>,
  ): Promise<IntegrationLook>;
  /** At launch: moves keys that an earlier build kept elsewhere into Secrets, and forgets those of removed connections. */
  moveKeys?(): Promise<void>;
  close(): Promise<void>;
}
