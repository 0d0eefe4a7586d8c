/*
 * Runs a crewmate against a real git worktree and a scripted model server. `task` builds the
 * folders, the repository with its one commit and the `models.json` entry, all before a home is
 * opened on them. One test follows a single session through an edit, a steer and a background job.
 * The other kills a whole program in the middle of a turn, then opens the same data folder twice
 * to compare what each start reports as interrupted.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { startCrewHome } from './standins/crewmateProgram.ts';
import { ModelServer } from './standins/modelServer.ts';

const bash = (command: string) => ({ calls: [{ name: 'bash', args: { command } }] });

/** A data folder, a task's worktree on a branch of its own, and the model that its crewmate talks to. */
async function task(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'crewmate-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const [data, project, worktree] = ['data', 'project', 'worktree'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  // The name and address go in with each call, so that the commit works on a machine where git has
  // no identity set.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.com', ...args], {
      encoding: 'utf8',
    });
  git('init', '-q', '-b', 'main', project);
  writeFileSync(join(project, 'greeting.txt'), 'Hello, wrold.\n');
  git('-C', project, 'add', '.');
  git('-C', project, 'commit', '-q', '-m', 'Greet');
  // A branch can only be taken from an existing commit, so this has to follow the commit above.
  git('-C', project, 'worktree', 'add', '-q', '-b', 'task/t1', worktree);
  const server = await ModelServer.start();
  t.after(() => server.close());
  const client = {
    baseUrl: `${server.url}/v1`,
    apiKey: 'k',
    api: 'openai-completions',
    models: [{ id: 'm1' }],
  };
  mkdirSync(data);
  writeFileSync(join(data, 'models.json'), JSON.stringify({ providers: { standin: client } }));
  return { data, worktree, server, git };
}

test('a crewmate edits its worktree, is steered while a tool runs, and is woken by a long command', async (t) => {
  const { data, worktree, server, git } = await task(t);
  const home = await startCrewHome(data, worktree);
  t.after(home.stop);
  assert.deepEqual(home.interrupted, []);
  const session = await home.openCrewmate();
  const woken = Promise.withResolvers<void>();
  session.subscribe((event) => {
    // Waits for the last scripted words and not for just any closed turn, because the prompt's own
    // turn closes first, with 'Checks run.'.
    if (event.type === 'turn_closed' && event.text === 'All checked.') woken.resolve();
    // The edit also starts a tool, but only bash sends the steer, so the words arrive while the
    // command is blocked.
    if (event.type === 'tool_start' && event.toolName === 'bash') void session.steer('keep the comma');
  });
  const edits = [{ oldText: 'wrold', newText: 'world' }];
  // Used up in order, one answer for each request. `cat done` blocks on the empty pipe, so the
  // command cannot end before the test opens that pipe. Three answers serve the prompt, and the
  // fourth is left for the turn that the finished job starts.
  server.answer(
    { calls: [{ name: 'edit', args: { path: 'greeting.txt', edits } }] },
    bash('mkfifo done; cat done; echo checked'),
    'Checks run.',
    'All checked.',
  );
  await session.prompt('fix the greeting and check it');
  // The diff ends in a newline, so the last piece of the split is empty and the one before it is
  // the last changed line.
  assert.equal(git('-C', worktree, 'diff', '--unified=0').split('\n').at(-2), '+Hello, world.');
  // The newest request is now the one that got 'Checks run.', and its last two turns are the
  // tool's result and then the steer.
  const [job, steer] = server.requests.at(-1)?.turns.slice(-2) ?? [];
  assert.match(
    job?.text ?? '',
    /^Still running as background job .*you will receive the result when it exits/,
  );
  assert.deepEqual(steer, { role: 'user', text: 'keep the comma' });
  // Opening the pipe for writing and closing it again gives `cat` its end of file, so the job goes
  // on to `echo checked` and exits with 0.
  writeFileSync(join(worktree, 'done'), '');
  await woken.promise;
  assert.match(
    server.requests.at(-1)?.turns.at(-1)?.text ?? '',
    /^\[job\] mkfifo.*\(exit code 0\)\nchecked$/,
  );
});

test('a job that a killed process left behind is reported once by the next start', async (t) => {
  const { data, worktree, server } = await task(t);
  const command = 'echo $$ > job.pid; sleep 60';
  const told = Promise.withResolvers<void>();
  // This second request comes once the bash call has handed back a result, while `sleep 60` still
  // runs. The promise stays pending, so the turn is open when the program is killed.
  server.answer(bash(command), () => {
    told.resolve();
    return new Promise(() => {});
  });
  const program = fileURLToPath(new URL('standins/crewmateProgram.ts', import.meta.url));
  const home = spawn(process.execPath, [program, data, worktree], { stdio: 'inherit' });
  await told.promise;
  home.kill('SIGKILL');
  await once(home, 'exit');
  assert(existsSync(join(worktree, 'job.pid')));
  // The minus sign addresses the whole process group led by the shell, so `sleep` goes with it.
  // The job has to be ended here because it outlived the program that started it.
  process.kill(-Number(readFileSync(join(worktree, 'job.pid'), 'utf8')), 'SIGKILL');
  // The first start reports the job and the second reports nothing. The id is dropped before
  // comparing, since the test cannot know it beforehand.
  for (const expected of [[{ ownerId: 't1', command, stoppedByQuit: false }], []]) {
    const next = await startCrewHome(data, worktree);
    assert.deepEqual(
      next.interrupted.map(({ id: _, ...job }) => job),
      expected,
    );
    await next.stop();
  }
});
