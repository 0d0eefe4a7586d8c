import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import type { ForgeSignInState } from '../../../shared/records/forges.ts';
import { Listeners } from '../../common/listeners.ts';
import { HealthLog } from './healthLog.ts';
import type { WhoAmI } from './signInProvider.ts';
import type { SavedSignIn } from './signInStore.ts';

/** A sign-in that went from one state to another. */
export interface ForgeHealthChange {
  readonly host: string;
  /** What a person calls the host. */
  readonly name: string;
  readonly from: ForgeSignInState;
  readonly to: ForgeSignInState;
  /** As the log has it. */
  readonly reason: string;
}

/** How each sign-in stands. Only the log of it outlives the app. */
export class SignInHealth {
  readonly #states = new Map<string, ForgeSignInState>();
  readonly #log: HealthLog;
  readonly #changed = new Listeners<[change: ForgeHealthChange]>();
  readonly onChange = this.#changed.subscribe;

  constructor(folder: string, now: () => number) {
    this.#log = new HealthLog(folder, now);
  }

  /** Nothing until it was looked at. */
  stateOf(host: string): ForgeSignInState | undefined {
    return this.#states.get(host);
  }

  settle(host: string, from: ForgeSignInState, to: ForgeSignInState, reason: string): void {
    this.#states.set(host, to);
    if (from === to) return;
    this.#log.add(`${host} sign-in ${from} -> ${to} (${reason})`);
    this.#changed.tell({ host, name: forgePlace({ host }) ?? host, from, to, reason });
  }

  noteRefusedRenewal(host: string, error: string): void {
    this.#log.add(`${host} sign-in renewal refused (${error})`);
  }
}

/** What an answer of the host proves, and why, as the log words it. */
export function verdictOf(who: WhoAmI, ...more: readonly string[]): readonly [ForgeSignInState, string] {
  if (who.state === 'unavailable') {
    const { status, reason } = who;
    const answered = status === undefined ? 'no answer' : `answered ${status}`;
    if (reason === undefined) return ['unavailable', answered];
    const saysStatus = status === undefined || reason.includes(String(status));
    return ['unavailable', saysStatus ? reason : `${status}, ${reason}`];
  }
  const state = who.state === 'ok' ? 'ok' : 'needs_reauth';
  return [state, [`answered ${who.status}`, ...more].join(', ')];
}

export function lifeWords({ expiresAt }: Pick<SavedSignIn, 'expiresAt'>): readonly string[] {
  return expiresAt === undefined ? [] : [`short-lived until ${new Date(expiresAt).toISOString()}`];
}
