import type { AccountRecord, HeldCutOff } from '../../shared/records/account.ts';
import type { CutOff } from '../../shared/records/event.ts';
import type { QuotaSnapshotView } from '../../shared/records/quota.ts';
import type { ModelRef } from '../session/contract.ts';

/** Why the vault keeps an account from serving: its cut-off's class, or what its health says. */
export type WithheldReason =
  HeldCutOff['class'] | 'client_missing' | 'client_outdated' | 'needs_reauth' | 'unreadable';

/** Where a session on the account finds its sign-in; nothing in it is a secret. */
export type AccountBinding =
  | { readonly via: 'pi-runtime'; readonly authPath: string; readonly modelsPath: string }
  | { readonly via: 'default-login' };

/** A model that an account can serve now. */
export interface OfferedModel extends ModelRef {
  readonly name: string;
  readonly readsPictures: boolean;
  /** Only the app knows of it: the account's own list was not read yet. */
  readonly isAssumed?: true;
}

/**
 * What whoever runs agents reads of the person's accounts. The synchronous readers answer from memory, so that a
 * cut-off is seen in the same turn of the event loop in which it was noted.
 */
export interface AccountReader<Runtime> {
  list(providerId?: string): readonly AccountRecord[];
  get(accountId: string): AccountRecord | undefined;
  /** The account that the person put first among its provider's. */
  pinnedAccount(providerId: string): string | undefined;
  binding(accountId: string): AccountBinding | undefined;
  /** Signed in, as last known; a cut-off never makes it false. */
  connectedSync(accountId: string): boolean;
  /** False while anything withholds the account. */
  servesSync(accountId: string): boolean;
  withheldReason(accountId: string): WithheldReason | undefined;
  /** The person's sentence behind the reason, where there is one. */
  withheldDetail(accountId: string): string | undefined;
  /** Where a Claude login has its access from, such as "claude-settings". */
  accessOf(accountId: string): string | undefined;
  cutOff(accountId: string): HeldCutOff | undefined;
  /** Rejects when the account's store cannot be read. */
  runtimeFor(accountId: string): Promise<Runtime>;
  /** The models that the serving accounts offer, each once. */
  availableModels(): readonly OfferedModel[];
  /** Records why a provider stopped serving an account; a spent allowance without a time ahead is not held. */
  noteCutOff(accountId: string, cutOff: CutOff, seen?: { readonly leftPercent?: number }): void;
  /** Called after an account was added, changed or removed, and at once when its cut-off changed. */
  onChange(listener: (change: AccountChange) => void): () => void;
}

export interface AccountChange {
  readonly accountId: string;
  readonly what: 'added' | 'changed' | 'removed' | 'cut-off';
}

/** The latest reading of the accounts' allowances, or none. */
export interface QuotaReader {
  latest(): QuotaSnapshotView | undefined;
}
