/*
 * Reads what a ChatGPT sign-in has left for Codex. The token supplies both the bearer header and
 * the account it speaks for; the accepted answer is then read twice, once for plan and windows and
 * once for credits and saved resets, and the parts are merged into one row. Fields that are absent
 * or of another type are left out instead of failing the read.
 */
import { formatDurationShort } from '../../../shared/common/duration.ts';
import type { QuotaProviderView, QuotaWindowView } from '../../../shared/records/quota.ts';
import { asNumber, asRecord, asString, remainingFromUsedPercent } from '../fields.ts';
import { bearer, outcomeOf, type RowOutcome, type VendorReader } from './vendorReading.ts';

const USAGE_URL = 'https://chatgpt.com/backend-api/wham/usage';

/**
 * Serves both as the name for 18,000 seconds and as the fallback for the first place, so the id
 * stays the same whether or not the answer gives a length.
 */
const SESSION = { id: 'five_hour', label: 'session' } as const;
const WEEK = { id: 'weekly', label: 'weekly' } as const;

/** Plans differ in what comes first, so that a window is named by its length in seconds. */
const NAMES: ReadonlyMap<number, { readonly id: string; readonly label: string }> = new Map([
  [18_000, SESSION],
  [86_400, { id: 'daily', label: 'daily' }],
  [604_800, WEEK],
  [2_592_000, { id: 'monthly', label: 'monthly' }],
]);

export const readCodexUsage: VendorReader = async (http, credential, now) => {
  const answer = await http(USAGE_URL, { headers: codexHeaders(credential.apiKey ?? '') });
  // The callback runs only for a 200 whose body is a record, so the status can be fixed as ok
  // here.
  return outcomeOf(answer, (json) => ({
    status: 'ok',
    ...parseCodexUsage(json, now),
    ...beyondAllowance(json),
  }));
};

/** A sign-in can reach several subscriptions: the one that its token speaks for is named beside it. */
export function codexHeaders(token: string): Readonly<Record<string, string>> {
  const owner = ownerOf(token);
  return { ...bearer({ apiKey: token, usingOAuth: true }), ...(owner && { 'chatgpt-account-id': owner }) };
}

export function parseCodexUsage(json: unknown, now: number): Pick<RowOutcome, 'plan' | 'windows'> {
  const { plan_type, rate_limit } = asRecord(json) ?? {};
  const { primary_window, secondary_window } = asRecord(rate_limit) ?? {};
  const plan = asString(plan_type);
  // The primary window stays ahead of the secondary, and a place that holds null adds nothing to
  // the list.
  return {
    ...(plan !== undefined && { plan }),
    windows: [...windowOf(primary_window, SESSION, now), ...windowOf(secondary_window, WEEK, now)],
  };
}

/** The place names only a window that gives no length. */
function windowOf(
  value: unknown,
  placeName: typeof SESSION | typeof WEEK,
  now: number,
): readonly QuotaWindowView[] {
  const window = asRecord(value);
  if (window === undefined) return [];
  const used = asNumber(window.used_percent);
  // The reset comes as seconds from now, not as a moment: with `now` at 1,800,000,000,000, a value
  // of 518,400 gives 1,800,518,400,000.
  const resetAfter = asNumber(window.reset_after_seconds);
  const windowSeconds = asNumber(window.limit_window_seconds);
  return [
    {
      ...(windowSeconds === undefined ? placeName : nameOf(windowSeconds)),
      ...(used !== undefined && { percentRemaining: remainingFromUsedPercent(used) }),
      ...(resetAfter !== undefined && { resetsAtMs: now + resetAfter * 1000 }),
      ...(windowSeconds !== undefined && { windowSeconds }),
    },
  ];
}

function nameOf(windowSeconds: number): { readonly id: string; readonly label: string } {
  // An unlisted length still gets a stable id of its own: 259,200 seconds becomes `window_259200`,
  // labelled "3d".
  return (
    NAMES.get(windowSeconds) ?? {
      id: `window_${windowSeconds}`,
      label: formatDurationShort(windowSeconds * 1000),
    }
  );
}

/** What the subscription has once its allowance is spent: credits, and resets that were saved up. */
function beyondAllowance(json: unknown): Pick<QuotaProviderView, 'credits' | 'savedResets'> {
  const { credits, rate_limit_reset_credits } = asRecord(json) ?? {};
  const available = asNumber(asRecord(rate_limit_reset_credits)?.available_count);
  const sold = asRecord(credits);
  return {
    ...(sold && { credits: creditsOf(sold) }),
    ...(available !== undefined && { savedResets: { available } }),
  };
}

function creditsOf({
  unlimited,
  has_credits,
  balance,
}: Readonly<Record<string, unknown>>): NonNullable<QuotaProviderView['credits']> {
  // The order decides: unlimited wins even when `has_credits` is true, and a balance is looked at
  // only once `has_credits` is exactly true. Anything but a boolean there ends as unknown.
  if (unlimited === true) return { state: 'unlimited' };
  if (has_credits === false) return { state: 'none' };
  if (has_credits !== true) return { state: 'unknown' };
  const left = asString(balance);
  return left === undefined ? { state: 'available' } : { state: 'balance', balance: left };
}

/** The subscription that a sign-in token speaks for. */
function ownerOf(token: string): string | undefined {
  // The claims are the second dot-separated part of the token, JSON in base64url.
  const [, claims = ''] = token.split('.');
  try {
    const read: unknown = JSON.parse(Buffer.from(claims, 'base64url').toString('utf8'));
    return asString(asRecord(asRecord(read)?.['https://api.openai.com/auth'])?.chatgpt_account_id);
  } catch {
    // A key or a malformed token ends here, so the account header is left out and the request
    // still goes ahead.
    return undefined;
  }
}
