import { errorWords } from './common/errorWords.ts';
import type { CutOff } from './records/event.ts';

export { CUT_OFF_CLASSES, type CutOff, type CutOffClass } from './records/event.ts';

/** What the Claude Code client typed about one turn. */
export interface ClaudeSignals {
  readonly resultSubtype?: string | undefined;
  readonly isError?: boolean | undefined;
  readonly terminalReason?: string | undefined;
  /** Of the main conversation's own message, never of a subagent's. */
  readonly assistantError?: string | undefined;
  readonly apiErrorStatus?: number | undefined;
  /** Of the latest reading of the plan's windows that came within the turn. */
  readonly rateLimitStatus?: string | undefined;
  readonly resetsAt?: number | undefined;
  readonly overageStatus?: string | undefined;
}

export type ClaudeReading =
  | { readonly kind: 'ok' }
  | { readonly kind: 'turn-failed' }
  | { readonly kind: 'cut-off'; readonly cutOff: CutOff };

const ABORTED: ReadonlySet<string | undefined> = new Set(['aborted_streaming', 'aborted_tools']);
const STILL_SERVED: ReadonlySet<string | undefined> = new Set(['allowed', 'allowed_warning']);

/**
 * Whether a turn answered, failed as turns do, or showed that its account is cut off. It reads typed signals
 * alone: a network's block page can say "Failed to authenticate" too.
 */
export function classifyClaudeSignal(signals: ClaudeSignals): ClaudeReading {
  const { isError, assistantError, apiErrorStatus, rateLimitStatus, overageStatus, resetsAt } = signals;
  if (!isError) return { kind: 'ok' };
  const signInRefused = assistantError === 'authentication_failed' && apiErrorStatus === undefined;
  if (apiErrorStatus === 401 || signInRefused) return { kind: 'cut-off', cutOff: { class: 'signed_out' } };
  if (assistantError === 'oauth_org_not_allowed') return { kind: 'cut-off', cutOff: { class: 'refused' } };
  if (rateLimitStatus === 'rejected' && !STILL_SERVED.has(overageStatus)) {
    const reset = resetsAt === undefined ? {} : { resetsAt };
    return { kind: 'cut-off', cutOff: { class: 'no_headroom', ...reset } };
  }
  return { kind: ABORTED.has(signals.terminalReason) ? 'ok' : 'turn-failed' };
}

/** How providers and the in-process runtime word a missing or refused sign-in. */
const AUTH_FAILURES: readonly RegExp[] = [
  /^(?:error: )?401\b/i,
  /\b(?:http|status(?: code)?:?) 401\b|\bapi error \(401\)/i,
  /\b(?:authentication_error|invalid_api_key|invalid_authentication|token_expired|token_invalidated)\b/i,
  /\b(?:invalid x-api-key|invalid api key|incorrect api key|invalid bearer token)\b/i,
  /^(?:error: )?no api key (?:for|provided for|found for)\b/i,
  /\boauth refresh failed for\b/i,
  /^provider is not configured\b/i,
];

/** Whether the words of a failed turn report a provider's missing or refused sign-in. */
export function isAuthFailureMessage(message: string): boolean {
  return AUTH_FAILURES.some((pattern) => pattern.test(message));
}

const OUT_OF_CREDITS = /^(?:error: )?402\b|\b(?:http|status(?: code)?:?) 402\b|\bapi error \(402\)/i;

/** Whether a refusal says that an account's credits are spent: of the providers only xAI types that, as a 402. */
export function isOutOfCreditsRefusal(providerId: string, message: string): boolean {
  return providerId === 'xai' && OUT_OF_CREDITS.test(message);
}

/** How providers refuse a refresh token, as the in-process runtime words it. */
const LAPSED_REFRESH =
  /\btoken refresh unauthorized\b|\binvalid_grant\b|\brefresh_token_(?:expired|invalidated|reused)\b|(?:^|\()401\b/i;

/** Whether renewing a credential failed because its refresh token has lapsed: only a new sign-in helps then. */
export function isLapsedRefresh(failure: unknown): boolean {
  for (let error = failure; error !== undefined && error !== null; ) {
    const words = errorWords(error);
    if (LAPSED_REFRESH.test(words)) return true;
    error = error instanceof Error ? error.cause : undefined;
  }
  return false;
}
