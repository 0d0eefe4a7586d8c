/*
 * Looks for a Chromium-based browser by listing the paths where one could lie, best first, and
 * taking the first that can be run. placesOf makes the list for each platform and touches no disk;
 * findBrowser puts a browser named in the settings before it, and findChrome narrows it to Google
 * Chrome.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { settingFrom } from '../../../shared/common/environment.ts';

const PROGRAM_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];
/** Its programs are kept from hidden folders, where the app's data usually lies: they are the last choice. */
const SNAP_FOLDER = '/snap/bin';
const MAC_APPS = ['Google Chrome', 'Chromium', 'Microsoft Edge'];
const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The browser whose windows the app uses, or null: the one that `AMBROVEX_BROWSER` names, else an installed one. */
export function findBrowser(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
  isProgram: (path: string) => boolean = isExecutable,
): string | null {
  const named = settingFrom(env, 'BROWSER');
  // A named browser that can't be run gives null rather than another browser.
  if (named) return isProgram(named) ? named : null;
  return placesOf(env, platform).find(isProgram) ?? null;
}

/** The installed Google Chrome alone, or null. */
export function findChrome(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string | null {
  const isChrome = (path: string) => /google[- ]chrome|\\Google\\Chrome\\/i.test(path);
  return placesOf(env, platform).find((path) => isChrome(path) && isExecutable(path)) ?? null;
}

function placesOf(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): readonly string[] {
  if (platform === 'darwin') {
    // The app counts before the folder: Google Chrome in the home folder comes before Chromium in
    // /Applications.
    const folders = ['/Applications', ...(env.HOME ? [`${env.HOME}/Applications`] : [])];
    return MAC_APPS.flatMap((app) => folders.map((folder) => `${folder}/${app}.app/Contents/MacOS/${app}`));
  }
  if (platform === 'win32') {
    // A variable that isn't set drops out, instead of making a path that begins with "undefined".
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA];
    return WINDOWS_PROGRAMS.flatMap((program) =>
      folders.flatMap((folder) => (folder ? [`${folder}\\${program}`] : [])),
    );
  }
  // Empty parts of PATH are left out, as they would give paths relative to the working folder.
  // /usr/bin is tried even when PATH lacks it.
  const folders = [...(env.PATH ?? '').split(delimiter).filter(Boolean), '/usr/bin'];
  const own = folders.filter((folder) => folder !== SNAP_FOLDER);
  // Every name is tried in the ordinary folders before the first one in the snap folder, so
  // /usr/bin/chromium-browser wins over /snap/bin/chromium.
  return [own, [SNAP_FOLDER]].flatMap((among) =>
    PROGRAM_NAMES.flatMap((name) => among.map((folder) => join(folder, name))),
  );
}

function isExecutable(path: string): boolean {
  try {
    // Throws when the file is missing or may not be run; on Windows, X_OK checks only that it
    // exists.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
