/*
 * Turns two events of a task's browser into the text its crewmate reads. Each entry pairs the
 * shape of an event's facts with the function that words them, one sentence or instruction to a
 * line. Lines for optional facts fall away when the fact is missing, and a failed start gets its
 * clause from the helper at the end.
 */
import { z } from 'zod';
import { kindWords } from './kindWords.ts';

/** What a crewmate hears of its task's browser. */
export const BROWSER_WORDS = {
  'browser-returned': kindWords(
    {
      site: z.string(),
      /** What the crewmate said that it would do next. */
      after: z.string().optional(),
      /** The captain let it use a sign-in that is kept. */
      saved: z.boolean().optional(),
    },
    ({ site, after, saved }) =>
      [
        `The captain returned control of this task's browser, on ${site}.`,
        saved &&
          `They let you use the sign-in kept on this computer for ${site}. If the site still asks for a sign-in, the kept one has ended: ask the captain again on a card with browser_handoff carrying saved_failed true and browser_sign_in true.`,
        'Read the page before you do anything else. Of what you sent before they took it, the outcome is unknown: never submit, reload or resend it; check where the site lists it.',
        'This is not permission to buy, pay or submit anything that matters: ask on a card first.',
        after &&
          `You said that next you would: ${after} If you asked the captain to pay or to send something, look whether they did it before you go on, and never do it in their place.`,
      ]
        .filter(Boolean)
        .join('\n'),
  ),
  'page-unanswered': kindWords(
    {
      site: z.string(),
      url: z.string(),
      /** How the program failed that should serve it. */
      start: z
        .object({
          command: z.string(),
          exit: z.number().nullish(),
          ranOut: z.boolean().optional(),
          log: z.string(),
        })
        .optional(),
    },
    ({ site, url, start }) =>
      [
        `The captain opened this task's browser, and nothing answered at ${url}.`,
        start
          ? `The start that you kept for it, \`${start.command}\`, ${howItFailed(start)}. What it wrote is in ${start.log}.`
          : `No start is kept that could serve ${site}.`,
        'Mend that, and open the page again with its start, so that the captain finds it there.',
      ].join('\n'),
  ),
};

/**
 * Gives a clause without subject or full stop, because the caller sets it between the command and
 * a full stop. With exit 1 the sentence ends "..., ended with exit code 1 before it answered."
 */
function howItFailed({
  exit,
  ranOut,
}: {
  readonly exit?: number | null | undefined;
  ranOut?: boolean | undefined;
}) {
  // Comes before the exit code, so a start that ran out of time is told that way even when it also
  // carries a code.
  if (ranOut) return 'did not answer within its time and was ended';
  // The loose comparison takes null and undefined alike, while 0 still counts as a code: exit 0
  // reads "ended with exit code 0 before it answered".
  return exit == null ? 'could not be run' : `ended with exit code ${exit} before it answered`;
}
