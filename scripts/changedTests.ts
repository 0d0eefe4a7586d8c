import { execFileSync } from 'node:child_process';
import { type ImportGraph, readImportGraph } from './importGraph.ts';

/** Every test runs on these. */
const FOR_ALL = new Set(['package-lock.json', 'scripts/test.ts', 'scripts/testFileLimit.ts']);

const TEST = /\.test\.ts$/;

/** The tests that can be reached by what differs from main in the clone at `root`, committed or not. */
export function testsOfChange(root: string): readonly string[] {
  const git = (...args: readonly string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8' });
  const lines = (output: string) => output.split('\n').filter((line) => line !== '');
  // Work on the clone's own main differs from the main that it was cloned from. Where there are several, the nearest holds.
  const mains = lines(
    git('for-each-ref', '--format=%(HEAD)%(refname)', 'refs/heads/main', 'refs/remotes/*/main'),
  ).flatMap((line) => (line.startsWith('*') ? [] : [line.trim()]));
  const base = mains.length ? git('merge-base', 'HEAD', ...mains).trim() : 'HEAD';
  const changed = [
    ...lines(git('-c', 'core.quotePath=false', 'diff', '--name-only', '--no-renames', base)),
    ...lines(git('-c', 'core.quotePath=false', 'ls-files', '--others', '--exclude-standard')),
  ];
  return testsReaching(readImportGraph(root, changed), changed);
}

/** A test that starts the app or opens a page reaches all they are made of. */
export function testsReaching(graph: ImportGraph, changed: readonly string[]): readonly string[] {
  const tests = [...graph.keys()].filter((file) => TEST.test(file));
  if (changed.some((file) => FOR_ALL.has(file))) return tests;
  const users = Map.groupBy(
    [...graph].flatMap(([file, leads]) =>
      leads.filter(({ kind }) => kind !== 'type').map(({ target }) => ({ file, target })),
    ),
    ({ target }) => target,
  );
  const touched = new Set(changed);
  for (const file of touched) for (const user of users.get(file) ?? []) touched.add(user.file);
  return tests.filter((file) => touched.has(file));
}
