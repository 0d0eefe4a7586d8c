/*
 * Lays out, under one root, the folders that an earlier edition left, for tests that move them: a
 * session, browser storage, git repositories with worktrees, a database and a Claude client's
 * transcript. Several of these hold the old folder's absolute path, each in its own way: a link, a
 * setting, a folder's name, a line of JSON. The paths come back to the test, and moveDeps supplies
 * the rest of what a move needs.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { clientName } from '../../src/core/claude/record/transcripts.ts';
import type { MoveDeps } from '../../src/core/folderMove/folderMove.ts';
import { moveDepsHere } from '../../src/core/folderMove/moveDeps.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { git, repository } from './gitRepos.ts';

/** A computer on which the earlier edition has worked, all within one folder. */
export function earlierEdition(root: string) {
  const at = (...path: readonly string[]) => join(root, ...path);
  // Just the first of the two is filled; the second is where a move leads and isn't made here.
  const [from, to] = [at('config', 'steerwright-3000'), at('config', 'ambrovex')];
  const [project, own] = [at('project'), join(from, 'fleet', 'personal')];
  const copies = { project: join(from, 'worktrees', 'a'), personal: join(from, 'worktrees', 'b') };
  mkdirSync(join(from, 'steerwright', 'sessions'), { recursive: true });
  mkdirSync(join(from, 'Local Storage', 'leveldb'), { recursive: true });
  writeFileSync(join(from, 'Preferences'), '{}');
  writeFileSync(join(from, 'steerwright', 'sessions', 'said.jsonl'), '{"said":"Aye"}\n');
  repository(project);
  repository(own, { 'panel.ts': 'one\n' });
  // Nobody runs them, and a test that moves all of this often would take them along each time.
  for (const repo of [project, own]) rmSync(join(repo, '.git', 'hooks'), { recursive: true, force: true });
  // Git notes a path on both sides of a worktree, so the project outside the old folder points
  // into it too.
  git(project, 'worktree', 'add', '-q', '-b', 'task-a', copies.project);
  git(own, 'worktree', 'add', '-q', '-b', 'task-b', copies.personal);
  writeFileSync(join(copies.project, 'unsaved.txt'), 'not committed yet\n');
  symlinkSync(join(own, 'panel.ts'), join(from, 'fleet', 'shown.ts'));

  const db = openDatabase(from);
  const session = join(from, 'steerwright', 'sessions', 'said.jsonl');
  const write = db.prepare('INSERT INTO settings (key, value) VALUES (?, ?)');
  write.run('session', session);
  // The same path stands once as a whole value and once inside a sentence.
  write.run('places', JSON.stringify({ files: [session], said: `It lies in ${session}` }));
  db.close();

  const claude = at('claude');
  // The folder's name is derived from the path of the working copy, and the talk's second line
  // repeats that path as its cwd.
  const spoken = join(claude, 'projects', clientName(copies.project));
  mkdirSync(spoken, { recursive: true });
  writeFileSync(
    join(spoken, 'talk.jsonl'),
    `{"type":"summary"}\n${JSON.stringify({ cwd: copies.project })}\n`,
  );
  return { from, to, project, copies, claude };
}

/** Plain files are enough to copy and clear; what a test is about it says itself. */
export function moveDeps(claude: string, deps: Partial<MoveDeps> = {}): MoveDeps {
  // What a test passes in deps comes last and wins over these defaults.
  return moveDepsHere({
    ...{ ownWorkRuns: () => false, claudeConfigDir: claude, settle: async () => {} },
    ...deps,
  });
}
