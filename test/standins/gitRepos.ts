import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after } from 'node:test';
import { smallShell } from './smallShell.ts';

/**
 * A folder for a test file's repositories, or for those of one test. Git finds the settings of a person there, and none
 * of this computer's.
 */
export function repositoriesFolder(settings = '', t?: { readonly after: (end: () => void) => void }): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ambrovex-git-')));
  const remove = () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  if (t) t.after(remove);
  else after(remove);
  const config = join(folder, 'person.gitconfig');
  writeFileSync(config, `[user]\n\tname = Captain\n\temail = captain@example.test\n${settings}`);
  process.env.GIT_CONFIG_GLOBAL = config;
  process.env.GIT_CONFIG_NOSYSTEM = '1';
  return folder;
}

const UNHINDERED = ['-c', 'core.hooksPath=/dev/null', '-c', 'commit.gpgSign=false'];

/** Runs git as the person does, who gets past their own hooks, and answers what it prints, trimmed. */
export function git(dir: string, ...args: readonly string[]): string {
  return smallShell.run(['git', '-C', dir, ...UNHINDERED, ...args]).trim();
}

/** Begun once for a test file, and copied: four runs of git cost more than the rest of many a test. */
const begun = new Map<string, string>();

/** A repository on "main" with one commit of these files. */
export function repository(
  dir: string,
  files: Readonly<Record<string, string>> = { 'README.md': 'Hello\n' },
) {
  mkdirSync(dir, { recursive: true });
  const { GIT_CONFIG_GLOBAL: config } = process.env;
  const key = JSON.stringify([files, config && readFileSync(config, 'utf8')]);
  const same = readdirSync(dir).length === 0 && begun.get(key);
  if (same) {
    cpSync(same, dir, { recursive: true, verbatimSymlinks: true });
    return dir;
  }
  git(dir, 'init', '-q', '-b', 'main');
  commit(dir, files);
  const copy = mkdtempSync(join(tmpdir(), 'ambrovex-begun-'));
  process.once('exit', () => rmSync(copy, { recursive: true, force: true }));
  cpSync(dir, copy, { recursive: true, verbatimSymlinks: true });
  begun.set(key, copy);
  return dir;
}

/** Writes files and commits them; answers the commit. */
export function commit(
  dir: string,
  files: Readonly<Record<string, string>>,
  subject = 'Change files',
): string {
  for (const [name, content] of Object.entries(files)) write(join(dir, name), content);
  git(dir, 'add', '-A');
  git(dir, 'commit', '-q', '--allow-empty', '-m', subject);
  return git(dir, 'rev-parse', 'HEAD');
}

export function write(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}
