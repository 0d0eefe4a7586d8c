/*
 * Turns the records of secrets, their uses and their rules into the short lines that people read.
 * The tables map each stored state, approval or purpose to a message function, called only when a
 * line is built. The two line builders collect optional parts, drop the absent ones and join the
 * rest with a dot, so a missing field leaves no empty gap.
 */
import { formatDateTime } from '../../../../shared/i18n/formats.ts';
import {
  settingsSecretsAnyone,
  settingsSecretsByHand,
  settingsSecretsByPhone,
  settingsSecretsByRead,
  settingsSecretsByRule,
  settingsSecretsBySignIn,
  settingsSecretsCopied,
  settingsSecretsDecisionAllow,
  settingsSecretsDecisionAsk,
  settingsSecretsDecisionNever,
  settingsSecretsKeptForProgram,
  settingsSecretsKeptSignIn,
  settingsSecretsKeptUsageReport,
  settingsSecretsNotRequested,
  settingsSecretsOneRun,
  settingsSecretsRequested,
  settingsSecretsStateCancelled,
  settingsSecretsStateCompleted,
  settingsSecretsStateDenied,
  settingsSecretsStateExecuting,
  settingsSecretsStateInvalidated,
  settingsSecretsStateUnavailable,
  settingsSecretsStateUnknown,
  settingsSecretsStateWaiting,
  settingsSecretsTool,
} from '../../../../shared/i18n/messages.ts';
import type { SecretEntry, SecretHistoryRow, SecretRule } from '../../../../shared/records/secretsView.ts';
import type { ApprovalMethod, UseState } from '../../../../shared/records/secretUse.ts';

/**
 * Typed over the whole of UseState, so a state added there does not compile until it has words
 * here.
 */
const STATES: Readonly<Record<UseState, () => string>> = {
  waiting: settingsSecretsStateWaiting,
  executing: settingsSecretsStateExecuting,
  completed: settingsSecretsStateCompleted,
  denied: settingsSecretsStateDenied,
  invalidated: settingsSecretsStateInvalidated,
  unknown: settingsSecretsStateUnknown,
  unavailable: settingsSecretsStateUnavailable,
  cancelled: settingsSecretsStateCancelled,
};

const APPROVALS: Readonly<Record<ApprovalMethod, () => string>> = {
  local: settingsSecretsByHand,
  remote: settingsSecretsByPhone,
  rule: settingsSecretsByRule,
  'short-read': settingsSecretsByRead,
  'sign-in': settingsSecretsBySignIn,
};

/**
 * Words for what a secret is kept for; secretLine reads it only when keptFor is set.
 */
const KEPT = {
  'sign-in': settingsSecretsKeptSignIn,
  program: settingsSecretsKeptForProgram,
  'usage-report': settingsSecretsKeptUsageReport,
} as const;

export function secretName({ label, environment }: Pick<SecretEntry, 'label' | 'environment'>): string {
  // An empty environment counts as none, so no empty brackets appear: 'NPM' with 'staging' gives
  // 'NPM (staging)', without it plain 'NPM'.
  return environment ? `${label} (${environment})` : label;
}

/** Where a secret comes from, and how often it was asked for. */
export function secretLine(entry: SecretEntry, requests: number): string {
  const { keptFor, broughtFrom, copiedAt } = entry;
  // A kept secret with zero requests says nothing about requests, while any other says it was not
  // requested. The parts tested against undefined count even when falsy, so a copiedAt of 0 would
  // still be told.
  return [
    keptFor && KEPT[keptFor](),
    broughtFrom !== undefined && settingsSecretsTool({ tool: broughtFrom }),
    requests === 0
      ? !keptFor && settingsSecretsNotRequested()
      : settingsSecretsRequested({ count: requests }),
    copiedAt !== undefined && settingsSecretsCopied({ when: formatDateTime(copiedAt) }),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** What became of a use, when, and who allowed it. */
export function lineOfUse({ requestedAt, state, approval, brought }: SecretHistoryRow): string {
  // When a tool brought the secret, its words take the place of the state. The approval is left
  // out when there is none.
  return [
    formatDateTime(requestedAt),
    brought === undefined ? STATES[state]() : settingsSecretsTool({ tool: brought }),
    approval && APPROVALS[approval](),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** What the captain decided about a secret for good, as one sentence. */
export function decisionWords({ effect, operation, note }: SecretRule, name: string): string {
  // An 'allow' is never worded as meant for anyone, even if its operation is absent; it falls
  // through to the note or to one exact run.
  const isAnyRun = operation === undefined && effect !== 'allow';
  // An empty note counts as no note: { effect: 'allow', operation: 'digest' } gives 'Always give
  // NPM to one exact run.'
  const run = isAnyRun ? settingsSecretsAnyone() : note || settingsSecretsOneRun();
  if (effect === 'allow') return settingsSecretsDecisionAllow({ name, run });
  return effect === 'never'
    ? settingsSecretsDecisionNever({ name, run })
    : settingsSecretsDecisionAsk({ name, run });
}
