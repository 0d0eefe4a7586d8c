/*
 * Lets a crewmate announce something that runs on by itself, in one of two forms: a stop command,
 * or a check and a remove command. The schema leaves all three commands optional, so the bound
 * function decides which combination counts before the delegate hears of it.
 */
import { z } from 'zod';
import { excerpt } from '../../shared/common/cutText.ts';
import { oneLine } from '../../shared/common/oneLine.ts';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText, required } from './fields.ts';

const LABEL_MAX = 80;

export const DECLARE_RUNNING_TOOL = crewmateTool({
  name: 'declare_running',
  label: 'Declare running',
  description:
    'Say what you set up that runs on by itself, before you set it up. Programs that you start end with your task anyway. ' +
    'Not so what the system itself runs for you: a container, a virtual machine, a mounted disk image. Give stop for that. ' +
    "A job that the captain wants to keep beyond your task, such as a backup every night, must be one of the system's own (a systemd user unit or timer, or cron): give check and remove for it. The answer names the folder for its files.",
  parameters: z.object({
    label: required('label').describe('What it is, in a few words that the captain understands.'),
    stop: optionalText.describe(
      'The shell command that stops it, with full paths. It runs as your task closes.',
    ),
    check: optionalText.describe('A shell command that exits with 0 while the job is there.'),
    remove: optionalText.describe('The shell command that removes the job whole.'),
  }),
  // A delegate without onDeclareRunning makes this undefined, so the tool has no function to run.
  bind: ({ onDeclareRunning }) =>
    onDeclareRunning &&
    (async ({ label: words, stop, check, remove }, call) => {
      // It stands in lists, and in what the steerwright is told.
      const label = excerpt(oneLine(words), LABEL_MAX);
      // A blank command counts as left out: optionalText turns check: " " into undefined, so a
      // stop sent beside it still lands here.
      if (stop !== undefined && check === undefined && remove === undefined) {
        return onDeclareRunning({ label, stop }, call);
      }
      // Both are needed: check alone couldn't remove the job, and remove alone couldn't tell
      // whether it is there.
      if (stop === undefined && check !== undefined && remove !== undefined) {
        return onDeclareRunning({ label, check, remove }, call);
      }
      // Reached with no command, with only one of check and remove, or with stop beside either.
      // The delegate hasn't been called by then.
      throw new Error(
        'Give stop for what ends with your task, or check and remove for a job that is to stay.',
      );
    }),
});
