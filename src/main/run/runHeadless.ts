/*
 * Starts the app without a window for one command run, keeps it going until something ends it, and
 * answers the exit code. The words, the platform and the data folder are checked first; once the
 * folder is held, the host is put together and handed to the part that starts the core. Stop
 * signals, stop requests in the folder, a replaced program and the host's own requests all feed
 * one shared ending, whose first reason wins. Cleanup then follows a fixed order: watches, core,
 * end note, own display, folder lock.
 */
import { existsSync } from 'node:fs';
import type { HostCapabilities } from '../../core/host.ts';
import { configureSettingsPath } from '../../core/processes/loginPath.ts';
import { resetMarkPath } from '../../core/reset/resetMarkPath.ts';
import { settingFrom } from '../../shared/common/environment.ts';
import { runLinuxOnly, runUnknownWord, runWordWithoutValue } from '../../shared/i18n/messages.ts';
import { speakComputerLanguage } from '../computerLanguage.ts';
import { frameLibIfBuilt } from '../frames/frameLib.ts';
import { dueHandOver } from '../handOver/dueHandOver.ts';
import { linuxHost } from '../host/linuxHost.ts';
import { packageInstaller } from '../installed/askToInstall.ts';
import { INSTALLED_STAMP } from '../installed/places.ts';
import { isDataFolderSwitch } from '../launch/dataFolder.ts';
import { holdDataFolder } from '../launch/folderLock.ts';
import { judgeDataFolder } from '../launch/judgeDataFolder.ts';
import { PAGES_FOLDER } from '../pageFiles.ts';
import { dataFolderOf, hostApp, type Program } from '../program.ts';
import { Shell } from '../shell.ts';
import { startFailure } from '../startFailure.ts';
import { startHome } from '../startHome.ts';
import { onStopSignal } from '../stopSignals.ts';
import { OWN_DISPLAY_SWITCH, startOwnDisplay } from './ownDisplay.ts';
import { watchInstalledBuild } from './programWatch.ts';
import { type RunEnding, runEnding } from './runEnding.ts';
import { runEnvironment } from './runEnvironment.ts';
import { markRunning, type RunEnvironment } from './runRecords.ts';
import { RUN_SETTINGS_EXIT, readRunSettings } from './runSettings.ts';
import { watchRunStop } from './runStop.ts';
import { RUN_WORDS } from './runWords.ts';

const STOP_LOOK_MS = 1_000;
const PROGRAM_LOOK_MS = 10_000;

/** Runs the whole app without a window until something ends it, and answers the exit code. */
export async function runHeadless(program: Program, words: readonly string[]): Promise<number> {
  await speakComputerLanguage(program.packaged);
  const options = runOptions(words);
  if ('refusal' in options) return refuse([options.refusal]);
  if (options.settings !== undefined) {
    const settings = readRunSettings(options.settings, process.cwd());
    // Ends with 78 instead of the usual 1, so a caller can tell bad settings from other refusals.
    if (!settings.ok) return refuse(RUN_WORDS.settings(settings), RUN_SETTINGS_EXIT);
    configureSettingsPath(settings.folders);
  }
  // Asked after the words, so a wrong word or bad settings file is reported on other platforms
  // too.
  if (process.platform !== 'linux') return refuse([runLinuxOnly()]);

  const { dir } = dataFolderOf(program);
  // Made before the slow steps: its promise keeps the first reason, so a stop during the start is
  // still there when `runOn` awaits it.
  const ending = runEnding(console.log);
  // A signal that comes during the start waits for the start to finish.
  onStopSignal(ending.stop);
  if (existsSync(resetMarkPath(dir))) {
    const { resetBeforeStart } = await import('../reset/resetBeforeStart.ts');
    if (!(await resetBeforeStart(program, async () => false))) return 1;
  }
  const move = dueHandOver(program);
  if (move) {
    const stop = new AbortController();
    // A stop asked for while the hand-over is under way aborts it. `ended` has no reject path, so
    // nothing needs catching here.
    void ending.ended.then(() => stop.abort());
    const { tellHandOver } = await import('../handOver/startHandOver.ts');
    const end = await tellHandOver(move, stop.signal);
    // Only 'here' lets this run go on. Otherwise the hand-over's exit code becomes ours, and
    // decides between standard output and error output.
    if (end !== 'here') return end.exitCode === 0 ? say(end.lines) : refuse(end.lines, end.exitCode);
  }
  const { refusal } = await judgeDataFolder(dir);
  if (refusal) return refuse([refusal.title, refusal.message]);
  // From here the folder is ours until `letGo`. The status reader counts a marker only together
  // with this lock, so it has to be held before `runOn` writes one.
  const letGo = holdDataFolder(dir);
  if (letGo === undefined) return refuse(RUN_WORDS.alreadyOpen(dir));
  const ownDisplay =
    !process.env.DISPLAY && program.args.includes(OWN_DISPLAY_SWITCH) ? await startOwnDisplay() : undefined;
  // Without an own display this adds nothing. With one, its variables must be set before the host
  // is made. The flag in the next call still makes the run note 'own' rather than 'session'.
  Object.assign(process.env, ownDisplay?.env);
  const surroundings = runEnvironment(process.platform, process.env, ownDisplay !== undefined);
  const frameLib = frameLibIfBuilt(PAGES_FOLDER);
  const host = {
    ...linuxHost(hostApp(program)),
    // This and `endForUpdate` both end with exit code 75; the reason picks the words and goes into
    // the end note. They stand after the spread, so they win over entries of the same name.
    startAgain: () => ending.endToStartAgain('restart'),
    watchdog: program.watchdog,
    // The start entry, or the starter of a clone, starts the next version once that is there.
    endForUpdate: () => ending.endToStartAgain('updated'),
    ...(frameLib && { frameLib }),
    ...(program.packaged && { packageInstaller: packageInstaller() }),
  };
  // A failed start comes back as a number too, so the display and the lock are released on that
  // path as well. The lock goes last, after the end is noted.
  const exitCode = await runOn(host, ending, surroundings);
  ownDisplay?.end();
  letGo();
  return exitCode;
}

/** The run from its first note in the data folder to its last. */
async function runOn(
  host: HostCapabilities,
  ending: RunEnding,
  surroundings: Promise<RunEnvironment>,
): Promise<number> {
  const { userDataDir: folder } = host.app;
  const run = { pid: process.pid, startedAt: new Date().toISOString() };
  // `surroundings` may still be pending: the marker is written at once without it, and again when
  // it arrives, unless the run has ended by then.
  const noteEnd = markRunning(folder, run, surroundings);
  const shell = new Shell({
    app: host.app,
    headless: true,
    startCore: () => startHome(host),
    tell: () => {},
  });
  try {
    await shell.start();
  } catch (error) {
    const lines = [startFailure(error)];
    // Noted with the same line that goes to the error output, so a later status can show why. A
    // stop that came during the start doesn't matter here: the exit code is 1.
    noteEnd({ reason: 'start-failed', exitCode: 1, lines });
    return refuse(lines);
  }
  const watches = [
    watchRunStop({ folder, run, periodMs: STOP_LOOK_MS, readsAnyStop: false, stop: ending.stop }),
    followProgram(host.app.packaged, () => ending.endToStartAgain('updated')),
  ];
  // Whatever is asked or installed once it says so is heard.
  console.log(RUN_WORDS.started(folder));
  const end = await ending.ended;
  for (const endWatch of watches) endWatch();
  // A failing stop is only reported. If it threw, the end would go unnoted, the marker would stay,
  // and status would later call the run unrecorded.
  await shell.dispose().catch((error) => console.error('[ambrovex] the core did not stop cleanly:', error));
  // For a signal this prints the line its end record holds; an update or restart printed its own
  // lines when it was asked for.
  console.log(RUN_WORDS.stopped());
  noteEnd(end);
  return end.exitCode;
}

/** A run from source has no installed program, unless a file is named that stands for its stamp. */
function followProgram(packaged: boolean, replaced: () => void): () => void {
  if (packaged) return watchInstalledBuild(INSTALLED_STAMP, PROGRAM_LOOK_MS, replaced);
  const named = settingFrom(process.env, 'RUN_PROGRAM');
  // '250' gives 250 ms; a value that is 0 or no number falls back to 10 000 ms.
  const every = Number(settingFrom(process.env, 'RUN_PROGRAM_EVERY_MS')) || PROGRAM_LOOK_MS;
  return named ? watchInstalledBuild(named, every, replaced) : () => {};
}

/**
 * Reads pairs of a word and its value: `--agent x --settings a.json` gives `{ settings: 'a.json'
 * }`. A repeated `--settings` overrides the earlier one. A data folder switch is passed over as a
 * single word.
 */
function runOptions(words: readonly string[]): { readonly settings?: string } | { readonly refusal: string } {
  let settings: string | undefined;
  for (let place = 0; place < words.length; place += 1) {
    const word = words[place] ?? '';
    if (isDataFolderSwitch(word)) continue;
    if (word !== '--settings' && word !== '--agent') return { refusal: runUnknownWord({ word }) };
    // Steps onto the value, which is taken as it stands, even if it starts with dashes; the loop's
    // own step then moves past it.
    place += 1;
    const value = words[place];
    if (value === undefined) return { refusal: runWordWithoutValue({ word }) };
    // The label of the start entry says who started the run, and changes nothing in it.
    if (word === '--settings') settings = value;
  }
  return settings === undefined ? {} : { settings };
}

function say(lines: readonly string[]): number {
  for (const line of lines) console.log(line);
  return 0;
}

function refuse(lines: readonly string[], exitCode = 1): number {
  for (const line of lines) console.error(line);
  return exitCode;
}
