import { settingFrom } from '../../shared/common/environment.ts';
import { TICK_PERIOD_MS } from './ticker.ts';

/** The clock's running period: a run from source may name a shorter one, to see a day's work in minutes. */
export function tickPeriodFor(
  packaged: boolean,
  environment: Readonly<Record<string, string | undefined>>,
): number {
  const named = packaged ? undefined : settingFrom(environment, 'TICK_PERIOD_MS');
  if (named === undefined || !/^\d+$/.test(named)) return TICK_PERIOD_MS;
  const period = Number(named);
  return period > 0 && period < TICK_PERIOD_MS ? period : TICK_PERIOD_MS;
}
