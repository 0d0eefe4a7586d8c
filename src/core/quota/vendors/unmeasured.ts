import { quotaNotMeasured } from '../../../shared/i18n/messages.ts';
import type { RowOutcome } from './vendorReading.ts';

/** The row of a provider that publishes no way to ask what is left. */
export function notMeasured(provider: string): RowOutcome {
  return { status: 'not_measured', windows: [], detail: quotaNotMeasured({ provider }) };
}
