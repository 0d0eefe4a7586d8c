/*
 * Checks, removes or forgets jobs that outlived their task. Check and remove look the job up in
 * the current list before they build a request, so an unknown id throws. Forget makes its lookup
 * in the offer instead, and gives a card only for a job whose removal is marked as failed.
 */
import { z } from 'zod';
import {
  keptJobForgetAsk,
  keptJobForgetLine,
  keptJobForgetOnlyYou,
  keptJobForgetOpen,
  keptJobNotNow,
} from '../i18n/messages.ts';
import type { KeptJobsView, KeptJobView } from '../records/keptJob.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const kept = { area: 'automation', current: 'amx:automation:kept' } as const;
const value = z.strictObject({ id: z.string().min(1).describe("The kept job's id.") });

export const keptJobActions = {
  'kept-job-check': actionLine({
    ...kept,
    tier: 'judgment',
    line: 'Checks whether a job still runs that outlived its task.',
    change: 'amx:automation:kept-check',
    value,
    toRequest: ({ id }, jobs) => [jobIn(jobs, id).id],
    readValue: told,
    // The answer to the check is read as the job's own view. If it holds no check, the outcome
    // becomes "unreachable", so done has a word to show.
    trailOf: (_args, { label, checked }) => ({ label, outcome: checked?.outcome ?? 'unreachable' }),
    done: ({ label, outcome }) => `checked ${label}: ${outcome}`,
  }),

  'kept-job-remove': actionLine({
    ...kept,
    tier: 'asked',
    line: 'Removes a job that outlived its task, with its files. Where that fails it stays on the list, and says how it went.',
    change: 'amx:automation:kept-remove',
    value,
    toRequest: ({ id }, jobs) => [jobIn(jobs, id).id],
    readValue: told,
    // Whoever keeps the jobs words what came of it.
    trailOf: () => undefined,
    done: () => '',
  }),

  'kept-job-forget': actionLine({
    ...kept,
    tier: 'hands',
    line: 'Offers to take a kept job off the list whose removal did not finish. Nothing is run, and only the captain’s own click does it.',
    change: 'amx:automation:kept-forget',
    value,
    toRequest: ({ id }) => [id],
    readValue: told,
    trailOf: () => undefined,
    done: () => '',
    offer: ({ id }, jobs) => {
      const { label, computerName, removeFailed } = jobIn(jobs, id);
      // A job without a failed removal is turned away, and the error names the action to use
      // first.
      if (!removeFailed) {
        throw new Error(
          `Forget is offered only once a remove did not finish. Use kept-job-remove for ${label}.`,
        );
      }
      // In the card's id, characters other than letters, digits and hyphens become hyphens: a.b:7
      // turns into a-b-7. The arrival item keeps the id unchanged.
      return {
        cardId: `app-kept-job-forget-${id.replaceAll(/[^A-Za-z0-9-]/g, '-')}`,
        title: keptJobForgetAsk({ label }),
        paragraphs: [keptJobForgetLine({ computer: computerName }), keptJobForgetOnlyYou()],
        label: keptJobForgetOpen(),
        decline: keptJobNotNow(),
        arrival: { section: 'automation', item: `kept:${id}` },
      };
    },
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/**
 * Matches the id exactly. The error points to the current value because told lists the ids there.
 */
function jobIn({ jobs }: KeptJobsView, id: string): KeptJobView {
  const job = jobs.find((one) => one.id === id);
  if (job) return job;
  throw new Error(`No kept job ${id}. Its id is in this action's current value.`);
}

/**
 * A check or a failed removal appears only once it is set, and only as its outcome, since
 * spreading undefined adds no field. A removeFailed in this list thus shows which jobs can be
 * offered for forgetting.
 */
function told({ jobs }: KeptJobsView) {
  return jobs.map(({ id, label, computerName, key, checked, removeFailed }) => ({
    ...{ id, label, computer: computerName, task: key },
    ...(checked && { checked: checked.outcome }),
    ...(removeFailed && { removeFailed: removeFailed.outcome }),
  }));
}
