import { problemDiskFull, runFailed } from '../shared/i18n/messages.ts';

/** Why the app could not start, as a sentence for the person. */
export function startFailure(error: unknown): string {
  const reason = error instanceof Error ? error.message : String(error);
  return runFailed({ reason: /ENOSPC|disk is full/.test(reason) ? problemDiskFull() : reason });
}
