import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

const names = z.array(z.string()).readonly();

const held = {
  project: z.string(),
  /** The batch's pull request, as its host labels it. */
  change: z.string(),
  url: z.string().optional(),
  head: z.string(),
  reason: z.enum(['checks', 'merge-way', 'rules']),
  checks: names,
  notRun: names.optional(),
  /** The host's own words. */
  detail: z.string().optional(),
  /** Its changes, by their tasks' keys. */
  members: names,
  /** The key of the task that repairs it. */
  repair: z.string().optional(),
  /** It ends by itself once the host lets the batch in. */
  reread: z.literal(true).optional(),
};
/** How the steerwright answers a held batch. */
const ANSWER = 'app_change "project-batch-answer"';

const earlierSendBack = z.object({ head: z.string(), reason: z.string() });
const sentBack = {
  head: z.string(),
  reason: z.string(),
  change: z.string().optional(),
  failed: names.optional(),
  notRun: names.optional(),
  earlier: z.array(earlierSendBack).readonly().optional(),
  /** The captain's approval that still covers the version, with what it asks of the crewmate. */
  approval: z.string().optional(),
};

const trialFailed = {
  /** The fix's version, the version at which the batch is held, and the one that was tried. */
  head: z.string(),
  held: z.string(),
  trial: z.string(),
  change: z.string().optional(),
  url: z.string().optional(),
  checks: names,
  /** The task of the fix, where its reader answers for the batch and not for the fix. */
  fix: z.string().optional(),
};

/** What becomes of approved changes that go in together. */
export const BATCH_WAKE_WORDS = {
  'batch-held': kindWords(held, (facts) => {
    const {
      project,
      change,
      url,
      head,
      reason,
      checks,
      notRun = [],
      detail,
      members,
      repair,
      reread,
    } = facts;
    const what = {
      checks: `its checks failed: ${checks.join(', ')}`,
      'merge-way':
        detail ?? 'the project allows only squash merges, which would lose the commits of its changes',
      rules: detail ?? 'its host does not let it merge',
    }[reason].replace(/\.$/, '');
    const lines = [
      `${OPERATIONAL} batch ${change} of ${project} is held at ${head}, since ${what}.${url === undefined ? '' : ` ${url}`}`,
      `It carries the changes of ${members.join(', ')}.`,
    ];
    if (notRun.length > 0) lines.push(`These checks never ran to an end: ${notRun.join(', ')}.`);
    if (reread) lines.push('It goes on by itself once that is settled.');
    else if (reason !== 'checks') lines.push(`Once that is settled, have it tried again with ${ANSWER}.`);
    else {
      const who =
        repair === undefined
          ? 'Have one of these crewmates, or a new one,'
          : `${repair} repairs it: have its crewmate`;
      lines.push(
        `${who} find what failed and answer with check_change batch. A failure that has nothing to do with these changes is tried again with ${ANSWER}.`,
      );
    }
    return lines.join(' ');
  }),
  'batch-sent-back': kindWords(sentBack, ({ head, reason, change, failed = [], notRun = [], ...more }) => {
    const { earlier = [], approval } = more;
    const from = change === undefined ? 'its batch' : `batch ${change}`;
    const lines = [`Your change at ${head} was sent back from ${from}: ${reason.replace(/\.$/, '')}.`];
    if (failed.length > 0) lines.push(`The checks of the batch that failed: ${failed.join(', ')}.`);
    if (notRun.length > 0) lines.push(`These never ran to an end: ${notRun.join(', ')}.`);
    for (const before of earlier) lines.push(`It came back before at ${before.head}: ${before.reason}`);
    lines.push(approval ?? 'Mend it, and ask for a fresh approval with show_merge_card.');
    return lines.join(' ');
  }),
  'batch-trial-failed': kindWords(trialFailed, ({ head, held: at, trial, change, url, checks, fix }) => {
    const whose = fix === undefined ? `your fix at ${head}` : `the fix of ${fix} at ${head}`;
    const failed = checks.length === 0 ? '' : `: ${checks.join(', ')}`;
    const where = url === undefined ? '' : ` Read them at ${url}.`;
    const next =
      fix === undefined ? ' Mend it in a new version, whose story you confirm on your branch.' : '';
    return `The checks of ${change ?? 'the held batch'} failed with ${whose}${failed}. It was tried as ${trial}, on top of ${at}.${where}${next}`;
  }),
  'batch-rebuild': kindWords(
    { head: z.string(), batch: z.string(), branch: z.string(), change: z.string(), reason: z.string() },
    ({ head, batch, branch, change, reason }) =>
      `Your approved change at ${head} can't go in as it is, because ${reason}. Build it anew on ${batch}, the version of ${branch} (${change}): fetch that branch, bring yours up on top of it, push, and say with check_change conflictRepair from ${head} what that changed.`,
  ),
};

type Facts<Kind extends keyof typeof BATCH_WAKE_WORDS> = z.infer<(typeof BATCH_WAKE_WORDS)[Kind]['facts']>;

export function batchWake<Kind extends keyof typeof BATCH_WAKE_WORDS>(
  kind: Kind,
  facts: Facts<Kind>,
): TypedWake {
  // Each kind's facts are those of its words.
  return { facts: { kind, ...facts } as TypedWake['facts'] };
}
