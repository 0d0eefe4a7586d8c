import { isAbsolute, join } from 'node:path';
import type { z } from 'zod';
import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import {
  CREWMATE_BROWSER_INPUTS,
  type CrewmateBrowser,
  type CrewmateBrowserInput,
  type CrewmateBrowserOperation,
  type TaskBrowserCommandResult,
} from '../../../shared/browser/crewmateBrowser.ts';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { OutlastingCommands } from '../../axi/outlastingCommands.ts';
import type { ChannelCall } from '../../axi/taskChannel.ts';
import { refusal } from './answers.ts';

/** A shell without a time of its own is told after this that nobody can know. A page's start may take as long as a build. */
const ANSWER_LIMIT_MS = 15 * 60_000;

export type BrowserOps = ReturnType<typeof browserOps>;

/** Serves the browser command of the tasks' shells. */
export function browserOps(forTask: (taskId: string) => CrewmateBrowser) {
  return new OutlastingCommands<TaskBrowserCommandResult>({
    serve: async (call) => {
      // The picture lies in its file, and the shell prints none.
      const { image: _, ...answer } = await answerTo(forTask(call.task), call);
      return answer;
    },
    limitMs: ANSWER_LIMIT_MS,
    tooLong: (command) =>
      `${command} took too long, and whether it was done can't be told from here. ${browserCommand('snapshot')} reads the page as it is.`,
  });
}

async function answerTo(browser: CrewmateBrowser, call: ChannelCall): Promise<TaskBrowserCommandResult> {
  const op = call.op.slice(call.op.indexOf('.') + 1);
  if (!isOperation(op)) return refusal('That is not a browser operation.', 'invalid');
  return run(browser, op, inShell(call));
}

const INPUTS: {
  readonly [Operation in CrewmateBrowserOperation]: z.ZodType<CrewmateBrowserInput<Operation>>;
} = CREWMATE_BROWSER_INPUTS;

async function run<Operation extends CrewmateBrowserOperation>(
  browser: CrewmateBrowser,
  op: Operation,
  input: unknown,
): Promise<TaskBrowserCommandResult> {
  const { data } = INPUTS[op].safeParse(input);
  return data ? browser[op](data) : refusal(malformedWords(input), 'invalid');
}

function malformedWords(input: unknown): string {
  const { action, ref } = isRecord(input) ? input : {};
  return typeof action === 'string' && ref === undefined
    ? `${action} needs the ref of what to ${action}.`
    : 'The browser can not read what that command asks.';
}

function isOperation(op: string): op is CrewmateBrowserOperation {
  return Object.hasOwn(CREWMATE_BROWSER_INPUTS, op);
}

/** What the command named as its shell sees it: a program starts where the shell stood, and files are found from there. */
function inShell({ input, cwd }: ChannelCall): unknown {
  const { start, files } = input;
  return {
    ...input,
    ...(isRecord(start) && { start: { ...start, cwd } }),
    ...(Array.isArray(files) && {
      files: files.map((file) => (typeof file === 'string' && !isAbsolute(file) ? join(cwd, file) : file)),
    }),
  };
}
