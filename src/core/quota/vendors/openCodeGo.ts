/*
 * Reads the OpenCode Go allowance from an address that the environment supplies. Without that
 * address nothing is requested and the row is not measured; with it, a refusal for want of a plan
 * is told apart before the shared status handling takes over.
 */
import { settingFrom } from '../../../shared/common/environment.ts';
import { quotaNoPlan } from '../../../shared/i18n/messages.ts';
import type { QuotaWindowView } from '../../../shared/records/quota.ts';
import { asNumber, asRecord, asTime, remainingFromUsedPercent } from '../fields.ts';
import { notMeasured } from './unmeasured.ts';
import { bearer, outcomeOf, type VendorReader } from './vendorReading.ts';

const NAME = 'OpenCode Go';

const WINDOWS = [
  { id: 'rolling', label: 'session' },
  { id: 'weekly', label: 'weekly' },
  { id: 'monthly', label: 'monthly' },
] as const;

/** Its service publishes no address for this, so that one has to be set. */
export function readOpenCodeGoUsage(env: Readonly<Record<string, string | undefined>>): VendorReader {
  return async (http, credential) => {
    const address = settingFrom(env, 'OPENCODE_GO_USAGE_URL');
    if (!address) return notMeasured(NAME);
    const answer = await http(address, { headers: bearer(credential) });
    // This has to come before `outcomeOf`, which would turn any 403 into an unavailable row. A 403
    // with another error type still goes that way.
    if (answer.status === 403 && isWithoutPlan(answer.json)) {
      return { status: 'not_measured', windows: [], detail: quotaNoPlan({ provider: NAME }) };
    }
    return outcomeOf(answer, (json) => ({ status: 'ok', windows: windowsOf(json) }));
  };
}

function isWithoutPlan(json: unknown): boolean {
  return asRecord(asRecord(json)?.error)?.type === 'EntitlementError';
}

function windowsOf(json: unknown): QuotaWindowView[] {
  const usage = asRecord(asRecord(json)?.usage) ?? {};
  // Walking the fixed list keeps the order steady and ignores unknown entries. A missing or null
  // window is dropped, while one without a percent stays, only unmeasured.
  return WINDOWS.flatMap((name) => {
    const window = asRecord(usage[name.id]);
    if (window === undefined) return [];
    const used = asNumber(window.percent);
    const resetsAtMs = asTime(window.resetsAt);
    return {
      ...name,
      ...(used !== undefined && { percentRemaining: remainingFromUsedPercent(used) }),
      ...(resetsAtMs !== undefined && { resetsAtMs }),
    };
  });
}
