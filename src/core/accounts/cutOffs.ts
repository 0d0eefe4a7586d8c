import { standingCutOff } from '../../shared/allowance/standingCutOff.ts';
import type { CredentialStamp, HeldCutOff } from '../../shared/records/account.ts';
import type { CutOff, CutOffClass } from '../../shared/records/event.ts';

/*
 * A cut-off is the lasting fact that a provider stopped serving an account. Each class ends only on evidence that fits
 * it, and the functions here answer what holds after a piece of evidence: the same object when nothing changed.
 *
 * - A spent allowance ends when it comes back: at its reset, when a reading shows more than was left, when credits serve
 *   on, or when another login stands in its place.
 * - A sign-out ends when the credential is written anew, or when the provider accepts it again.
 * - A refusal is of the login itself, whose credential is good: neither a renewal nor a reading nor a restart ends it.
 *   It ends when another login stands in its place, or when the person signs in on the account again.
 */

type Held = HeldCutOff | undefined;

/** From the loosest to the strictest. */
const STRICTNESS: readonly CutOffClass[] = ['no_headroom', 'signed_out', 'refused'];

export interface Sighting {
  readonly cutOff: CutOff;
  readonly now: number;
  /** What the reading that went with the refusal had left, in percent. */
  readonly leftPercent?: number | undefined;
  /** Of the latest reading of the credential. */
  readonly stamp: CredentialStamp;
}

/** The first sighting of a cut-off is kept, and only a stricter one takes its place. */
export function afterSighting(held: Held, { cutOff, now, leftPercent, stamp }: Sighting): Held {
  const standing = standingCutOff({ cutOff: held }, now);
  if (standing && STRICTNESS.indexOf(cutOff.class) <= STRICTNESS.indexOf(standing.class)) return held;
  if (cutOff.class !== 'no_headroom') return { class: cutOff.class, since: now, stamp };
  const { resetsAt } = cutOff;
  // It would have no time at which it ends.
  if (resetsAt === undefined || !Number.isFinite(resetsAt) || resetsAt <= now) return held;
  return {
    class: 'no_headroom',
    since: now,
    resetsAt,
    ...(leftPercent === undefined ? {} : { leftPercent }),
    stamp,
  };
}

/** What a read can't see is no evidence, and what it is the first to see is taken over as it is. */
export function afterCredentialRead(held: Held, read: CredentialStamp): Held {
  if (held === undefined) return undefined;
  const { stamp = {} } = held;
  const isOther = (field: keyof CredentialStamp) =>
    stamp[field] !== undefined && read[field] !== undefined && stamp[field] !== read[field];
  if (isOther(held.class === 'signed_out' ? 'written' : 'login')) return undefined;
  const known = { ...read, ...stamp };
  return Object.keys(known).length === Object.keys(stamp).length ? held : { ...held, stamp: known };
}

/** What is left by a reading that the provider accepted. One that is still catching up with the refusal ends nothing. */
export function afterReading(held: Held, leftPercent: number): Held {
  if (held?.class !== 'no_headroom') return held;
  const against = held.leftPercent ?? leftPercent;
  if (leftPercent > against) return undefined;
  return leftPercent === held.leftPercent ? held : { ...held, leftPercent };
}

export function afterAccepted(held: Held): Held {
  return held?.class === 'signed_out' ? undefined : held;
}

/**
 * The person signed in on the account. An allowance stays spent only where the login is known to be the same: nothing
 * tells one key from another.
 */
export function afterSignIn(held: Held, read: CredentialStamp): Held {
  const isSameLogin = read.login !== undefined && read.login === held?.stamp?.login;
  return held?.class === 'no_headroom' && isSameLogin ? afterCredentialRead(held, read) : undefined;
}
