import type { z } from 'zod';
import type { InvokeArguments, InvokeChannel, InvokeResponse } from '../ipc.ts';

/**
 * Who may apply a line without the captain's hand: the steerwright when it was asked ("asked"), when the captain
 * typed it ("own-words"), or on its own judgment ("judgment"). A line of the captain's own hands ("hands") and one
 * that stays the captain's ("yours") it can at most offer as a card.
 */
export const ACTION_TIERS = ['asked', 'own-words', 'judgment', 'hands', 'yours'] as const;
export type ActionTier = (typeof ACTION_TIERS)[number];

/** The areas by which the steerwright reads the state that lines change. */
export const ACTION_AREAS = [
  'general',
  'appearance',
  'sound',
  'intelligence',
  'accounts',
  'projects',
  'panels',
  'integrations',
  'automation',
  'secrets',
  'devices',
  'updates',
] as const;
export type ActionArea = (typeof ACTION_AREAS)[number];

/** Where an offered card's choice takes the window, and what waits there. */
export interface ActionArrival {
  readonly section?: 'integrations' | 'automation' | 'secrets' | 'devices' | 'projects';
  readonly item?: string;
  /** The place is one that the home computer's own Settings holds. */
  readonly fromHome?: boolean;
  /** A code host's sign-in to start: its kind, a colon and the host. */
  readonly signIn?: string;
  /** A site to add to the private sites, checked. */
  readonly privateSite?: string;
  readonly addressForm?: boolean;
  readonly make?: 'link';
  /** A device whose removal to offer. */
  readonly remove?: string;
}

/** The card that the app raises where only the captain's own click may finish a change. */
export interface ActionOffer {
  /** Begins "app-": the app's own card, never the steerwright's or a crewmate's. */
  readonly cardId: `app-${string}`;
  readonly title: string;
  readonly paragraphs: readonly string[];
  readonly label: string;
  readonly danger?: boolean;
  readonly decline: string;
  readonly arrival: ActionArrival;
}

/** What an offer may look at besides its value: the steerwright's computer, and a second answer it asked for. */
export interface ActionHere {
  readonly platform: string;
  readonly also?: unknown;
}

/** Maps a path named in a value to the path that the request carries. */
export type ResolvePath = (path: string) => string;

/**
 * One change of the app's settings or state that can be asked for in words. Whoever asks, the same request makes it
 * and the same words report it. A sentence that a function throws is a refusal, served to the steerwright as it is,
 * so it says what to do instead.
 *
 * The functions take what the line's own schema and channels declare; the table holds them by their widest type, and
 * a caller passes only a value that `value` has parsed and answers of the named channels.
 */
export interface ActionLine {
  /** What the steerwright reads about the line: what it does and what to prefer. */
  readonly line: string;
  readonly tier: ActionTier;
  readonly area: ActionArea;
  /** The request that applies the line. */
  readonly change?: InvokeChannel;
  /** The request, asked with no arguments, whose answer holds the current value. */
  readonly current: InvokeChannel;
  /** Further changing requests that the line accounts for. */
  readonly channels?: readonly InvokeChannel[];
  /** The parts of the change request that the line claims: fields, "kind=" and a variant, or one of its choices. */
  readonly fields?: readonly string[];
  readonly value: z.ZodType;
  /** The sentence as read where the steerwright's computer runs another system. */
  lineOn?(platform: string): string;
  toRequest?(value: unknown, current: unknown, resolvePath: ResolvePath): readonly unknown[];
  readValue(current: unknown): unknown;
  /** The Activity line that the change leaves. Its English is kept as a task's title. */
  done(facts: unknown): string;
  /** The Activity line where one change can touch several parts at once. */
  settled?(from: unknown, to: unknown): string;
  /** The facts that `done` words, for a request that answers with the changed record; none when nothing changed. */
  trailOf?(args: readonly unknown[], result: unknown, before: unknown): unknown;
  /**
   * Which of several things was changed, from the facts that `done` words. The captain's quick steps on one thing share
   * an Activity line. Without this, a text that the request begins with names the thing.
   */
  targetOf?(facts: unknown): string;
  refuses?(args: readonly unknown[]): string | undefined;
  offer?(value: unknown, current: unknown, here: ActionHere): ActionOffer;
}

interface TypedLine<
  Change extends InvokeChannel,
  Current extends InvokeChannel,
  Value extends z.ZodType,
  Facts,
  Further extends InvokeChannel,
> extends Omit<
    ActionLine,
    | 'change'
    | 'channels'
    | 'current'
    | 'value'
    | 'toRequest'
    | 'readValue'
    | 'done'
    | 'settled'
    | 'trailOf'
    | 'targetOf'
    | 'offer'
  > {
  readonly change?: Change;
  readonly channels?: readonly Further[];
  readonly current: Current;
  readonly value: Value;
  toRequest?(
    value: z.output<Value>,
    current: InvokeResponse<Current>,
    resolvePath: ResolvePath,
  ): InvokeArguments<Change>;
  readValue(current: InvokeResponse<Current>): unknown;
  done(facts: Facts): string;
  settled?(from: InvokeResponse<Current>, to: InvokeResponse<Current>): string;
  trailOf?(
    args: InvokeArguments<Change>,
    result: InvokeResponse<Change>,
    before: InvokeResponse<Current>,
  ): Facts | undefined;
  targetOf?(facts: Facts): string;
  offer?(value: z.output<Value>, current: InvokeResponse<Current>, here: ActionHere): ActionOffer;
}

/** Checks a line against the channels and the schema it names, and keeps which channels those are. */
export function actionLine<
  Current extends InvokeChannel,
  Value extends z.ZodType,
  Change extends InvokeChannel = never,
  Facts = z.output<Value>,
  Further extends InvokeChannel = never,
>(
  line: TypedLine<Change, Current, Value, Facts, Further>,
): TypedLine<NoInfer<Change>, Current, Value, Facts, NoInfer<Further>> {
  return line;
}
