import { createHash } from 'node:crypto';
import type { ChangeReading } from '../../../shared/records/mergeApproval.ts';
import { git, gitFields, gitRaw } from '../../git/gitProcess.ts';

/**
 * What a version does to the branch that it goes into, path by path. Bringing it up to date leaves a path's digest as it
 * was, unless that touched the lines of the change or those right around them.
 */
export async function readChange(dir: string, onto: string, head: string): Promise<ChangeReading> {
  const base = await git(dir, ['merge-base', onto, head]);
  const between = ['diff-tree', '-r', '--no-renames', '--no-ext-diff', '--no-textconv'];
  const files = changedFiles(await gitFields(dir, [...between, '--raw', '-z', '--no-abbrev', base, head]));
  const patch = await gitRaw(dir, [...between, '-p', base, head]);
  const parts = patch.split(/^diff --git .*\n/m).slice(1);
  const paths: Record<string, string> = {};
  let at = 0;
  for (const { path, modes, blob, isOtherType } of files) {
    // A file that became a link, or the other way round, is told as its end and a new beginning.
    const count = isOtherType ? 2 : 1;
    const lines = parts.slice(at, at + count).flatMap(effectOf);
    at += count;
    // Such a file is compared as a whole: what is shown of it leaves something out.
    const whole = lines.some((line) => line.startsWith('Binary files') || line.includes('\uFFFD'))
      ? blob
      : '';
    paths[path] = createHash('sha256')
      .update([modes, whole, ...lines].join('\n'))
      .digest('hex');
  }
  return { head, base, paths };
}

/** The paths in which two readings differ, in order. */
export function differingPaths(one: ChangeReading, other: ChangeReading): readonly string[] {
  const all = new Set([...Object.keys(one.paths), ...Object.keys(other.paths)]);
  return [...all].filter((path) => one.paths[path] !== other.paths[path]).toSorted();
}

interface ChangedFile {
  readonly path: string;
  readonly modes: string;
  readonly blob: string;
  readonly isOtherType: boolean;
}

function changedFiles(fields: readonly string[]): readonly ChangedFile[] {
  const files: ChangedFile[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [before = '', after = '', , blob = '', status] = (fields[at] ?? '').slice(1).split(' ');
    files.push({
      path: fields[at + 1] ?? '',
      modes: `${before} ${after}`,
      blob,
      isOtherType: status === 'T',
    });
  }
  return files;
}

/** The lines of a file's patch without what only says where the change stands, or in which versions of the file. */
function effectOf(part: string): readonly string[] {
  const lines = part.split('\n');
  const begins = lines.findIndex((line) => line.startsWith('@@'));
  const headings = begins === -1 ? lines : lines.slice(0, begins);
  const hunks = begins === -1 ? [] : lines.slice(begins);
  return [
    ...headings.filter((line) => !/^(index|---|\+\+\+) /.test(line)),
    ...hunks.map((line) => (line.startsWith('@@') ? '@@' : line)),
  ];
}
