import type { AskedPageStart, TaskBrowserCommandResult } from '../../../shared/browser/crewmateBrowser.ts';
import { answersAt, localPortOf } from './localPort.ts';
import type { PageStart, PageStartOutcome, PageStarts } from './pageStarts.ts';
import { startWords } from './startWords.ts';

/** What came of the start that a crewmate gave with its `open`; nothing where the page answered already. */
export interface StartedPage {
  readonly start: PageStart;
  readonly outcome?: PageStartOutcome;
}

/**
 * Keeps the start that a crewmate gives, and runs it unless its page answers already. It may take as long as a build, so it
 * belongs before the task's queue of commands. Answers words where the address needs none.
 */
export async function startBeforeOpen(
  starts: Pick<PageStarts, 'keep' | 'run'>,
  taskId: string,
  url: string,
  { command, cwd, withinSeconds }: AskedPageStart,
): Promise<StartedPage | string> {
  const port = localPortOf(url);
  if (!port) return startWords.notServedHere(url);
  const start = { url, command, folder: cwd, waitMs: withinSeconds * 1000 };
  starts.keep(taskId, start);
  if (await answersAt(port)) return { start };
  return { start, outcome: await starts.run(taskId, start) };
}

/** The browser's answer, with how the start ended where that failed. */
export function startAfterOpen(
  answer: TaskBrowserCommandResult,
  { start, outcome }: StartedPage,
): TaskBrowserCommandResult {
  if (outcome?.kind !== 'failed') return answer;
  const words = startWords.failed(start.command, outcome);
  const { text, refused, body } = answer;
  return {
    ...answer,
    text: `${words}\n${text}`,
    ...(!refused && { body: [words, body].join('\n').trimEnd() }),
  };
}
