import type { ChangeCheck } from '../../../shared/records/changeChecks.ts';
import type { CiWatch } from '../../../shared/records/taskDelivery.ts';

const MINUTE_MS = 60_000;
/** A look is due with the clock's tick of that minute, which comes a moment earlier or later than the last one did. */
const TICK_SLACK_MS = 10_000;

/** How long the app looks at running checks for a crewmate. */
export const CHECK_WATCH_BOUND_MS = 120 * MINUTE_MS;
/** The age at which a reading that nobody watches is read again. */
export const CHECK_REFRESH_MS = 5 * MINUTE_MS;
/** Most checks end within this time, so they are read more often until then. */
const EAGER_MS = 10 * MINUTE_MS;

/** A check as its watch read it. */
export type WatchedCheck = Pick<ChangeCheck, 'failureAllowed' | 'manual' | 'name' | 'state'>;

/** What one look at watched checks found. */
export type WatchedReading =
  | {
      readonly kind: 'pending';
      readonly observationId: string | undefined;
      readonly head: string;
      /** The change in words, such as "PR #7". */
      readonly change: string;
      readonly pending: readonly WatchedCheck[];
      readonly noneStarted?: boolean;
      /** They are the checks of the batch that the change is in. */
      readonly batch?: boolean;
    }
  | {
      readonly kind: 'finished';
      readonly observationId: string | undefined;
      readonly head: string;
      readonly change: string;
      readonly checks: readonly WatchedCheck[];
      readonly passed: boolean;
    }
  | {
      readonly kind: 'failed';
      /** The host may answer the next time. */
      readonly transient: boolean;
      readonly problem: string;
      readonly signIn?: boolean;
      /** The refusal is itself what was read, such as a list that the host doesn't give. */
      readonly observationId?: string | undefined;
      /** Nothing is worth reading before then. */
      readonly resetAt?: number | undefined;
    }
  | { readonly kind: 'gone' };

/** The watch on a version: the one that stands there already goes on as it is. */
export function armWatch(previous: CiWatch | undefined, head: string, now: number): CiWatch {
  return previous?.head === head
    ? previous
    : { head, since: now, nextAt: now + MINUTE_MS - TICK_SLACK_MS, tries: 0 };
}

/** The same watch after one more read that left it standing. */
export function watchOn(watch: CiWatch, now: number): CiWatch {
  const spacing = now - watch.since < EAGER_MS ? MINUTE_MS : 2 * MINUTE_MS;
  return { ...watch, tries: (watch.tries ?? 0) + 1, nextAt: now + spacing - TICK_SLACK_MS };
}

export function sameWatch(one: CiWatch | undefined, other: CiWatch | undefined): boolean {
  return one?.head === other?.head && one?.since === other?.since;
}

/** Names what a watch tells at its end: a lane takes it once, whatever cuts the pass that sends it. */
export function checkWatchOnce({ head, since }: Pick<CiWatch, 'head' | 'since'>): string {
  return `check-watch:${head}:${since}`;
}

/** Whether something will end by itself: not where no check has begun, nor where all that is open waits for a person. */
export function runningCheck({
  pending,
  noneStarted = false,
}: Pick<Extract<WatchedReading, { kind: 'pending' }>, 'noneStarted' | 'pending'>): boolean {
  return !noneStarted && pending.some(({ manual }) => !manual);
}
