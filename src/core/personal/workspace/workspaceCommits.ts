import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { PERSONAL_ID_PATTERN } from '../../../shared/panels/panelId.ts';
import { gitAsApp } from '../../git/appGit.ts';
import { gitFields } from '../../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../../git/naming.ts';

export interface CommitAnswer {
  /** False where nothing had changed. */
  readonly committed: boolean;
}

const SUBJECT_MAX_CHARS = 72;
const NO_WORDS = 'Update the personal workspace';

/** The first line as the subject and the rest as the body; of a line too long for a subject nothing is lost. */
export function splitMessage(text: string): { readonly subject: string; readonly body: string } {
  const whole = text.trim();
  if (whole === '') return { subject: NO_WORDS, body: '' };
  const [first = '', ...others] = whole.split('\n');
  const subject = first.trimEnd();
  if (subject.length <= SUBJECT_MAX_CHARS) return { subject, body: others.join('\n').trim() };
  return { subject: subject.slice(0, SUBJECT_MAX_CHARS), body: whole };
}

/** Commits everything that changed, but for what lies in the folders named last. */
export async function commitWorkspace(
  dir: string,
  message: string,
  rule: NamingRule | null,
  except: readonly string[] = [],
): Promise<CommitAnswer> {
  const { subject, body } = splitMessage(message);
  const paths = ['.', ...except.map((id) => `:(exclude,top,literal)${id}`)];
  await gitAsApp(dir, ['add', '--all', '--', ...paths]);
  return commitPaths(dir, `${namedSubject(subject, rule)}\n\n${body}`, paths);
}

/** The panels with changes that no commit holds yet. It never stands in the way of one. */
export async function changedExtensionIds(dir: string): Promise<readonly string[]> {
  const entries = await gitFields(dir, [
    'status',
    '--porcelain',
    '-z',
    '--no-renames',
    '--untracked-files=all',
  ]);
  const folders = entries.flatMap((entry) => /^..\s([^/]+)\//.exec(entry)?.[1] ?? []);
  return [...new Set(folders)].filter((id) => PERSONAL_ID_PATTERN.test(id)).sort();
}

/**
 * Takes a panel's folder away, in a commit of its own. Where none can be made, or asked for, the folder goes all the same.
 */
export async function removeExtension(
  dir: string,
  id: string,
  subject: string | undefined,
): Promise<CommitAnswer> {
  const folder = join(dir, id);
  try {
    if (subject === undefined) return { committed: false };
    await gitAsApp(dir, ['rm', '-r', '-q', '-f', '--ignore-unmatch', '--', id]);
    await rm(folder, { recursive: true, force: true });
    const answer = await commitPaths(dir, subject, [id]);
    if (!answer.committed) throw new Error('it was never committed');
    return answer;
  } catch (error) {
    const why = errorWords(error);
    console.warn(`personal: removed ${id} without a commit: ${why}`);
    return { committed: false };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Commits what is staged of these paths, whatever else somebody has staged. */
export async function commitPaths(
  dir: string,
  message: string,
  paths: readonly string[],
): Promise<CommitAnswer> {
  const staged = await gitFields(dir, [
    'diff',
    '--cached',
    '--name-only',
    '--no-renames',
    '-z',
    '--',
    ...paths,
  ]);
  if (staged.length === 0) return { committed: false };
  const command = ['commit', '--quiet', '--cleanup=whitespace', '--file=-', '--only', '--', ...paths];
  await gitAsApp(dir, command, { input: message });
  return { committed: true };
}
