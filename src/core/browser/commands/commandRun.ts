import type { TaskBrowserCommandResult } from '../../../shared/browser/crewmateBrowser.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { orAborted } from '../../common/orAborted.ts';
import { NO_BROWSER } from '../browserWords.ts';
import { isWithCaptain, type OpenBrowser } from '../openBrowser.ts';
import { clip } from '../pageNotices.ts';
import { eyesFor } from '../reading/crewEyes.ts';
import { CommandEndedError, type TaskBrowsers } from '../taskBrowsers.ts';
import { answerOf, refusal } from './answers.ts';
import { RefusedCommand } from './refusedCommand.ts';

/** No command takes longer. */
export const TASK_BROWSER_COMMAND_MS = 30_000;

const WITH_CAPTAIN =
  "The captain has this task's browser now, so the command did not run. You are woken once it is yours again: go on with other work until then, or end your turn.";
const TAKEN =
  "Then the captain took this task's browser, so your command ended there. You are woken once it is yours again.";

/** One command of a crewmate, while it runs. */
export interface RunningCommand {
  /** Aborts once the command may do nothing more. */
  readonly signal: AbortSignal;
  /** Notes what has been done to a page, so that whatever comes after, nobody does it again. */
  readonly done: (words: string) => void;
}

export interface CommandWork {
  readonly taskId: string;
  /** What the browser does, as "did not … within 30 seconds" goes on. */
  readonly doing: string;
  readonly run: (command: RunningCommand) => Promise<TaskBrowserCommandResult>;
}

/**
 * Runs a command in its turn and answers in words, whatever becomes of it. While the captain has the page nothing runs, and
 * what was running as they took it tells only what it had done.
 */
export async function runCommand(
  browsers: TaskBrowsers,
  { taskId, doing, run }: CommandWork,
): Promise<TaskBrowserCommandResult> {
  const isTheirs = () => {
    const browser = browsers.current(taskId);
    return browser !== undefined && isWithCaptain(browser);
  };
  if (isTheirs()) return refusal(WITH_CAPTAIN);
  return browsers.inTurn(taskId, async (ended) => {
    if (isTheirs()) return refusal(WITH_CAPTAIN);
    const late = new AbortController();
    const timer = setTimeout(() => late.abort(new RefusedCommand(lateWords(doing))), TASK_BROWSER_COMMAND_MS);
    const signal = AbortSignal.any([ended, late.signal]);
    let did: string | undefined;
    const command: RunningCommand = {
      signal,
      done: (words) => {
        did = words;
      },
    };
    try {
      return await orAborted(run(command), signal);
    } catch (error) {
      const why = signal.aborted ? signal.reason : error;
      const words =
        why instanceof CommandEndedError
          ? endWords(browsers, taskId, isTheirs())
          : failureWords(why, doing, browsers.current(taskId));
      const done = did === undefined ? [] : [`${did}.`];
      const isRefused = !signal.aborted && why instanceof RefusedCommand;
      if (done.length > 0 && !isRefused) return answerOf({ did: done.join(), shown: [words] });
      return refusal([...done, words].join(' '), why instanceof RefusedCommand ? why.kind : 'refused');
    } finally {
      clearTimeout(timer);
    }
  });
}

/** The task's browser, or why it has none. */
export function browserOf(browsers: TaskBrowsers, taskId: string): OpenBrowser {
  const browser = browsers.current(taskId);
  if (!browser) throw new RefusedCommand(noBrowserWords(browsers, taskId));
  return browser;
}

export function noBrowserWords(browsers: TaskBrowsers, taskId: string): string {
  const stopped = browsers.stopWords(taskId);
  return stopped === undefined ? NO_BROWSER : `This task's browser ${stopped}.`;
}

function endWords(browsers: TaskBrowsers, taskId: string, isTheirs: boolean): string {
  return isTheirs ? TAKEN : noBrowserWords(browsers, taskId);
}

function lateWords(doing: string): string {
  return `The browser did not ${doing} within ${TASK_BROWSER_COMMAND_MS / 1000} seconds.`;
}

function failureWords(why: unknown, doing: string, browser: OpenBrowser | undefined): string {
  if (why instanceof RefusedCommand) return why.message;
  // What the engine says of a failure can name where the captain was, and nobody reads that in the log either.
  const words = clip(browser ? eyesFor(browser).words(errorWords(why)) : errorWords(why));
  console.error(`[browser] A browser could not ${doing}: ${words}`);
  return `The browser could not ${doing}: ${words}`;
}
