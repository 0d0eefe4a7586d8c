/*
 * Runs page starts with real shells, sockets and files, since what they promise concerns processes
 * and ports. Each test gets a temporary folder and a free port of its own, and what it started is
 * stopped after it. Whether a program runs is judged from outside, by whether its port takes
 * connections.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { freePort } from '../../../../test/standins/freePort.ts';
import { AgentPrograms } from '../../processes/agentPrograms.ts';
import { answersAt, localPortOf, ownerOfPort } from './localPort.ts';
import { PageStarts } from './pageStarts.ts';

/** Serves the port after a moment, as a development server does. */
const SERVES = `"${process.execPath}" -e 'require("http").createServer((_, r) => r.end("hello")).listen(PORT, "127.0.0.1")'`;

async function startsHere(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'page-starts-'));
  const programs = new AgentPrograms();
  const options = {
    folder,
    programs,
    shellOf: () => ({ env: { OF_TASK: 'yes' }, path: [] }),
    onStarting: () => {},
  };
  const starts = new PageStarts(options);
  t.after(() => starts.close());
  const port = await freePort();
  const url = `http://localhost:${port}/shop`;
  // Only the first PORT is replaced, so a command can hold the server once.
  const start = (command: string, waitMs = 20_000) => ({
    ...{ url, folder, waitMs },
    command: command.replace('PORT', String(port)),
  });
  const answers = () => answersAt({ host: 'localhost', port });
  return { folder, programs, options, starts, port, url, start, answers };
}

// A second `PageStarts` over the same folder plays the restart: it knows only what the first wrote
// to disk. Origins are compared, so `/cart?x=1` finds the start of `/shop`, while port 1 finds
// none.
test('a task keeps its newest start over a restart, for the address that it serves', async (t) => {
  const { folder, options, starts, url, start } = await startsHere(t);
  starts.keep('t', start('first'));
  starts.keep('t', start('second'));
  const later = new PageStarts(options);
  assert.equal(later.kept('t', `${url}/cart?x=1`)?.command, 'second');
  assert.equal(later.kept('t', 'http://localhost:1/'), undefined);
  assert.equal(statSync(join(folder, 't', 'page-start.json')).mode & 0o777, 0o600);
  await later.forget('t');
  assert.equal(starts.kept('t', url), undefined);
});

test('a start answers with its page, and its program ends with all that it started', async (t) => {
  const { folder, programs, starts, port, start, answers } = await startsHere(t);
  // The server runs in the background of the shell, so ending the shell alone would leave it
  // serving. `pwd` prints the resolved path, hence `realpathSync` below.
  const outcome = await starts.run('t', start(`pwd; echo "$OF_TASK"; ${SERVES} & wait`));
  assert.equal(outcome.kind, 'answered');
  assert.equal(readFileSync(outcome.log, 'utf8'), `${realpathSync(folder)}\nyes\n`);
  assert.equal(
    ownerOfPort(port, (pid) => programs.ownerOf(pid)),
    't',
  );
  await starts.turn('t', true);
  // Within a turn this only marks the program as ownerless; the end of the turn then stops it.
  await starts.stopWithBrowser('t');
  assert(await answers(), 'its crewmate may open the page again');
  await starts.turn('t', false);
  assert.equal(await answers(), false);
  await starts.run('t', start(SERVES));
  await starts.turn('t', true);
  // Unlike a stopped browser, a closed task doesn't wait for the turn that is still running.
  await starts.forget('t');
  assert.equal(await answers(), false, 'a closed task keeps nothing running');
});

test('a start that fails says how, and leaves nothing behind', async (t) => {
  const { folder, starts, start, answers } = await startsHere(t);
  const log = join(folder, 't', 'page-start.log');
  assert.deepEqual(await starts.run('t', start('echo no config; exit 3')), { kind: 'failed', exit: 3, log });
  assert.equal(readFileSync(log, 'utf8'), 'no config\n');
  // The missing folder is noticed before any shell is spawned, so there is no exit code and the
  // log holds the ENOENT.
  const gone = { ...start(SERVES), folder: join(folder, 'gone') };
  assert.deepEqual(await starts.run('t', gone), { kind: 'failed', exit: null, log });
  assert.match(readFileSync(log, 'utf8'), /^ENOENT/);
  assert.equal(starts.starting('t'), false);
  // The shell sleeps for 1000 ms but has only 200 to answer, so it is ended before its server
  // begins.
  const slow = start(`sleep 1; ${SERVES}`, 200);
  assert.deepEqual(await starts.run('t', slow), { kind: 'failed', ranOut: true, log });
  mkdirSync(gone.folder);
  assert.equal((await starts.run('t', gone)).kind, 'answered');
  await starts.stop('t');
  assert.equal(await answers(), false);
});

test('only addresses of this computer name a port of it', () => {
  // Without a port the protocol decides: 443 for https. `URL` also drops the usual `:80` of http,
  // which comes back the same way. IPv6 hosts keep their brackets here.
  const cases = {
    'http://localhost:5173/a': { host: 'localhost', port: 5173 },
    'https://app.localhost/': { host: 'app.localhost', port: 443 },
    'http://[::1]:80/': { host: '[::1]', port: 80 },
    'https://example.com:5173/': undefined,
    'file:///etc': undefined,
  };
  for (const [url, port] of Object.entries(cases)) assert.deepEqual(localPortOf(url), port);
});

test('a program that no agent started is nobody’s', async (t) => {
  const { programs, port, answers } = await startsHere(t);
  // Detached, the shell leads a process group, and the negative pid below ends the whole group.
  const own = spawn('bash', ['-c', SERVES.replace('PORT', String(port))], { detached: true });
  t.after(() => process.kill(-(own.pid ?? 0)));
  // Before the port answers, nobody would be found for want of a listener, which would prove
  // nothing.
  while (!(await answers())) await new Promise((resolve) => setTimeout(resolve, 20));
  assert.equal(
    ownerOfPort(port, (pid) => programs.ownerOf(pid)),
    undefined,
  );
});
