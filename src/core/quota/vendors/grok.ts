import { quotaGrokNoWindow } from '../../../shared/i18n/messages.ts';
import { asNumber, asRecord, clampPercent } from '../fields.ts';
import type { QuotaHttp } from '../quotaHttp.ts';
import { bearer, outcomeOf, type QuotaCredential, type RowOutcome } from './vendorReading.ts';

const KEY_URL = 'https://api.x.ai/v1/api-key';

/** What stands in the place of a meter where the service doesn't say what is left. */
export const GROK_NO_WINDOW_DETAIL = quotaGrokNoWindow;

/** A key is asked for its credits. No address tells what a subscription has left. */
export async function fetchGrokQuota(http: QuotaHttp, credential: QuotaCredential): Promise<RowOutcome> {
  if (credential.usingOAuth) return notMeasured();
  return outcomeOf(await http(KEY_URL, { headers: bearer(credential) }), creditsWindow);
}

function creditsWindow(json: unknown): RowOutcome {
  const { remaining_credits, credit_limit } = asRecord(json) ?? {};
  const left = asNumber(remaining_credits);
  const limit = asNumber(credit_limit);
  // A limit of nothing says nothing of what is left.
  if (left === undefined || limit === undefined || limit <= 0) return notMeasured();
  const percentRemaining = clampPercent((left / limit) * 100);
  return { status: 'ok', windows: [{ id: 'credits', label: 'credits', percentRemaining }] };
}

function notMeasured(): RowOutcome {
  return { status: 'not_measured', windows: [], detail: GROK_NO_WINDOW_DETAIL() };
}
