/*
 * Runs real shell scripts through `runProgram` and checks what comes back: output and exit codes,
 * limits, calling off, and the end of the whole app. Scripts write their process numbers into
 * files of one temporary folder, from which the tests learn whom to look for afterwards. All tests
 * share that folder, so each file name may serve only one purpose.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { processAlive } from '../common/liveProcess.ts';
import { bareEnv } from './bareEnv.ts';
import { outputOf, type ProgramRun, runProgram } from './runProgram.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-run-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const PATH = process.env.PATH ?? '';

function shell(script: string, run: Partial<ProgramRun> = {}): ProgramRun {
  return { program: '/bin/sh', args: ['-c', script], env: { PATH }, cwd: folder, ...run };
}

/** Waits for a file that a program writes, and answers the process number in it. */
async function pidIn(name: string): Promise<number> {
  const file = join(folder, name);
  // The shell creates the file before `echo` fills it, so an empty one doesn't count yet.
  while (!existsSync(file) || readFileSync(file, 'utf8') === '') await new Promise(setImmediate);
  return Number(readFileSync(file, 'utf8'));
}

test('a program gets what it is given and answers whole, whatever its exit code', async () => {
  // The input is 400,000 bytes of two-byte characters, so a chunk may end inside one. `HOME` isn't
  // passed on, so only "yes" may appear.
  const answer = await runProgram(
    shell('cat; echo "$GIVEN$HOME" >&2; exit 3', { input: 'ä'.repeat(200_000), env: { PATH, GIVEN: 'yes' } }),
  );
  assert.deepEqual(answer, { code: 3, stdout: 'ä'.repeat(200_000), stderr: 'yes\n' });
  // `true` exits without reading its input, and the broken pipe that follows must not fail the
  // run.
  assert.equal(await outputOf(shell('true', { input: 'x'.repeat(1_000_000) })), '');
  await assert.rejects(outputOf(shell('echo out; echo why >&2; exit 1')), {
    message: 'Command failed: /bin/sh -c echo out; echo why >&2; exit 1\nwhy',
  });
  await assert.rejects(runProgram({ program: join(folder, 'missing'), args: [], env: {} }), {
    code: 'ENOENT',
  });
});

test('what a program leaves running keeps nobody waiting', async () => {
  // `sleep` inherits the output and holds it open, so waiting for that to close would take a
  // minute; the runner stops listening soon after the shell's exit.
  const answer = await runProgram(shell('sleep 60 & echo $!'));
  const left = Number(answer.stdout);
  assert(processAlive(left));
  process.kill(left);
});

test('a program past a limit goes with all that it started, and may clean up first', async () => {
  // Inside the brackets `$$` would still name the outer shell, so a further `sh` writes down its
  // parent's number. The outer shell cleans up on TERM, while the inner one ignores it and goes
  // only by SIGKILL.
  const stubborn = `trap 'touch cleaned; exit' TERM
    (trap '' TERM; echo $$ > /dev/null; sh -c 'echo $PPID > stubborn'; while :; do sleep 1; done) &
    wait`;
  const run = runProgram(shell(stubborn, { limitMs: 1_000 }));
  const stubbornPid = await pidIn('stubborn');
  await assert.rejects(run, { name: 'ProgramLimitError', limit: 'time' });
  assert(existsSync(join(folder, 'cleaned')));
  while (processAlive(stubbornPid)) await new Promise(setImmediate);
  await assert.rejects(runProgram(shell('yes', { outputLimit: 10_000 })), { limit: 'output' });
});

test('a run that is called off ends, before it starts or while it runs', async () => {
  const reason = new Error('not needed');
  const told = { name: 'AbortError', code: 'ABORT_ERR', message: 'The operation was aborted', cause: reason };
  // A signal that was aborted beforehand raises no event any more, so this takes the check ahead
  // of the start.
  await assert.rejects(runProgram(shell('touch started', { signal: AbortSignal.abort(reason) })), told);
  assert(!existsSync(join(folder, 'started')));
  const control = new AbortController();
  // `exec` lets `sleep` take over the shell's number, so the file names the very process that must
  // end.
  const run = runProgram(shell('echo $$ > running; exec sleep 60', { signal: control.signal }));
  const pid = await pidIn('running');
  control.abort(reason);
  await assert.rejects(run, told);
  // No waiting is needed here, since the run is answered only after the program's exit.
  assert(!processAlive(pid));
});

test('a program ends with the app', async () => {
  // The short program loops until the lasting one has written its number, so the app exits while
  // that one surely runs.
  const [lasting, short] = [shell('echo $$ > left; exec sleep 60'), shell('until [ -s left ]; do :; done')];
  const source = `
    import { runProgram } from ${JSON.stringify(import.meta.resolve('./runProgram.ts'))};
    runProgram(${JSON.stringify(lasting)});
    await runProgram(${JSON.stringify(short)});
    process.exit();`;
  execFileSync(process.execPath, ['--input-type=module', '--eval', source]);
  const pid = await pidIn('left');
  while (processAlive(pid)) await new Promise(setImmediate);
});

test('a bare environment has the language and no secrets', () => {
  const env = {
    LANG: 'de_DE.UTF-8',
    LC_TIME: 'C',
    TMP: '/t',
    TMP_TOKEN: 'x',
    OPENAI_API_KEY: 'x',
    HOME: '/h',
  };
  // `TMP_TOKEN` goes although it begins like `TMP`: a shared beginning is not enough there.
  assert.deepEqual(bareEnv(env), { LANG: 'de_DE.UTF-8', LC_TIME: 'C', TMP: '/t' });
});
