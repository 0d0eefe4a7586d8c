import { constants } from 'node:fs';
import { copyFile, link, readdir, readFile, realpath, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { errorCode } from '../common/errorCode.ts';
import { processAlive } from '../common/liveProcess.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { git, gitFields } from './gitProcess.ts';

/** How often, and how long apart, a lock is tried that another program holds. */
const LOCK_TRIES = 100;
const LOCK_PAUSE_MS = 50;
const DRAFT = '.ambrovex-';

/** Each setting with its value. Section and last part of a name are in lower case, as git compares them. */
export type GitSettings = readonly (readonly [name: string, value: string])[];

const queues = new QueuesOfOne<string>();

/** The folder that a repository shares with all of its working copies. */
export async function commonDirOf(dir: string): Promise<string> {
  const own = join(dir, '.git');
  if ((await unlessMissing(stat(own)))?.isDirectory()) return realpath(own);
  return git(dir, ['rev-parse', '--path-format=absolute', '--git-common-dir']);
}

/** The settings that hold in a folder, of the person's every scope. */
export async function settingsOf(dir: string): Promise<GitSettings> {
  return parsed(await gitFields(dir, ['config', '--null', '--list']));
}

/** What a config file itself says. */
export async function settingsIn(file: string): Promise<GitSettings> {
  return parsed(await gitFields(dirname(file), ['config', '--file', file, '--null', '--list']));
}

export function valuesOf(settings: GitSettings, name: string): readonly string[] {
  return settings.flatMap(([other, value]) => (other === name ? [value] : []));
}

/**
 * Changes a repository's own config file, whole or not at all: `edit` works on a copy, which takes the file's place
 * under git's own lock. When another program wrote the file meanwhile, the edit is made again over what it wrote.
 */
export async function editRepoConfig(dir: string, edit: (file: string) => Promise<void>): Promise<void> {
  await whileWritingConfig(dir, async (config) => {
    await clearDeadEdits(config);
    const draft = `${config}${DRAFT}${process.pid}`;
    try {
      for (;;) {
        const before = await readFile(config);
        await copyFile(config, draft);
        await edit(draft);
        if (before.equals(await readFile(draft)) || (await replaced(config, before, draft))) return;
      }
    } finally {
      await rm(draft, { force: true });
    }
  });
}

/** Work that writes a repository's config, one piece at a time: git turns away whoever comes while it is locked. */
export async function whileWritingConfig<Result>(
  dir: string,
  work: (config: string) => Promise<Result>,
): Promise<Result> {
  const config = await realpath(join(await commonDirOf(dir), 'config'));
  return queues.run(config, () => work(config));
}

/** A section as git writes it, to be put behind what a config file holds. */
export function configSection(name: string, subsection: string, entries: GitSettings): string {
  const head = subsection === '' ? name : `${name} ${quoted(subsection)}`;
  return `[${head}]\n${entries.map(([key, value]) => `\t${key} = ${quoted(value)}\n`).join('')}`;
}

function parsed(fields: readonly string[]): GitSettings {
  return fields.map((field) => {
    const end = field.indexOf('\n');
    // A name that stands alone is a yes.
    return end === -1 ? [field, 'true'] : [field.slice(0, end), field.slice(end + 1)];
  });
}

/** Puts the draft in the config's place unless that has changed; git's lock is held for no longer than that takes. */
async function replaced(config: string, before: Buffer, draft: string): Promise<boolean> {
  const lock = `${config}.lock`;
  await takeLock(lock, draft);
  if (before.equals(await readFile(config))) {
    await rename(lock, config);
    return true;
  }
  await rm(lock);
  return false;
}

/** The lock is the draft under a second name, which tells after a crash whose it was. */
async function takeLock(lock: string, draft: string): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    try {
      return await link(draft, lock).catch((error: unknown) => {
        if (errorCode(error) === 'EEXIST') throw error;
        // Not every disk has links.
        return copyFile(draft, lock, constants.COPYFILE_EXCL);
      });
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      if (tries === LOCK_TRIES) {
        const words = `${lock} is in the way. If no git command runs there now, one that was cut short left it: delete it.`;
        throw new Error(words, { cause: error });
      }
      await pause(LOCK_PAUSE_MS);
    }
  }
}

/** An edit that ended with its process may have left its draft, and git's lock with it. */
async function clearDeadEdits(config: string): Promise<void> {
  const prefix = `${basename(config)}${DRAFT}`;
  for (const name of await readdir(dirname(config))) {
    if (!name.startsWith(prefix) || processAlive(Number(name.slice(prefix.length)))) continue;
    const draft = join(dirname(config), name);
    const lock = `${config}.lock`;
    const locked = await unlessMissing(stat(lock));
    if (locked?.ino === (await stat(draft)).ino) await rm(lock);
    await rm(draft);
  }
}

function quoted(text: string): string {
  const escaped = text.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('\t', '\\t');
  return `"${escaped}"`;
}
