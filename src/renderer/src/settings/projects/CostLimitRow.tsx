/*
 * Lets a project follow the general cost limit, have an amount of its own or have no limit. The
 * stored limit alone decides which pill is selected, and a new choice goes back through the choose
 * callback. Picking an own amount saves the default at once, and the field to change it appears
 * when that limit comes back as a prop.
 */
import { useState } from 'react';
import {
  settingsProjectsCost,
  settingsProjectsCostAmount,
  settingsProjectsCostFollow,
  settingsProjectsCostFollowLine,
  settingsProjectsCostNone,
  settingsProjectsCostNoneLine,
  settingsProjectsCostOwn,
  settingsProjectsCostOwnLine,
} from '../../../../shared/i18n/messages.ts';
import {
  COST_LIMIT_DEFAULT_USD,
  type CostLimit,
  costLimitSchema,
} from '../../../../shared/records/costLimit.ts';
import { ChoicePills, TextField } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

/**
 * What each pill saves and the line that explains it. The lines are kept as functions and called
 * while rendering, so their words are looked up then and not when the module loads.
 */
const LIMITS = {
  follow: { limit: null, line: settingsProjectsCostFollowLine },
  amount: { limit: { usd: COST_LIMIT_DEFAULT_USD }, line: settingsProjectsCostOwnLine },
  none: { limit: { none: true }, line: settingsProjectsCostNoneLine },
} as const;

export interface CostLimitRowProps {
  readonly limit: CostLimit | null;
  readonly choose: (limit: CostLimit | null) => void;
}

/** What each of a project's tasks may cost before it asks. */
export function CostLimitRow({ limit, choose }: CostLimitRowProps) {
  // Null has to be tested first, since "in" throws on null. A limit without usd is the one that
  // says none.
  const chosen = limit === null ? 'follow' : 'usd' in limit ? 'amount' : 'none';
  return (
    <SettingRow name="cost-limit" title={settingsProjectsCost()} line={LIMITS[chosen].line()}>
      {limit && 'usd' in limit && <Amount usd={limit.usd} choose={choose} />}
      <ChoicePills
        label={settingsProjectsCost()}
        value={chosen}
        options={[
          { id: 'follow', label: settingsProjectsCostFollow() },
          { id: 'amount', label: settingsProjectsCostOwn() },
          { id: 'none', label: settingsProjectsCostNone() },
        ]}
        onChange={(choice) => choose(LIMITS[choice].limit)}
      />
    </SettingRow>
  );
}

/** What is typed counts once it is whole: half of an amount would stop the work that has cost more than that. */
function Amount({ usd, choose }: { readonly usd: number; readonly choose: CostLimitRowProps['choose'] }) {
  // Set only while somebody types; otherwise the field shows the saved amount.
  const [typed, setTyped] = useState<string>();
  // Runs on Enter and on leaving the field. "1,500" becomes 1500, "1,50" becomes 1.5 and
  // "1.234,50" becomes 1234.5. With nothing typed the number is NaN, which isn't a valid amount,
  // so leaving the field after Enter doesn't save again. Text that the schema refuses is dropped,
  // and the saved amount shows once more.
  const take = () => {
    setTyped(undefined);
    // Three digits behind a comma are thousands, two are cents.
    const plain = typed?.replace(/[.,](?=\d{3}(?!\d))/g, '').replace(',', '.');
    const amount = costLimitSchema.safeParse({ usd: Number(plain) });
    if (amount.success) choose(amount.data);
  };
  return (
    <span className="projects-cost">
      <span aria-hidden="true">$</span>
      <TextField
        aria-label={settingsProjectsCostAmount()}
        inputMode="decimal"
        value={typed ?? String(usd)}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={take}
        onKeyDown={({ key }) => key === 'Enter' && take()}
      />
    </span>
  );
}
