/*
 * Words what the asker of a secret is told once a use, a request to save or a request to bring
 * secrets changes state. Each kind picks a phrase by its state and sets it into a fixed sentence,
 * so the phrases and the sentence around them have to fit together. Only uses have a builder here:
 * secretUseWake turns a receipt into facts and a key that tells the start of a use from its end.
 */
import { z } from 'zod';
import { USE_STATES, type UseReceipt } from '../../shared/records/secretUse.ts';
import { kindWords } from './kindWords.ts';
import type { OnceWake } from './wake.ts';

/**
 * Each phrase continues 'Your use "x" of a secret' and leaves off its last period, because the
 * exit code and the period are added behind it: completed with code 2 reads "ran, and ended with
 * exit code 2." The Record type demands a phrase for each of USE_STATES.
 */
const ENDS: Readonly<Record<(typeof USE_STATES)[number], string>> = {
  waiting: 'still waits for the user',
  executing: 'was allowed and has started',
  completed: 'ran',
  denied:
    'was refused by the user. Go on without it, or ask them what they prefer. Only if they want it after all, ask again, under another id',
  invalidated:
    'no longer held: what was to run, or the secret, had changed, or the app had started again. Nothing ran. Ask again, under another id, if you still need it',
  unknown:
    'may have happened, and nobody can know. It is never tried again by itself: find out how things stand before you ask for another',
  unavailable: 'could not be offered',
  cancelled: 'was withdrawn',
};

/** What became of a task's uses of secrets, and of what it asked the captain to save or bring. */
export const SECRET_WORDS = {
  'secret-use-ended': kindWords(
    { id: z.string(), state: z.enum(USE_STATES), exitCode: z.number().optional() },
    ({ id, state, exitCode }) =>
      `[secrets] Your use "${id}" of a secret ${ENDS[state]}${exitCode === undefined ? '' : `, and ended with exit code ${exitCode}`}.`,
  ),
  'secret-ask-ended': kindWords(
    { ask: z.string(), state: z.enum(['kept', 'not-kept', 'withdrawn']), why: z.string().optional() },
    ({ ask, state, why }) => {
      const end = {
        kept: 'The user saved what you asked for. List the secrets to see their references',
        'not-kept':
          'The user saved nothing. Do not ask for the same again; go on without it, or ask them what they prefer',
        withdrawn: 'The request was withdrawn',
      }[state];
      // A given reason closes the message as it stands, with no period added; without one the
      // period is added here.
      return `[secrets] Your request "${ask}" ended. ${end}${why === undefined ? '.' : `: ${why}`}`;
    },
  ),
  'secret-bring-ended': kindWords(
    {
      bring: z.string(),
      state: z.enum(['kept', 'not-brought', 'changed', 'failed', 'withdrawn']),
      exitCode: z.number().optional(),
      why: z.string().optional(),
    },
    ({ bring, state, exitCode, why }) => {
      // The exit code shows only in the phrase for "failed". The test is against undefined, so
      // that a code of 0 is still told.
      const end = {
        kept: 'What the user ticked is in Secrets now. List the secrets to see their references',
        'not-brought': 'The user brought nothing. Do not ask for the same again',
        changed:
          'The tool had changed after the user saw the request, so it was not run. Ask again, under another id',
        failed: `The tool failed${exitCode === undefined ? '' : ` with exit code ${exitCode}`}, and nothing was brought`,
        withdrawn: 'The request was withdrawn',
      }[state];
      return `[secrets] Your request "${bring}" to bring secrets ended. ${end}${why === undefined ? '.' : `: ${why}`}`;
    },
  ),
};

/** Told once for each use, also when the app had to start again in between. */
export function secretUseWake(id: string, { request, state, exitCode }: UseReceipt): OnceWake {
  // The key is built on the receipt's request, not on the id that the words show. For request
  // "r1", executing gives "secret-use:r1:began" and completed or denied gives
  // "secret-use:r1:ended", so news of the start doesn't use up the key of the end.
  return {
    facts: { kind: 'secret-use-ended', id, state, ...(exitCode !== undefined && { exitCode }) },
    once: `secret-use:${request}:${state === 'executing' ? 'began' : 'ended'}`,
  };
}
