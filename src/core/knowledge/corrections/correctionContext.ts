/*
 * Gathers what surrounded a captain's message when it was written: its project and task, the card
 * it answers, or the turn of conversation before it. `contextOf` is the way in and turns a throw
 * from `readContext` into a mark, so its caller gets a context either way. Nothing is stored here;
 * the consumer saves the result along with the words.
 */
import { givenFields } from '../../../shared/common/givenFields.ts';
import { contentOf, parseHtml } from '../../../shared/common/html.ts';
import type { CaptainWords } from '../../cards/captainWords.ts';
import { toldToAgents } from '../../tasks/readerWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CorrectionInput } from './correctionInput.ts';

/** How much of what others said is enough to understand the captain's words. */
const QUOTED_LIMIT = 600;

export interface ContextSources {
  readonly tasks: Pick<TaskService, 'get'> & {
    readonly capture: Pick<TaskService['capture'], 'lastTurn'>;
    readonly projects: Pick<TaskService['projects'], 'forRepo'>;
  };
}

/** What the captain had before them as they wrote. A message is never held up by what can't be read of that. */
export function contextOf(
  said: CaptainWords,
  sources: ContextSources,
  now: number,
): CorrectionInput['context'] {
  try {
    return readContext(said, sources, now);
  } catch (error) {
    console.error('[corrections] What a message was about can not be read:', error);
    return { unavailable: true };
  }
}

function readContext(
  { askId, card, taskId = '' }: CaptainWords,
  { tasks }: ContextSources,
  now: number,
): CorrectionInput['context'] {
  // Without a task id this looks up the empty id. Task, repository and project may each be missing
  // from here on.
  const task = tasks.get(taskId);
  const repoId = task?.repoId ?? '';
  const project = repoId === '' ? undefined : tasks.projects.forRepo(repoId);
  const quoted = (words: string | null | undefined) =>
    words ? toldToAgents(task, words.replace(/\s+/g, ' ').trim(), now, QUOTED_LIMIT) : undefined;
  // The last turn matters only for words that came as an ask and not on a card. Other words fall
  // back on the card or the task's outcome.
  const last = askId === undefined || card ? null : tasks.capture.lastTurn();
  // The message may already be the last turn itself. If the last turn has this `askId`, what came
  // before is its `previous`; if it has another, that turn is what came before.
  const before = last?.askId === askId ? last?.previous : last;
  const reply = before?.reply && 'text' in before.reply ? before.reply : undefined;
  return givenFields({
    project: project && { id: repoId, key: project.key, title: project.name },
    task: task && { id: task.id, key: task.key, title: task.title },
    card: card && quoted(`${card.title}: ${parseHtml(card.body).map(contentOf).join(' ')}`),
    latestReply: before ? (reply?.words ?? reply?.text) : quoted(card ? undefined : task?.outcome),
    earlier: before?.you || undefined,
  });
}
