import { quotaUnnamedAccount } from '../../shared/i18n/messages.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';

const CARD_PREFIX = 'card-account-sign-in-';

/** An account that only a new sign-in brings back. */
export interface NeedsReauthTarget {
  readonly accountId: string;
  readonly providerName: string;
  readonly accountLabel: string;
  readonly cardId: string;
  readonly copy: string;
}

export interface SignInCards {
  readonly snapshot: () => readonly { readonly id: string }[];
  readonly hostCards: {
    addAuthDecisionCard(
      id: string,
      providerName: string,
      body: string,
      extra: { readonly restoreAccountId: string },
    ): void;
    clearAuthDecisionCard(id: string): void;
  };
}

/** The accounts whose reading proves that they need a new sign-in, each once. */
export function needsReauthTargets({ providers }: QuotaSnapshotView): readonly NeedsReauthTarget[] {
  const targets = providers.flatMap((row) => {
    const { accountId, label: providerName } = row;
    if (accountId === undefined || !isNeedsReauthRow(row)) return [];
    const accountLabel = row.accountLabel?.trim() || quotaUnnamedAccount();
    const copy = needsReauthCopy(providerName, accountLabel);
    return { accountId, providerName, accountLabel, cardId: needsReauthCardId(accountId), copy };
  });
  return [...new Map(targets.map((target) => [target.accountId, target])).values()];
}

/**
 * Keeps one card up for each such account, and takes it down once the account has recovered. A reading that failed leaves
 * its card as it is.
 */
export function syncNeedsReauthCards(
  snapshot: QuotaSnapshotView,
  cards: SignInCards,
  labelOf: (accountId: string) => string | undefined,
): void {
  const targets = needsReauthTargets(snapshot);
  for (const { accountId, cardId, providerName, accountLabel } of targets) {
    const body = needsReauthCopy(providerName, labelOf(accountId) ?? accountLabel);
    cards.hostCards.addAuthDecisionCard(cardId, providerName, body, { restoreAccountId: accountId });
  }
  for (const { id } of cards.snapshot()) {
    const accountId = accountIdFromNeedsReauthCard(id);
    if (accountId === undefined) continue;
    const row = snapshot.providers.find((one) => one.accountId === accountId);
    const hasRecovered = row === undefined || row.status === 'ok' || row.status === 'not_measured';
    if (hasRecovered) cards.hostCards.clearAuthDecisionCard(id);
  }
}

export function needsReauthCardId(accountId: string): string {
  return CARD_PREFIX + accountId;
}

export function accountIdFromNeedsReauthCard(cardId: string): string | undefined {
  return cardId.startsWith(CARD_PREFIX) ? cardId.slice(CARD_PREFIX.length) : undefined;
}

/** The readers give this state on proof alone. */
function isNeedsReauthRow({ status }: QuotaProviderView): boolean {
  return status === 'auth_required';
}

function needsReauthCopy(provider: string, account: string): string {
  return `<p>${saidMark(said('quotaNeedsSignIn', { provider, account }))}</p>`;
}
