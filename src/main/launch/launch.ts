/*
 * Turns the command line into one mode, runs it and hands back its exit code. The code of a mode
 * is loaded only when that mode is chosen, so a short command doesn't pay for the window. Commands
 * that answer in text set the language first and then go through one printing step, while a run
 * and a window are given the program with its watchdog, where that is enabled.
 */
import { armWatchdog, isFreezeRecorderEnabled } from '../../core/freeze/armWatchdog.ts';
import { speakComputerLanguage } from '../computerLanguage.ts';
import { dataFolderOf, type Program, thisProgram } from '../program.ts';
import type { CommandAnswer } from '../run/runStatus.ts';
import { isDataFolderSwitch } from './dataFolder.ts';
import { launchMode } from './launchWords.ts';

/** Does what the command line asks for, and answers the exit code. */
export async function launch(program: Program = thisProgram()): Promise<number> {
  const { args, packaged } = program;
  const mode = launchMode(args, !packaged);
  switch (mode.kind) {
    case 'person-word': {
      const { showPersonWord } = await import('./showPersonWord.ts');
      return showPersonWord(mode.word, args, packaged);
    }
    case 'status': {
      const { runStatusCommand } = await import('../run/runStatus.ts');
      await speakComputerLanguage(packaged);
      // The folder switch has its effect through the program's own arguments, so the command must
      // not meet it as a word of its own.
      const words = mode.words.filter((word) => !isDataFolderSwitch(word));
      return printed(runStatusCommand(words, dataFolderOf(program).dir));
    }
    case 'run': {
      const { runHeadless } = await import('../run/runHeadless.ts');
      return runHeadless(watched(program), mode.words);
    }
    case 'link': {
      const { runLinkCommand } = await import('../link/linkCommand.ts');
      await speakComputerLanguage(packaged);
      const words = mode.words.filter((word) => !isDataFolderSwitch(word));
      // Passes on the whole choice, so the command also learns what named the folder.
      return printed(await runLinkCommand(words, dataFolderOf(program)));
    }
    case 'work': {
      const { workCommand } = await import('../workRun/workCommand.ts');
      return workCommand(program, mode.words);
    }
    case 'reset': {
      const { resetCommand } = await import('../reset/resetCommand.ts');
      await speakComputerLanguage(packaged);
      const words = mode.words.filter((word) => !isDataFolderSwitch(word));
      return printed(await resetCommand(program, words));
    }
    case 'start-at-boot': {
      const { startAtBootCommand } = await import('../startEntry/startAtBootCommand.ts');
      await speakComputerLanguage(packaged);
      return printed(await startAtBootCommand(program, mode.words));
    }
    case 'window': {
      const { launchWindow } = await import('./launchWindow.ts');
      return launchWindow(watched(program));
    }
  }
}

/** The watchdog is there before the app's own code, so that a stall is known however much loads until the first beat. */
function watched(program: Program): Program {
  // When the recorder is off, the program goes on unchanged, without a watchdog.
  return isFreezeRecorderEnabled({ ...program, env: process.env })
    ? { ...program, watchdog: armWatchdog() }
    : program;
}

function printed({ exitCode, stdout, stderr }: CommandAnswer): number {
  process.stdout.write(stdout);
  process.stderr.write(stderr);
  // Returned and not exited with here, since ending the process at once could cut off output that
  // is still being written.
  return exitCode;
}
