import { useEffect, useState } from 'react';
import type { AutomationList, AutomationSpec } from '../../../../shared/records/automation.ts';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** The captain's rules as they stand now. */
export function useAutomations() {
  const { value, error, refresh } = useSettingSave<AutomationList>(() => ambrovex.automation.list(), {
    follow: (setting) => ambrovex.automation.onChanged(() => void setting.refresh()),
  });
  return { list: value, error, refresh };
}

/** What the home answers about one rule, read again with each change of the rules; null before that. */
export function useOfRule<Value>(ruleId: string, read: (ruleId: string) => Promise<Value>): Value | null {
  const { value } = useSettingSave<Value>(() => read(ruleId), {
    follow: (setting) => ambrovex.automation.onChanged(() => void setting.refresh()),
  });
  return value;
}

/** The next runs of a schedule; null while they are worked out, and for one that isn't whole. */
export function useComingRuns(spec: AutomationSpec | undefined): readonly number[] | null {
  const asked = spec && JSON.stringify(spec);
  const [coming, setComing] = useState<{ readonly of: string; readonly dates: readonly number[] } | null>(
    null,
  );
  useEffect(() => {
    if (asked === undefined) return;
    let isWanted = true;
    const take = (dates: readonly number[]) => isWanted && setComing({ of: asked, dates });
    ambrovex.automation.preview(JSON.parse(asked)).then(
      ({ dates }) => take(dates),
      () => take([]),
    );
    return () => {
      isWanted = false;
    };
  }, [asked]);
  return coming !== null && coming.of === asked ? coming.dates : null;
}
