import type { ModelsCatalogView, QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';

/** The reading with the accounts marked that go on with credits once their allowance is spent. */
export function stampSnapshot(
  snapshot: QuotaSnapshotView,
  keepsGoing: (accountId: string) => boolean,
): QuotaSnapshotView {
  const providers = snapshot.providers.map(({ keepGoingOnCredits: _, ...row }) =>
    row.accountId !== undefined && keepsGoing(row.accountId)
      ? { ...row, keepGoingOnCredits: true as const }
      : row,
  );
  return { ...snapshot, providers };
}

/** The catalog with the models marked that such an account serves. */
export function markCredits(
  catalog: ModelsCatalogView,
  rows: readonly QuotaProviderView[],
): ModelsCatalogView {
  const marked = new Set(rows.flatMap((row) => (row.keepGoingOnCredits ? row.provider : [])));
  const models = catalog.models.map(({ keepGoingOnCredits: _, ...model }) =>
    marked.has(model.provider) ? { ...model, keepGoingOnCredits: true as const } : model,
  );
  return { ...catalog, models };
}
