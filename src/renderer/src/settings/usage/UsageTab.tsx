/*
 * Draws the usage settings: a period and a unit to choose, the headline figures, a chart by day,
 * and shares by model and by place of work. useUsage reads a summary for the chosen period, and
 * UsageGroup passes it with the unit to Figures, which spreads it over the smaller views. The
 * period lives in this component and causes a new read, while the unit is a stored appearance
 * setting and just redraws the same summary. Wording and ranking come from usageWords.ts, so the
 * views here mostly turn amounts into widths and heights.
 */
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import {
  designTryAgain,
  panelSettingsUsage,
  settingsUsageCacheRead,
  settingsUsageCacheWrite,
  settingsUsageDaily,
  settingsUsageDailyPeak,
  settingsUsageDollars,
  settingsUsageEmpty,
  settingsUsageEmptyLine,
  settingsUsageFoot,
  settingsUsageInput,
  settingsUsageModels,
  settingsUsageOutput,
  settingsUsagePeriod,
  settingsUsageTokens,
  settingsUsageUnit,
  settingsUsageUnread,
  settingsUsageWhere,
} from '../../../../shared/i18n/messages.ts';
import { DEFAULT_USAGE_UNIT } from '../../../../shared/records/appearance.ts';
import { usageValue } from '../../../../shared/records/usageAmount.ts';
import {
  DEFAULT_USAGE_QUERY,
  TOKEN_CATEGORIES,
  type TokenCategory,
  type UsageAmount,
  type UsageQuery,
  type UsageSummary,
} from '../../../../shared/records/usageSummary.ts';
import { Button, ChoicePills, useRestWords } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { isView } from '../../state/home/place.ts';
import { onResync } from '../../state/home/resyncReads.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { UsageConnectionGroup } from './UsageConnectionGroup.tsx';
import {
  amountText,
  milestoneWords,
  modelLine,
  PERIOD_WORDS,
  periodLabel,
  type Readout,
  readouts,
  shortDate,
  tokenCategoryCoverage,
  type UsageUnit,
  whereRows,
} from './usageWords.ts';
import './UsageTab.css';

type Period = UsageQuery['period'];

/** What the steerwright and the crew used, when, and for what. */
export function UsageTab() {
  // The connection group is left out where isView holds for this machine; the figures are shown
  // either way.
  const thisMac = useShellStore((state) => state.thisMac);
  return (
    <>
      <UsageGroup />
      {!isView(thisMac) && <UsageConnectionGroup />}
    </>
  );
}

function UsageGroup() {
  const [period, setPeriod] = useState<Period>(DEFAULT_USAGE_QUERY.period);
  // An appearance without a unit falls back to the default. A change goes through the shell store,
  // and its error comes back by the same key, usageUnit.
  const unit = useShellStore(({ appearance }) => appearance.usageUnit ?? DEFAULT_USAGE_UNIT);
  const unitError = useShellStore(({ appearanceErrors }) => appearanceErrors.usageUnit);
  // The summary may still be that of the period chosen before. The group's line is therefore built
  // from the summary's own query and days, so that it matches the figures and not the pressed
  // pill.
  const { summary, isUnread, read } = useUsage(period);
  return (
    <SettingGroup
      title={panelSettingsUsage()}
      line={summary && summary.total.records > 0 && periodLabel(summary)}
      aside={
        <div className="usage-controls">
          <ChoicePills
            label={settingsUsagePeriod()}
            options={PERIODS.map((id) => ({ id, label: PERIOD_WORDS[id]() }))}
            value={period}
            onChange={setPeriod}
          />
          <ChoicePills<UsageUnit>
            label={settingsUsageUnit()}
            options={[
              { id: 'tokens', label: settingsUsageTokens() },
              { id: 'usd', label: settingsUsageDollars() },
            ]}
            value={unit}
            onChange={(usageUnit) => void shellStore.getState().changeAppearance('usageUnit', { usageUnit })}
          />
          <SettingError error={unitError} surface="usage-unit" />
        </div>
      }
    >
      {isUnread ? (
        <div className="usage-none" role="alert">
          <p>{settingsUsageUnread()}</p>
          <Button onClick={() => void read()}>{designTryAgain()}</Button>
        </div>
      ) : (
        summary && <Figures summary={summary} unit={unit} />
      )}
    </SettingGroup>
  );
}

/**
 * The pills stand in this order, and each id needs its words in PERIOD_WORDS.
 */
const PERIODS: readonly Period[] = ['7d', '30d', 'all'];

function Figures({ summary, unit }: { readonly summary: UsageSummary; readonly unit: UsageUnit }) {
  // This counts what was finished ever, not within the period, so choosing another period need not
  // move the milestone.
  const milestone = milestoneWords(summary.finishedEver);
  // Emptiness goes by records and not by the amount: records without a price or reported tokens
  // still get the full view, with "not available" in place of a figure.
  if (summary.total.records === 0) {
    return (
      <div className="usage-none">
        <strong>{settingsUsageEmpty()}</strong>
        <p>{settingsUsageEmptyLine()}</p>
      </div>
    );
  }
  // The first readout is the one that depends on the unit. It is taken apart from the others
  // because it alone gets the coverage by category, and that only for tokens.
  const [used, ...others] = readouts(summary, unit);
  return (
    <>
      <div className="usage-readouts">
        <ReadoutView {...used} coverage={unit === 'tokens' ? summary.total : undefined} />
        {others.map((readout) => (
          <ReadoutView key={readout.label} {...readout} />
        ))}
      </div>
      <Daily days={summary.days} unit={unit} />
      <Part title={settingsUsageModels()}>
        {summary.models.map((model) => (
          <Line
            key={`${model.provider}/${model.id}`}
            name={model.name}
            note={modelLine(model)}
            amount={model.amount}
            of={summary.total}
            unit={unit}
          />
        ))}
      </Part>
      <Part title={settingsUsageWhere()}>
        {whereRows(summary.where, unit).map(({ id, name, note, amount, kinds }) => (
          <div key={id}>
            <Line name={name} note={note} amount={amount} of={summary.total} unit={unit} />
            {kinds.map((kind) => (
              <Line
                key={kind.id}
                isKind
                name={kind.name}
                amount={kind.amount}
                of={summary.total}
                unit={unit}
              />
            ))}
          </div>
        ))}
      </Part>
      <footer className="usage-foot">
        <strong>{milestone.title}</strong>
        <span>{milestone.note}</span>
        <span>{settingsUsageFoot()}</span>
      </footer>
    </>
  );
}

/**
 * The Record type demands words for every token category, so a new category doesn't compile until
 * it is named here.
 */
const CATEGORY_WORDS: Readonly<Record<TokenCategory, () => string>> = {
  input: settingsUsageInput,
  output: settingsUsageOutput,
  cacheRead: settingsUsageCacheRead,
  cacheWrite: settingsUsageCacheWrite,
};

function ReadoutView({
  label,
  value,
  note,
  coverage,
}: Readout & { readonly coverage?: UsageAmount | undefined }) {
  // Without coverage the hook gets undefined and the readout gets no tabIndex, so plain figures
  // are no extra stops for the Tab key.
  const { trigger, words } = useRestWords<HTMLDivElement>(
    coverage && (
      <span className="usage-coverage">
        {TOKEN_CATEGORIES.map((category) => (
          <span key={category}>
            {CATEGORY_WORDS[category]()}: {tokenCategoryCoverage(coverage, category)}
          </span>
        ))}
      </span>
    ),
  );
  return (
    <div
      {...trigger}
      className="usage-readout"
      // The keyboard has to reach what the pointer can rest on.
      tabIndex={coverage && 0}
    >
      <span>{label}</span>
      <strong>{value}</strong>
      <span>{note}</span>
      {words}
    </div>
  );
}

function Daily({ days, unit }: { readonly days: UsageSummary['days']; readonly unit: UsageUnit }) {
  // A day whose value is unknown counts as 0 here, so it gets a bar without height; its title
  // still says what amountText makes of it.
  const values = days.map(({ amount }) => usageValue(amount, unit) ?? 0);
  // With no days Math.max gives -Infinity, indexOf then gives -1 and peakDay is undefined, which
  // the check below catches.
  const peak = Math.max(...values);
  // Where several days share the peak, indexOf picks the earliest.
  const peakDay = days[values.indexOf(peak)];
  const [first, last] = [days[0], days.at(-1)];
  // A peak of 0 has to stop here, as each height is divided by it. With values 2, 8 and 4 the peak
  // is 8 and the bars are 25%, 100% and 50% high.
  if (!first || !last || !peakDay || peak === 0) return null;
  const label = settingsUsageDailyPeak({ value: amountText(peakDay.amount, unit) });
  return (
    <Part title={settingsUsageDaily()} aside={label}>
      <div className="usage-days" role="img" aria-label={`${settingsUsageDaily()}. ${label}`}>
        {days.map(({ date, amount }, place) => (
          <span key={date} title={`${shortDate(date)}: ${amountText(amount, unit)}`}>
            <i className="usage-day" style={{ height: `${((values[place] ?? 0) / peak) * 100}%` }} />
          </span>
        ))}
      </div>
      <div className="usage-days-ends">
        <span>{shortDate(first.date)}</span>
        <span>{shortDate(last.date)}</span>
      </div>
    </Part>
  );
}

function Part({
  title,
  aside,
  children,
}: {
  readonly title: string;
  readonly aside?: string;
  readonly children: ReactNode;
}) {
  // The aside is drawn only when it has text, so a part without one has just its title in the
  // header.
  return (
    <section className="usage-part">
      <header>
        <h3>{title}</h3>
        {aside && <span>{aside}</span>}
      </header>
      {children}
    </section>
  );
}

/**
 * One row serves models, places and kinds of work; isKind marks the last of these for the styles
 * through data-kind.
 */
interface LineProps {
  readonly name: string;
  readonly note?: string | undefined;
  readonly amount: UsageAmount;
  /** What the amount is a share of. */
  readonly of: UsageAmount;
  readonly unit: UsageUnit;
  readonly isKind?: boolean;
}

function Line({ name, note, amount, of, unit, isKind = false }: LineProps) {
  // The whole is the period's total even for a kind within a project, so bars can be compared
  // across the parts. An amount of 5 in a total of 20 fills 25%. An unknown or zero total is
  // replaced by 1 to avoid a division by zero.
  const share = (usageValue(amount, unit) ?? 0) / (usageValue(of, unit) || 1);
  return (
    <div className="usage-line" data-kind={isKind}>
      <span className="usage-line-name">
        <bdi>{name}</bdi>
        {note && <small>{note}</small>}
      </span>
      <span className="usage-line-share" aria-hidden="true">
        <i className="usage-line-fill" style={{ inlineSize: `${share * 100}%` }} />
      </span>
      <span className="usage-line-value">{amountText(amount, unit)}</span>
    </div>
  );
}

/** The summary of a period; the last one stays until the next has come. */
function useUsage(period: Period) {
  // Summary and isUnread are kept apart: a failed read raises the flag but leaves the earlier
  // summary in place.
  const [summary, setSummary] = useState<UsageSummary>();
  const [isUnread, setUnread] = useState(false);
  // React calls the passed function once, so this tracker stays the same for as long as the
  // component is mounted and sees the reads of all periods.
  const [newest] = useState(newestAnswer);
  const read = useCallback(async () => {
    // This has to come before the await, so that reads are ordered by when they began and not by
    // when they answer.
    const counts = newest.begin();
    // A failure becomes undefined here, so read itself doesn't reject and its callers can drop the
    // promise with void.
    const next = await ambrovex.usage.summary({ ...DEFAULT_USAGE_QUERY, period }).catch(() => undefined);
    // An answer that no longer counts changes nothing. Otherwise a slow read for one period could
    // replace the figures of a period chosen after it.
    if (!counts()) return;
    setUnread(next === undefined);
    if (next) setSummary(next);
  }, [newest, period]);
  // A new period makes a new read function, which runs this effect again: it reads at once and
  // registers the new function for a resync. What onResync returns serves as the effect's cleanup.
  useEffect(() => {
    void read();
    return onResync(read);
  }, [read]);
  return { summary, isUnread, read };
}
