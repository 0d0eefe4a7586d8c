/*
 * Joins the models that can be served with the readings of their accounts' allowances. Rows are
 * classified into windows, each account is weighed for the model in question, and the account to
 * use first lends its figures to the catalog entry. The same weighing serves a single row outside
 * the catalog. Nothing is stored between calls, and the current time is passed in or taken from
 * the catalog's own timestamp.
 */
import { allowanceSpent, bandOf, compareBandRank } from '../../shared/allowance/bands.ts';
import { scopeSignals } from '../../shared/allowance/signals.ts';
import {
  classifyProviderWindows,
  type ProviderWindows,
  windowsOfModel,
} from '../../shared/allowance/windows.ts';
import { quotaEntryForPiProvider } from '../../shared/modelNames.ts';
import {
  type CatalogModelView,
  type ModelsCatalogView,
  PACES,
  type QuotaProviderView,
  type QuotaSnapshotView,
  type QuotaWindowView,
} from '../../shared/records/quota.ts';

/** A model that a runtime can serve now, as sessions name it. */
export interface ServableModel {
  readonly provider: string;
  readonly id: string;
  readonly name: string;
}

type Left = Omit<CatalogModelView, 'provider' | 'id' | 'label'>;

/**
 * The servable models of the providers whose allowance is read, each with what bounds it. Of several accounts the one
 * counts that would be used first.
 */
export function buildModelsCatalog(
  models: readonly ServableModel[],
  rows: readonly QuotaProviderView[],
  generatedAt: QuotaSnapshotView['generatedAt'],
  now = Date.parse(generatedAt),
): ModelsCatalogView {
  // Signed-out accounts are dropped before grouping, so they can't lend figures to a model.
  // Windows are classified once per row, not once per model.
  const accounts = Map.groupBy(rows.filter(isSignedIn).map(classified), ({ row }) => row.provider);
  return {
    generatedAt,
    models: models.flatMap(({ provider, id, name }) => {
      // Sessions and readings name providers differently; a model whose provider has no quota
      // entry is left out.
      const quotaId = quotaEntryForPiProvider(provider)?.quotaId;
      if (quotaId === undefined) return [];
      const lefts = (accounts.get(quotaId) ?? []).map((account) => leftOf(account, id, now));
      // Without an account the spread adds nothing, and the model is still listed with its name
      // alone.
      return { provider: quotaId, id, label: name, ...lefts.toSorted(usedFirst)[0] };
    }),
  };
}

/** What an account has left for a model, or for any of them. */
export function allowanceOf(row: QuotaProviderView, modelId: string | undefined, now: number): Left {
  // Unlike the catalog, this doesn't filter by sign-in: the caller gets figures for whatever row
  // it passes.
  return leftOf(classified(row), modelId, now);
}

interface ClassifiedRow {
  readonly row: QuotaProviderView;
  readonly windows: ProviderWindows;
}

function isSignedIn({ status }: QuotaProviderView): boolean {
  return status !== 'auth_required';
}

function classified(row: QuotaProviderView): ClassifiedRow {
  return { row, windows: classifyProviderWindows(row.provider, row.windows) };
}

function leftOf({ row, windows }: ClassifiedRow, modelId: string | undefined, now: number): Left {
  const { accountId, measuredAt, keepGoingOnCredits } = row;
  // A window past its reset keeps only its id and label, so its old percentage no longer counts.
  const bounding = (modelId === undefined ? windows.bounding : windowsOfModel(modelId, windows)).map(
    (window) => (hasReset(window, now) ? { id: window.id, label: window.label } : window),
  );
  const signals = scopeSignals({ scope: modelId ?? 'all_models', windows: bounding, nowMs: now });
  const { effectivePercentRemaining, limitingWindowId, spendPriority, runway } = signals;
  const paceStatus = PACES.find((pace) => pace === signals.pace);
  // Undefined when no window limits or the limiting one has been stripped above.
  const resetsAtMs = bounding.find(({ id }) => id === limitingWindowId)?.resetsAtMs;
  // Unknown values are left out as keys rather than set to undefined.
  return {
    ...(effectivePercentRemaining !== undefined && { effectivePercentRemaining }),
    ...(paceStatus && { paceStatus }),
    ...(spendPriority !== undefined && { spendPriority }),
    ...(accountId !== undefined && { accountId }),
    ...(measuredAt !== undefined && { measuredAt }),
    ...(resetsAtMs !== undefined && { resetsAtMs }),
    ...(keepGoingOnCredits && { keepGoingOnCredits }),
    ...(runway.status !== 'unknown' && { runway }),
  };
}

/** What was read before a window's reset says nothing of the one that runs now. */
function hasReset({ resetsAtMs = Number.POSITIVE_INFINITY }: QuotaWindowView, now: number): boolean {
  // A window resetting exactly now counts as reset; one without a time never does.
  return resetsAtMs <= now;
}

/**
 * Accounts with allowance left come first, then the better band rank, then the larger remainder.
 * Each step decides only if the one before gave 0: with 80 and 30 percent left the last yields 30
 * - 80 = -50, so the first goes ahead. An unknown remainder counts as 0.
 */
function usedFirst(one: Left, other: Left): number {
  const rankOf = (left: Left) => ({
    band: bandOf(left),
    spendPriority: left.spendPriority,
    runway: left.runway?.status,
  });
  return (
    Number(allowanceSpent(one)) - Number(allowanceSpent(other)) ||
    compareBandRank(rankOf(one), rankOf(other)) ||
    (other.effectivePercentRemaining ?? 0) - (one.effectivePercentRemaining ?? 0)
  );
}
