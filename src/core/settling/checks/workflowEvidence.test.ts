/*
 * Runs the evidence service against a fake GitHub and a real git working copy, with a real zip as
 * the artifact. The first test follows what can be read and saved, the second what is refused and
 * that a refusal leaves no files behind. Both start from world, which builds its own host, folder
 * and task, so they share no state. Answers are compared as text, because refusals come back as
 * words and not as rejected promises.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { ZipFile } from 'yazl';
import { GitHub } from '../../../../test/standins/github/github.ts';
import { git, repositoriesFolder, repository } from '../../../../test/standins/gitRepos.ts';
import { WEB } from '../../../../test/standins/hostedRepo.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { ZippedArtifact } from '../../forge/files/zippedArtifact.ts';
import { GitHubForge } from '../../forge/github/githubForge.ts';
import { WorkflowEvidenceService } from './workflowEvidence.ts';

repositoriesFolder();

/**
 * The sizes matter to the listing: 10, 0 and 5 bytes. The empty file shows that an entry without
 * content is listed and packed too.
 */
const FILES = { 'report/index.html': '<p>Red</p>', 'report/empty.txt': '', 'other.txt': 'other' };

/** A task with a working copy, in a project whose run 7 left artifact 1. */
async function world(t: TestContext) {
  const github = await GitHub.start(t);
  const web = github.make('acme/web', { members: { ada: 'write' } });
  const archive = new ZipFile();
  for (const [name, text] of Object.entries(FILES)) archive.addBuffer(Buffer.from(text), name);
  archive.end();
  const artifacts = [{ id: 1, name: 'report', archive: await buffer(archive.outputStream) }];
  const jobs = [{ id: 70, name: 'test', conclusion: 'failure', log: 'one\ntwo\nthree' } as const];
  web.runs.push({ id: 7, name: 'CI', headSha: web.tip('main') ?? '', jobs, artifacts });
  // The forge asks for the token through a closure over this variable, so signOut also affects the
  // forge that is already built.
  let token = github.account('ada');
  const location = { kind: 'github', owner: 'acme', name: 'web', dir: '' } as const;
  const forge = new GitHubForge(location, { token: async () => token, onSignInRejected() {} });
  const folder = testFolder(t);
  const copy = repository(join(folder, 'copy'), { a: 'a' });
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  tasks.file('a', { repoId: 'web' });
  tasks.service.placement.setWorkspace('a', { cwd: copy, branch: 'zw/a', repoDir: copy });
  const read: number[] = [];
  const evidence = new WorkflowEvidenceService({
    tasks: tasks.service,
    repoOf: () => WEB,
    forgeOf: () => forge,
    evidenceDir: () => join(folder, 'evidence'),
    // Records the run ids that the service reports.
    runRead: (_taskId, { id }) => read.push(id),
  });
  return {
    ...{ evidence, copy, folder, read },
    signOut: () => {
      token = '';
    },
  };
}

test('a crewmate reads a run, a log, and files of what the run left', async (t) => {
  const { evidence, copy, folder, read } = await world(t);
  assert.match(await evidence.read('a', { runId: 7 }), /\ntest — failure \(job 70\)$/);
  assert.deepEqual(read, [7]);
  // The log has three lines, so a limit of 2 leaves its end: two and three.
  assert.match(await evidence.read('a', { runId: 7, jobId: 70, limit: 2 }), /\ntwo\nthree$/);
  const artifact = { runId: 7, artifactId: 1 };
  const listed = (await evidence.download('a', { ...artifact, list: true })).split('\n');
  // Four lines of heading come before the entries: the artifact, the totals and two lines of help.
  assert.deepEqual(listed.slice(4), ['- 10 report/index.html', '- 0 report/empty.txt', '- 5 other.txt']);

  // Naming the folder report takes both files under it and leaves out other.txt.
  const { path } = JSON.parse(await evidence.download('a', { ...artifact, files: ['report'] }));
  assert.match(path, /^\.ambrovex-artifacts\//);
  // The answered path is relative to the working copy, so it is joined to it before reading.
  const bytes = readFileSync(join(copy, path));
  const saved = await ZippedArtifact.open({
    size: bytes.length,
    bytes: async (start, end) => bytes.subarray(start, end),
  });
  assert.deepEqual(
    saved.files.map(({ name }) => name),
    ['report/index.html', 'report/empty.txt'],
  );
  const whole = JSON.parse(await evidence.download('a', artifact));
  // Both archives have the same artifact name and id, yet the second must not take the place of
  // the first.
  assert.notEqual(whole.path, path);
  // Git reports nothing because the folder of archives holds a .gitignore that ignores everything
  // in it, itself included.
  assert.equal(git(copy, 'status', '--porcelain'), '', 'what was downloaded is no part of the work');
  // A single file goes to the evidence folder under its last name, without the folder report.
  await evidence.download('a', { ...artifact, file: 'report/index.html' });
  assert.equal(readFileSync(join(folder, 'evidence', 'index.html'), 'utf8'), '<p>Red</p>');
});

test('what can not be read is said, and nothing is written', async (t) => {
  const { evidence, copy, folder, signOut } = await world(t);
  const artifact = { runId: 7, artifactId: 1 };
  // The calls all start while this array is built, and the loop then awaits their answers in turn.
  // The requests fail for different reasons: an unknown task, an unknown run, two ways of asking
  // at once, a folder where a file is needed, and repo, which is only the beginning of a folder's
  // name.
  const refused: readonly (readonly [Promise<string>, RegExp])[] = [
    [evidence.read('gone', { runId: 7 }), /no longer available/],
    [
      evidence.download('a', { ...artifact, runId: 8, list: true }),
      /^Cannot read workflow evidence: .*run 8/,
    ],
    [evidence.download('a', { ...artifact, file: 'other.txt', files: ['report'] }), /^Cannot read workflow/],
    [evidence.download('a', { ...artifact, file: 'report/' }), /^Cannot read workflow evidence: no file/],
    [evidence.download('a', { ...artifact, files: ['repo'] }), /None of the named files is in the artifact/],
  ];
  for (const [answer, words] of refused) assert.match(await answer, words);
  // Neither folder was created: the refusals come before the first mkdir.
  assert.deepEqual([existsSync(join(folder, 'evidence')), readdirSync(copy)], [false, ['.git', 'a']]);
  // The link points to the parent of the working copy. The folder then exists, so mkdir succeeds,
  // and it is the check of the path after it that must refuse.
  symlinkSync(folder, join(copy, '.ambrovex-artifacts'));
  assert.match(
    await evidence.download('a', { ...artifact, files: ['report'] }),
    /leads out of the working copy/,
  );
  signOut();
  assert.match(
    await evidence.read('a', { runId: 7 }),
    /^Not signed in to GitHub \(github\.com\)\. Report this/,
  );
});
