import { isAuthFailureMessage, isOutOfCreditsRefusal } from '../../shared/authFailure.ts';
import { CLAUDE_PROVIDER_ID } from '../../shared/providers.ts';
import type { HeldCutOff } from '../../shared/records/account.ts';
import type { CutOff } from '../../shared/records/event.ts';
import type { AccountReader } from './accountReader.ts';

/** A turn that failed, as its session told it. */
export interface FailedTurn {
  readonly error: string;
  readonly cutOff?: CutOff | undefined;
}

/**
 * What a failed turn says of the account that served it; nothing when it merely failed. Claude's client types every
 * refusal, and its words count for nothing. In process a refused sign-in and spent credits come as words alone.
 */
export function cutOffBehind({ error, cutOff }: FailedTurn, providerId: string): CutOff | undefined {
  if (cutOff || providerId === CLAUDE_PROVIDER_ID) return cutOff;
  if (isAuthFailureMessage(error)) return { class: 'signed_out' };
  return isOutOfCreditsRefusal(providerId, error) ? { class: 'no_headroom' } : undefined;
}

/**
 * Records on an account what a turn that failed on it says of it, for whoever owns the turn: the steerwright, a crewmate
 * or a question. Answers the cut-off that holds now, or nothing when the account goes on serving.
 */
export function noteFailedTurn(
  accounts: Pick<AccountReader<unknown>, 'get' | 'noteCutOff' | 'cutOff'>,
  accountId: string,
  failure: FailedTurn,
): HeldCutOff | undefined {
  const seen = cutOffBehind(failure, accounts.get(accountId)?.providerId ?? '');
  if (seen === undefined) return undefined;
  accounts.noteCutOff(accountId, seen);
  return accounts.cutOff(accountId);
}
