import type { AccountStatus, CredentialStamp, SignInType } from '../../shared/records/account.ts';
import type { AccountBinding } from './accountReader.ts';
import type { AuthInteractionBridge } from './signIns.ts';

/** One account and the folder that is its own. */
export interface AccountRef {
  readonly providerId: string;
  readonly accountId: string;
  readonly dir: string;
}

export interface SignInRequest extends AccountRef {
  readonly type: SignInType;
  readonly bridge: AuthInteractionBridge;
  /** Signs in anew also where a login is there that could be taken over. */
  readonly again?: boolean;
}

/** One reading of an account's credential. What can't be read is never taken for absent. */
export interface CredentialHealth extends Omit<AccountStatus, 'connected'> {
  readonly state: 'unsigned' | 'needs_reauth' | 'expiring' | 'healthy' | 'degraded';
  readonly stamp?: CredentialStamp;
}

/** Why a credential is renewed: its provider refused it, or it is about to expire. */
export type RenewReason = 'vendor_rejected' | 'expires_soon';

/**
 * "unchanged": whoever renews the credential was asked and kept it. "withheld": the provider refuses this login, so no
 * renewal would help. "unsupported": such a credential has no renewal, as a key.
 */
export interface RenewalOutcome {
  readonly outcome: 'renewed' | 'unchanged' | 'withheld' | 'unsupported';
}

/** What became of a computer's own login when an account on it was removed. */
export type MachineLoginOutcome = 'signed-out' | 'kept' | 'not-signed-out';

/** Signs accounts of some providers in and reads how their credentials stand. */
export interface AccountBackend {
  readonly id: string;
  /** The ways to sign in to a provider now; none while it cannot be connected. */
  authTypes(providerId: string): readonly SignInType[];
  /** Why a provider cannot be connected now, in the person's words. */
  unavailable?(providerId: string): { readonly note: string; readonly detail: string } | undefined;
  /** Resolves once the account is signed in; a failure's message is what the person reads. */
  login(request: SignInRequest): Promise<void>;
  /** Unbinds an account that is about to be removed. */
  logout(account: AccountRef): Promise<{ readonly login: MachineLoginOutcome } | undefined>;
  health(account: AccountRef): Promise<CredentialHealth>;
  /** Rejects when nobody can tell whether the credential was renewed. */
  renew(account: AccountRef, reason: RenewReason): Promise<RenewalOutcome>;
  binding(account: AccountRef): AccountBinding;
  /** Lets go of an account whose sign-in came to nothing; settles once nothing is under way for it any more. */
  settled?(accountId: string): Promise<void>;
}
