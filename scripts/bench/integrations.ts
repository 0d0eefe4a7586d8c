/*
 * Measures what connected services cost: a shell command run from a task, a task's call to an
 * outside server, a core start with many saved servers, and the sweep of kept words. The first two
 * share one core, in which task T1 is created, the Notes server added and a rule set for its read
 * action before anything is timed. Each is set against a plain counterpart, such as a bare process
 * start or a direct call. Teardowns gather in one list that runs at the end.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type Core, startCore } from '../../src/core/index.ts';
import { McpServerStore } from '../../src/core/integrations/mcp/mcpServerStore.ts';
import { mcpLibrary } from '../../src/core/integrations/signIn/mcpLibrary.ts';
import { outsideMcp } from '../../test/standins/outsideMcp.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, median, timeRatio } from '../figures.ts';
import { makePages } from '../pages.ts';
import { measureKeptWords } from './integrations/keptWords.ts';

const SERVERS = 20;
const CALLS = 100;
/** The first calls open the line, and load what judges their input. */
const WARMING = 50;
const STARTS = 25;
const COMMANDS = 25;

/** What a task waits for when it reaches an outside service, and what the captain's services cost while nobody uses them. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const ends: (() => unknown)[] = [];
  const context = { after: (end: () => unknown) => void ends.push(end) };
  try {
    const notes = await outsideMcp(context);
    const core = await startCore(testHost(join(root, 'used')));
    ends.push(() => core.dispose());
    core.services.tasks.create({ id: 'T1', title: 'Note the apples', prompt: '', repoId: null });
    await core.dispatch('amx:integrations:add', [{ name: 'Notes', runs: notes.url }]);
    core.services.integrations.setRule('mcp-notes', 'read', true);
    yield atMost(
      'integrations: a command, to its answer',
      await commandRatio(core),
      'times a bare start',
      1.3,
    );
    yield atMost('integrations: a task’s call', await callMs(core, notes.url), 'ms more than bare', 5);

    const started = (name: string) => async () => (await startCore(testHost(join(root, name)))).dispose();
    // Both folders are started once, untimed, so that first-start work falls on neither side. That
    // core is disposed again before the store writes its servers into the saved folder.
    for (const name of ['none', 'saved']) await started(name)();
    const store = new McpServerStore(join(root, 'saved', 'integrations'));
    for (let index = 0; index < SERVERS; index += 1) {
      const runs = { url: `https://notes-${index}.example/mcp`, headers: {} };
      store.save({ id: `mcp-notes-${index}`, name: `Notes ${index}`, runs, resources: [], tools: [] });
    }
    const start = await timeRatio(started('none'), started('saved'), STARTS);
    yield atMost('integrations: core start with 20 saved servers', start, 'times one without', 1.05);
    yield* measureKeptWords();
  } finally {
    // Run in reverse, so the core is disposed before the outside server's teardown, which was
    // registered earlier.
    for (const end of ends.toReversed()) await end();
    rmSync(root, { recursive: true, force: true });
  }
}

/** From the start of the program in a task's shell until it has printed what is connected. */
async function commandRatio({ services }: Core): Promise<number> {
  await makePages();
  const { env, path } = await services.taskCommands.shellOf('T1');
  const run = promisify(execFile);
  // The task's own program folder comes first on the path, followed only by the system's folders.
  const shell = { env: { ...env, PATH: `${path[0]}:/usr/bin:/bin`, HOME: tmpdir() } };
  // The baseline is the same runtime evaluating a trivial script, so the cost of starting a
  // process is in both sides. A bare start of 40 ms and a command of 50 ms give 1.25.
  return timeRatio(
    () => run(process.execPath, ['-e', '0'], shell),
    () => run(join(path[0] ?? '', 'ambrovex-integrations-axi'), [], shell),
    COMMANDS,
  );
}

/** What the app adds to a call: the captain's rules, the check of the input, the marks around the answer. */
async function callMs({ services }: Core, address: string): Promise<number> {
  const { Client, StreamableHTTPClientTransport } = await mcpLibrary();
  const client = new Client({ name: 'bench', version: '1' }, { versionNegotiation: { mode: 'auto' } });
  await client.connect(new StreamableHTTPClientTransport(new URL(address)));
  const own = services.integrations.for({ kind: 'task', taskId: 'T1' });
  const input = { text: 'apples' };
  const more: number[] = [];
  // Rounds below zero are the warming: of 150 rounds, only the last 100 are kept.
  for (let round = -WARMING; round < CALLS; round += 1) {
    const from = performance.now();
    await client.callTool({ name: 'read', arguments: input });
    const between = performance.now();
    await own.call({ integration: 'Notes', action: 'read', input });
    // The app's call minus the bare one made just before it. With the bare call from 0 to 4 ms and
    // the app's from 4 to 10, this is 10 − 4 − 4 = 2 ms. A single round can fall below zero, which
    // the median tolerates.
    if (round >= 0) more.push(performance.now() - between - (between - from));
  }
  await client.close();
  return median(more);
}
