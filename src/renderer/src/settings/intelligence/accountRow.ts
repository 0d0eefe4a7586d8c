/*
 * Turns an account and its latest allowance reading into what one row shows: a dot, a line of
 * text, a sign-in offer and meters. It works in three steps: rowKind picks the one condition that
 * matters most, viewOfKind draws that condition, and withHold lays a standing cut-off over the
 * result. The functions keep no state and take the current time as an argument, so a caller can
 * draw the same row again from the same input.
 */
import { paceForWindow } from '../../../../shared/allowance/signals.ts';
import { standingCutOff } from '../../../../shared/allowance/standingCutOff.ts';
import {
  designTryAgain,
  settingsSubscriptionsAccessRefused,
  settingsSubscriptionsFirstRun,
  settingsSubscriptionsHold,
  settingsSubscriptionsHoldSignedOut,
  settingsSubscriptionsNotSignedIn,
  settingsSubscriptionsPaused,
  settingsSubscriptionsReading,
  settingsSubscriptionsRefusing,
  settingsSubscriptionsRefusingState,
  settingsSubscriptionsSignedIn,
  settingsSubscriptionsSignIn,
  settingsSubscriptionsSignInAgain,
  settingsSubscriptionsSignInAgainState,
} from '../../../../shared/i18n/messages.ts';
import { BEDROCK_PROVIDER_ID, CLAUDE_PROVIDER_ID, isSensedProvider } from '../../../../shared/providers.ts';
import type { AccountView } from '../../../../shared/records/account.ts';
import type { QuotaProviderView, QuotaWindowView } from '../../../../shared/records/quota.ts';
import { type QuotaMeterLook, quotaMicroMeterLook } from './quotaMeter.ts';
import { emptyQuotaText } from './quotaVerdict.ts';

export type RowKind =
  | 'auth'
  | 'disconnected'
  | 'no_data'
  | 'no_row'
  | 'paused'
  | 'pending'
  | 'stale'
  | QuotaProviderView['status'];

export interface AccountMeter extends QuotaMeterLook {
  readonly id: string;
  readonly label: string;
}

/** How one account is drawn. */
export interface RowView {
  readonly kind: RowKind;
  readonly stateText: string | undefined;
  readonly stateTone: 'danger' | undefined;
  /** Signing in is offered, under this label. */
  readonly signIn: boolean;
  readonly signInLabel: string;
  readonly dot: 'danger' | 'idle' | 'ok' | 'ring' | 'warn';
  readonly dotLabel: string;
  readonly meters: readonly AccountMeter[];
}

type Account = AccountView;
type Row = QuotaProviderView | undefined;

/**
 * The order of the checks is the rule: the first match wins. A disabled account is 'paused' even
 * if it also needs a new sign-in, and a missing sign-in is told before a missing connection.
 */
export function rowKind(account: Account, row: Row): RowKind {
  const { providerId, enabled, connected, needsReauth, cutOff } = account;
  if (!enabled) return 'paused';
  const isBedrockOut = providerId === BEDROCK_PROVIDER_ID && cutOff?.class === 'signed_out';
  if (row?.status === 'auth_required' || needsReauth || isBedrockOut) return 'auth';
  if (!connected) return 'disconnected';
  // Without a reading, a sensed provider is still waiting for one, while for the others the
  // missing row is the normal state.
  if (!row) return isSensedProvider(providerId) ? 'pending' : 'no_row';
  // Tested before the status, so an old reading whose last attempt failed still shows its meters.
  if (row.stale) return 'stale';
  if (row.status !== 'ok') return row.status;
  return row.windows.length > 0 ? 'ok' : 'no_data';
}

export function rowView(account: Account, row: Row, now: number): RowView {
  return withHold(viewOfKind(rowKind(account, row), account, row, now), account, now);
}

/** What a standing refusal of the sign-in changes. A signed-out one is mended by signing in. */
export function withHold(view: RowView, account: Account, now: number): RowView {
  // Paused and disconnected accounts already say why they don't answer, so a cut-off doesn't
  // overwrite their words.
  const held = account.enabled && account.connected ? standingCutOff(account, now)?.class : undefined;
  if (held === 'refused') {
    const words = {
      dotLabel: settingsSubscriptionsRefusing(),
      stateText: settingsSubscriptionsRefusingState(),
    };
    // A refusal leaves signIn as the view had it, so no sign-in is added for it.
    return { ...view, ...words, dot: 'warn', stateTone: 'danger' };
  }
  if (held !== 'signed_out') return view;
  // An access that Claude Code's settings give is theirs to mend, whatever is signed in to.
  const isGiven = account.providerId === CLAUDE_PROVIDER_ID && account.access !== undefined;
  const words = isGiven
    ? { stateText: settingsSubscriptionsAccessRefused(), signInLabel: designTryAgain() }
    : { stateText: account.detail ?? settingsSubscriptionsHoldSignedOut() };
  return {
    ...view,
    ...words,
    dot: 'warn',
    dotLabel: settingsSubscriptionsHold(),
    stateTone: 'danger',
    signIn: true,
  };
}

function viewOfKind(kind: RowKind, account: Account, row: Row, now: number): RowView {
  const signedIn = settingsSubscriptionsSignedIn();
  // The starting point the cases below change. Meters are filled in only for 'ok' and 'stale', so
  // a rate-limited row has none even if its reading holds windows.
  const plain: RowView = {
    kind,
    stateText: account.detail,
    stateTone: undefined,
    signIn: false,
    signInLabel: settingsSubscriptionsSignIn(),
    dot: 'ok',
    dotLabel: signedIn,
    meters: row && (kind === 'ok' || kind === 'stale') ? metersOf(row, now) : [],
  };
  switch (kind) {
    case 'paused':
      return { ...plain, dot: 'idle', dotLabel: settingsSubscriptionsPaused() };
    case 'disconnected':
      // A Claude account that isn't connected is drawn as a first run, with a ring and no danger
      // tone. Other providers get the signed-out look.
      if (account.providerId === CLAUDE_PROVIDER_ID) {
        const words = {
          stateText: settingsSubscriptionsFirstRun(),
          dotLabel: settingsSubscriptionsNotSignedIn(),
        };
        return { ...plain, ...words, signIn: true, dot: 'ring' };
      }
      return signedOut(plain);
    case 'auth':
      return signedOut(plain);
    case 'pending':
      return { ...plain, dotLabel: settingsSubscriptionsReading({ signedIn }) };
    case 'no_row':
    case 'ok':
    case 'stale':
      return plain;
    default: {
      // The text is taken from the most specific source that has one: the account's detail, then
      // the reading's, then general words for the kind.
      const view = { ...plain, stateText: plain.stateText ?? row?.detail ?? emptyQuotaText(kind) };
      const isProfileOut = kind === 'unavailable' && account.providerId === BEDROCK_PROVIDER_ID;
      return isProfileOut
        ? { ...view, stateTone: 'danger', signIn: true, dot: 'warn', dotLabel: settingsSubscriptionsHold() }
        : view;
    }
  }
}

/**
 * Replaces the state text, so a detail from the account gives way to the call to sign in again.
 */
function signedOut(view: RowView): RowView {
  return {
    ...view,
    stateText: settingsSubscriptionsSignInAgainState(),
    stateTone: 'danger',
    signIn: true,
    dot: 'danger',
    dotLabel: settingsSubscriptionsSignInAgain(),
  };
}

function metersOf({ windows, stale }: QuotaProviderView, now: number): readonly AccountMeter[] {
  // A pace that comes with the window is preferred, and one is worked out only when it is missing.
  // The stale flag belongs to the whole reading, so it goes to each meter.
  return windows.map((window) => ({
    id: window.id,
    label: window.label,
    ...quotaMicroMeterLook({
      percentRemaining: window.percentRemaining,
      pace: window.pace ?? paceForWindow(window, now),
      clockPercent: clockOf(window, now),
      stale,
    }),
  }));
}

function clockOf({ resetsAtMs, windowSeconds }: QuotaWindowView, now: number): number | undefined {
  // No clock without a reset time or a length, as a length of zero would divide by zero. A reset
  // that has passed says nothing about the current window.
  if (resetsAtMs === undefined || !windowSeconds || resetsAtMs <= now) return undefined;
  // Gives the share of the window that has gone by. With 2 hours left of 18000 seconds it is 100 -
  // 7200000 / 18000000 * 100 = 60.
  return 100 - ((resetsAtMs - now) / (windowSeconds * 1000)) * 100;
}
