import { settingFrom } from '../../../shared/common/environment.ts';
import type { QuotaProviderView, QuotaWindowView } from '../../../shared/records/quota.ts';
import { asNumber, asRecord, asTime, remainingFromUsedPercent } from '../fields.ts';
import { bearer, outcomeOf, type RowOutcome, type VendorReader } from './vendorReading.ts';

const USAGE_URL = 'https://api.anthropic.com/api/oauth/usage';
/** Without it the service takes no sign-in, only keys. */
const SIGN_IN_BETA = { 'anthropic-beta': 'oauth-2025-04-20' };

const FIVE_HOURS = 18_000;
const WEEK = 604_800;

/** The entries that are allowances; others come and go under internal names. */
const WINDOWS = [
  { id: 'five_hour', label: 'session', windowSeconds: FIVE_HOURS },
  { id: 'seven_day', label: 'weekly', windowSeconds: WEEK },
  { id: 'seven_day_opus', label: 'weekly Opus', windowSeconds: WEEK },
  { id: 'seven_day_sonnet', label: 'weekly Sonnet', windowSeconds: WEEK },
] as const;

/** How an allowance window of that name is shown, or nothing for a name that is none. */
export function claudeWindow(id: string | undefined): (typeof WINDOWS)[number] | undefined {
  return WINDOWS.find((window) => window.id === id);
}

export function readClaudeUsage(env: Readonly<Record<string, string | undefined>>): VendorReader {
  return async (http, credential) => {
    const address = settingFrom(env, 'CLAUDE_USAGE_URL') ?? USAGE_URL;
    const answer = await http(address, { headers: { ...bearer(credential), ...SIGN_IN_BETA } });
    return outcomeOf(answer, (json) => ({
      status: 'ok',
      ...parseClaudeUsage(json),
      ...extraUsage(json),
    }));
  };
}

export function parseClaudeUsage(json: unknown): Pick<RowOutcome, 'windows'> {
  const entries = asRecord(json) ?? {};
  return {
    windows: WINDOWS.flatMap((window): readonly QuotaWindowView[] => {
      const entry = asRecord(entries[window.id]);
      if (entry === undefined) return [];
      const used = asNumber(entry.utilization);
      const resetsAtMs = asTime(entry.resets_at);
      return [
        {
          ...window,
          ...(used !== undefined && { percentRemaining: remainingFromUsedPercent(used) }),
          ...(resetsAtMs !== undefined && { resetsAtMs }),
        },
      ];
    }),
  };
}

/** What answers once the allowance is spent, where the person switched that on. */
function extraUsage(json: unknown): Pick<QuotaProviderView, 'credits'> {
  const { is_enabled, utilization } = asRecord(asRecord(json)?.extra_usage) ?? {};
  if (typeof is_enabled !== 'boolean') return {};
  if (!is_enabled) return { credits: { state: 'off' } };
  return { credits: { state: (asNumber(utilization) ?? 0) >= 100 ? 'used_up' : 'on' } };
}
