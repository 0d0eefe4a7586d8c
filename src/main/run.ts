/*
 * Runs the core without a window, from its start to a clean stop. runCommand checks the words and
 * the platform, takes the data folder for itself, starts the core on a Linux host and waits for a
 * stop signal; then it gives things back in the reverse order. Each refusal is printed to stderr
 * and answers exit code 1.
 */
import { readFileSync } from 'node:fs';
import { makeOwnerOnlyFolder } from '../core/common/ownerOnlyFile.ts';
import { type Core, startCore } from '../core/index.ts';
import { languageOverride, startLanguage } from '../shared/i18n/language.ts';
import {
  runAlreadyOpen,
  runFailed,
  runLinuxOnly,
  runStarted,
  runStopped,
  runUnknownWord,
} from '../shared/i18n/messages.ts';
import { chooseDataFolder, type DataFolder, isDataFolderSwitch } from './dataFolder.ts';
import { holdDataFolder } from './folderLock.ts';
import { linuxHost } from './host/linuxHost.ts';
import { installMainProcessErrorHandlers } from './processErrors.ts';

/** Runs the whole app without a window until a signal asks it to stop, and answers the exit code. */
export async function runCommand(words: readonly string[]): Promise<number> {
  installMainProcessErrorHandlers();
  const computerLanguage = new Intl.NumberFormat().resolvedOptions().locale;
  // Set before the first refusal, which is already worded in the chosen language.
  startLanguage([computerLanguage], languageOverride(process.env, false));
  const unknown = words.find((word) => !isDataFolderSwitch(word));
  if (unknown !== undefined) return refuse(runUnknownWord({ word: unknown }));
  if (process.platform !== 'linux') return refuse(runLinuxOnly());

  // Listening begins before the folder is taken, so that a first signal during the start can't end
  // the process with the core half open.
  const stopAsked = nextStopSignal();
  const folder = chooseDataFolder(words, process.env);
  // On a first run the folder may not exist yet, and it has to before it can be held.
  makeOwnerOnlyFolder(folder.path);
  const letGo = holdDataFolder(folder.path);
  if (letGo === undefined) return refuse(runAlreadyOpen({ folder: folder.path }));
  let core: Core;
  try {
    core = await startCore(sourceHost(folder), { computerLanguage });
  } catch (error) {
    letGo();
    return refuse(runFailed({ reason: error instanceof Error ? error.message : String(error) }));
  }
  console.log(runStarted({ folder: folder.path }));
  await stopAsked;
  // The core is disposed before the folder is let go; the other way round, another run could open
  // data that is still being closed.
  await core.dispose();
  letGo();
  console.log(runStopped());
  return 0;
}

/** A signal that comes during the start waits for the start to finish. A second one ends the process at once. */
function nextStopSignal(): Promise<void> {
  return new Promise((resolve) => {
    for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => resolve());
  });
}

function sourceHost(folder: DataFolder) {
  const manifest: { readonly version: string } = JSON.parse(
    readFileSync(new URL('../../package.json', import.meta.url), 'utf8'),
  );
  return linuxHost({
    version: manifest.version,
    packaged: false,
    userDataDir: folder.path,
    flavor: 'release',
    sourceOnOwnData: folder.ownData,
  });
}

function refuse(sentence: string): number {
  console.error(sentence);
  return 1;
}
