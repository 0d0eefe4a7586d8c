import { sqliteCode } from '../core/storage/recordFaults.ts';
import { errorWords } from '../shared/common/errorWords.ts';
import { runFailed } from '../shared/i18n/messages.ts';
import { plainProblem } from '../shared/words/plainProblem.ts';

/** Why the app could not start, as a sentence for the person. */
export function startFailure(error: unknown): string {
  return runFailed({ reason: failureReason(error) });
}

export function failureReason(error: unknown): string {
  const reason = errorWords(error);
  const isSystems = sqliteCode(error) > 0 || reason.includes('ENOSPC');
  return isSystems ? plainProblem(reason) : reason;
}
