/*
 * Turns usage summaries into the words, figures and ranked rows that the usage tab shows. Each
 * amount is resolved by usageValue for the chosen unit, where null means unknown; amountText words
 * that as not available, and the sort puts it last. The readouts and coverage texts also say how
 * many records stand behind a figure, so a partial sum isn't taken for a whole one. Everything
 * here is computed from the arguments and the current language, with no state kept between calls.
 */
import {
  currentLanguage,
  formatDate,
  formatDollars,
  formatNumber,
  languageFormatTag,
} from '../../../../shared/i18n/language.ts';
import {
  settingsUsageCoverage,
  settingsUsageCoverageMissing,
  settingsUsageEmpty,
  settingsUsageEstimate,
  settingsUsageEstimateKnown,
  settingsUsageFinished,
  settingsUsageFinishedNote,
  settingsUsageInputOutputCache,
  settingsUsageKindChore,
  settingsUsageKindFix,
  settingsUsageKindImplement,
  settingsUsageKindOperation,
  settingsUsageKindOther,
  settingsUsageKindPlan,
  settingsUsageKindReproduce,
  settingsUsageKindResearch,
  settingsUsageKindRetrieval,
  settingsUsageKindReview,
  settingsUsageLocalDates,
  settingsUsageMilestone,
  settingsUsageMilestoneDone,
  settingsUsageMilestoneFirst,
  settingsUsageMilestoneNext,
  settingsUsageMilestoneNone,
  settingsUsageMilestoneNote,
  settingsUsageMilestoneReached,
  settingsUsageModelRecorded,
  settingsUsageModelsNote,
  settingsUsageModelsRecorded,
  settingsUsageModelsUsed,
  settingsUsageNotAvailable,
  settingsUsageOther,
  settingsUsageOtherNote,
  settingsUsagePeriodAll,
  settingsUsagePeriodMonth,
  settingsUsagePeriodWeek,
  settingsUsagePriced,
  settingsUsageProjectGone,
  settingsUsageReportedOnly,
  settingsUsageSince,
  settingsUsageSteerwright,
  settingsUsageSteerwrightNote,
  settingsUsageTokensRecorded,
} from '../../../../shared/i18n/messages.ts';
import { usageValue } from '../../../../shared/records/usageAmount.ts';
import {
  TOKEN_CATEGORIES,
  type TokenCategory,
  type UsageAmount,
  type UsageQuery,
  type UsageSummary,
  type UsageWhere,
} from '../../../../shared/records/usageSummary.ts';

export type UsageUnit = 'tokens' | 'usd';

/**
 * All three texts are ready to show: numbers are already formatted for the current language.
 */
export interface Readout {
  readonly label: string;
  readonly value: string;
  readonly note: string;
}

export const PERIOD_WORDS: Readonly<Record<UsageQuery['period'], () => string>> = {
  '7d': settingsUsagePeriodWeek,
  '30d': settingsUsagePeriodMonth,
  all: settingsUsagePeriodAll,
};

/** The days that a summary covers. */
export function periodLabel({ query, days }: Pick<UsageSummary, 'days' | 'query'>): string {
  // The days have to come in ascending order, as the ends of the list are taken for the first and
  // last date.
  const [first, last] = [days[0], days.at(-1)];
  // A summary without days has no range to name, whatever its period is.
  if (!first || !last) return settingsUsageEmpty();
  if (query.period === 'all') return settingsUsageSince({ date: shortDate(first.date) });
  return settingsUsageLocalDates({ first: shortDate(first.date), last: shortDate(last.date) });
}

/** The three figures over everything else. */
export function readouts(
  { total, finished, models }: Pick<UsageSummary, 'finished' | 'models' | 'total'>,
  unit: UsageUnit,
): readonly [Readout, Readout, Readout] {
  // One model with a recorded attribution is enough to change the label for the whole count.
  const isLoose = models.some(({ attribution }) => attribution === 'recorded');
  return [
    unit === 'usd' ? dollarReadout(total) : tokenReadout(total),
    { label: settingsUsageFinished(), value: formatNumber(finished), note: settingsUsageFinishedNote() },
    {
      label: isLoose ? settingsUsageModelsRecorded() : settingsUsageModelsUsed(),
      value: formatNumber(models.length),
      note: settingsUsageModelsNote(),
    },
  ];
}

/** An amount as one figure. */
export function amountText(amount: UsageAmount, unit: UsageUnit): string {
  const value = usageValue(amount, unit);
  // Null is the unknown amount and is kept apart from 0, which is a real figure and gets
  // formatted.
  if (value === null) return settingsUsageNotAvailable();
  return unit === 'usd' ? formatDollars(value) : compact(value);
}

export function modelLine({
  providerName,
  attribution,
}: Pick<UsageSummary['models'][number], 'attribution' | 'providerName'>): string {
  return attribution ? settingsUsageModelRecorded({ provider: providerName }) : providerName;
}

/** How many records reported a category of tokens. */
export function tokenCategoryCoverage(
  { records, tokenReported }: Pick<UsageAmount, 'records'> & Partial<Pick<UsageAmount, 'tokenReported'>>,
  category: TokenCategory,
): string {
  // An amount may come without any report counts. That differs from a count of 0, which reads as 0
  // of the records.
  if (tokenReported === undefined) return settingsUsageCoverageMissing();
  return settingsUsageCoverage({
    count: formatNumber(tokenReported[category]),
    records: formatNumber(records),
  });
}

/**
 * Kinds are rows without kinds of their own, so the nesting ends at one level.
 */
export interface WhereRow {
  readonly id: string;
  readonly name: string;
  readonly note?: string;
  readonly amount: UsageAmount;
  readonly kinds: readonly Omit<WhereRow, 'kinds'>[];
}

/**
 * Keyed by plain strings, since a kind may be one that this table doesn't know. Such a kind is
 * still shown, under the words for other work.
 */
const KIND_WORDS: Readonly<Record<string, () => string>> = {
  chore: settingsUsageKindChore,
  fix: settingsUsageKindFix,
  implement: settingsUsageKindImplement,
  operation: settingsUsageKindOperation,
  plan: settingsUsageKindPlan,
  reproduce: settingsUsageKindReproduce,
  research: settingsUsageKindResearch,
  retrieval: settingsUsageKindRetrieval,
  review: settingsUsageKindReview,
};

/** Where the work went, the most first. */
export function whereRows(
  { steerwright, projects, other }: UsageWhere,
  unit: UsageUnit,
  withSteerwright = false,
): readonly WhereRow[] {
  // The view uses these ids as list keys, so at most one project may be null, and within a project
  // at most one kind. A null kind looks up the empty string, finds no words and is named as other
  // task work.
  const rows: WhereRow[] = projects.map(({ project, amount, kinds }) => ({
    id: project?.id ?? 'unavailable',
    name: project?.name ?? settingsUsageProjectGone(),
    amount,
    kinds: kinds
      .map((one) => ({
        id: one.kind ?? 'other',
        name: (KIND_WORDS[one.kind ?? ''] ?? settingsUsageKindOther)(),
        amount: one.amount,
      }))
      .toSorted(byAmount(unit)),
  }));
  // The steerwright's row is dropped while it has no records, unless the caller asks for it, in
  // which case it stands there with an empty amount.
  if (withSteerwright || steerwright.records > 0) {
    const words = { name: settingsUsageSteerwright(), note: settingsUsageSteerwrightNote() };
    rows.push({ id: 'steerwright', ...words, amount: steerwright, kinds: [] });
  }
  if (other.records > 0) {
    const words = { name: settingsUsageOther(), note: settingsUsageOtherNote() };
    rows.push({ id: 'other-work', ...words, amount: other, kinds: [] });
  }
  // The rows are sorted after all are gathered, so the steerwright and other work take their rank
  // among the projects and aren't fixed at the end.
  return rows.toSorted(byAmount(unit));
}

/**
 * These have to stay in ascending order: the search below takes the first larger one, and the last
 * entry counts as the highest.
 */
const MILESTONES = [1, 10, 25, 50] as const;

export function milestoneWords(finishedEver: number): { readonly title: string; readonly note: string } {
  // The comparison is strict, so a milestone just reached gives way to the one after it: 10
  // finished tasks lead to 25. With 62 nothing larger is found, and the words say that 50 is
  // reached.
  const next = MILESTONES.find((milestone) => milestone > finishedEver);
  const finished =
    finishedEver === 0 ? settingsUsageMilestoneNone() : settingsUsageMilestoneDone({ count: finishedEver });
  const where =
    next === undefined
      ? settingsUsageMilestoneReached({ count: formatNumber(MILESTONES.at(-1) ?? 0) })
      : finishedEver === 0
        ? settingsUsageMilestoneFirst({ count: formatNumber(next) })
        : settingsUsageMilestoneNext({ count: formatNumber(next) });
  return { title: settingsUsageMilestone({ finished, where }), note: settingsUsageMilestoneNote() };
}

function tokenReadout(total: UsageAmount): Readout {
  // The sum is whole only if every category was reported by every record. With 45 records and
  // cacheRead reported by 3, the note speaks of reported categories only.
  const isWhole = TOKEN_CATEGORIES.every((category) => total.tokenReported[category] === total.records);
  return {
    label: settingsUsageTokensRecorded(),
    value: amountText(total, 'tokens'),
    note: isWhole ? settingsUsageInputOutputCache() : settingsUsageReportedOnly(),
  };
}

function dollarReadout(total: UsageAmount): Readout {
  const { priced, records } = total;
  // The label for a known part needs some but not all records priced, such as 33 of 45. With none
  // or all of them priced the plain label is used, and the note still gives the count.
  const isPart = priced > 0 && priced < records;
  return {
    label: isPart ? settingsUsageEstimateKnown() : settingsUsageEstimate(),
    value: amountText(total, 'usd'),
    note: settingsUsagePriced({ count: formatNumber(priced), records: formatNumber(records) }),
  };
}

/**
 * Larger amounts come first. Unknown ones count as -1 and so fall below a real 0. Equal amounts
 * give a difference of 0, which passes on to the names: two rows with 5 tokens stand in the
 * alphabetical order of the current language.
 */
function byAmount(unit: UsageUnit) {
  return (one: Omit<WhereRow, 'kinds'>, other: Omit<WhereRow, 'kinds'>) =>
    (usageValue(other.amount, unit) ?? -1) - (usageValue(one.amount, unit) ?? -1) ||
    one.name.localeCompare(other.name, locale());
}

/** A calendar date of the record, such as "2026-03-04", is a day here and no moment of another time zone. */
export function shortDate(date: string): string {
  // A date with a time but no zone is read as local time, while a bare date is read as UTC and
  // would show the day before in zones west of it. Noon also keeps clear of clock changes around
  // midnight.
  return formatDate(new Date(`${date}T12:00`).getTime(), { month: 'short', day: 'numeric' });
}

/**
 * Shortens to at most two decimals, so 17,260,000 becomes 17.26M in English.
 */
function compact(value: number): string {
  return new Intl.NumberFormat(locale(), { notation: 'compact', maximumFractionDigits: 2 }).format(value);
}

function locale(): string {
  return languageFormatTag(currentLanguage());
}
