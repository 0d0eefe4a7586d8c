import { z } from 'zod';
import type { ChannelAnswer } from '../../../shared/axi/channel.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { ServesOps } from '../../axi/taskChannel.ts';
import { fenceOutside } from '../../common/fenceOutside.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import { readerFenceLabel } from '../readerRules.ts';
import type { FeedbackHost } from './feedbackHost.ts';
import { withoutHeldFacts } from './heldFacts.ts';

const BODY_MAX = 60_000;
const about = z.string().max(100).optional();
const body = z.string().trim().min(1).max(BODY_MAX);
const reportSchema = z.discriminatedUnion('what', [
  z.object({
    what: z.enum(['problem', 'idea']),
    title: z.string().trim().min(1).max(200),
    body,
    about,
  }),
  z.object({ what: z.literal('comment'), issue: z.int().positive(), body, about }),
]);

const READER = 'This task reads words that strangers can write, so it sends no feedback.';
const GONE = 'Your task is gone, so nothing was kept.';
const NOT_SIGNED_IN =
  "Ambrovex isn't signed in to GitHub, so nothing could be filed. Tell the user to connect it in Settings.";
const WAITS =
  "Kept, and not sent. The app shows it to the user, who submits it or doesn't. End your turn: you hear what came of it.";

/** What a crewmate does with feedback on the app. It can keep a report; only the captain's click files it. */
export function feedbackOps(
  host: FeedbackHost,
  taskOf: () => TaskRecord | undefined,
  now: () => number,
): ServesOps {
  return async ({ op, input, task }): Promise<ChannelAnswer> => {
    switch (op) {
      case 'feedback.facts': {
        const facts = host.diagnostics(about.parse(input.about));
        if ('unknownTask' in facts) return unknown(facts.unknownTask);
        return { data: { repository: host.repository, signedIn: host.signedIn(), ...facts } };
      }
      case 'feedback.search': {
        const asker = taskOf();
        if (asker === undefined || isUnsafeDataReader(asker)) return { text: READER, refused: 'refused' };
        if (!host.signedIn()) return { text: NOT_SIGNED_IN, refused: 'refused' };
        const found = await host.searchIssues(z.string().trim().min(1).max(200).parse(input.text));
        const lines = found.map(({ number, title, state }) => `#${number} (${state}) ${title}`);
        return {
          text: fenceOutside(readerFenceLabel('github'), now(), lines.join('\n') || 'No issue matches.'),
        };
      }
      case 'feedback.report': {
        const { data, error } = reportSchema.safeParse(input);
        if (data === undefined) return { text: z.prettifyError(error), refused: 'invalid' };
        const asker = taskOf();
        if (asker === undefined) return { text: GONE, refused: 'refused' };
        if (isUnsafeDataReader(asker)) return { text: READER, refused: 'refused' };
        if (!host.signedIn()) return { text: NOT_SIGNED_IN, refused: 'refused' };
        return report(host, task, data);
      }
      default:
        return { text: 'That is not a feedback operation.', refused: 'invalid' };
    }
  };
}

async function report(
  host: FeedbackHost,
  taskId: string,
  given: z.infer<typeof reportSchema>,
): Promise<ChannelAnswer> {
  const diagnostics = host.diagnostics(given.about);
  if ('unknownTask' in diagnostics) return unknown(diagnostics.unknownTask);
  const held = await host.held();
  const written = withoutHeldFacts(given.body, held);
  const text = `${written.text}\n\n---\n${diagnostics.facts.map((fact) => `- ${fact}`).join('\n')}`;
  const issues = `/repos/${host.repository}/issues`;
  if (given.what === 'comment') {
    const { what, issue } = given;
    const path = `${issues}/${issue}/comments`;
    const kept = host.keep(taskId, { path, body: JSON.stringify({ body: text }), facts: { what, issue } });
    return { data: { kept, takenOut: written.masked, next: WAITS } };
  }
  const title = withoutHeldFacts(given.title, held);
  const kept = host.keep(taskId, {
    path: issues,
    body: JSON.stringify({ title: title.text, body: text }),
    facts: { what: given.what },
  });
  return { data: { kept, takenOut: [...new Set([...title.masked, ...written.masked])], next: WAITS } };
}

function unknown(taskKey: string): ChannelAnswer {
  return { text: `There is no task "${taskKey}". Check its key, or leave it out.`, refused: 'invalid' };
}
