/*
 * Measures what kept secrets and a long history of their use cost a person: at the start of the
 * core, on opening the view, and between a confirmation and the program that gets the secret. One
 * empty home is made by a real start and stop, then copied and filled, so the homes differ in
 * their secrets and uses alone. Filling goes straight through the vault and the journal before any
 * core runs on the copy. Cores kept open for comparison are disposed of before the folder is
 * removed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Core, startCore } from '../../src/core/index.ts';
import { RootKeys } from '../../src/core/secrets/sealing.ts';
import { SecretVault } from '../../src/core/secrets/secretVault.ts';
import { UseJournal } from '../../src/core/secrets/useJournal.ts';
import type { SecretHistoryRow } from '../../src/shared/records/secretsView.ts';
import { AskedPerson, SecretStore } from '../../test/standins/secretStore.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, median, timeRatio } from '../figures.ts';

const SECRETS = 200;
const FEW_USES = 100;
const MANY_USES = 10_000;
const STARTS = 15;
const RUNS = 15;
/**
 * Each core started here and the filling below use this same root key, or the cores couldn't open
 * what was filled in.
 */
const ROOT = new Uint8Array(32).fill(7);

/** How little the captain feels of what they keep, and of what its history grew to. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const cores: Core[] = [];
  // Every start gets a custody of its own that already holds the root key, so a folder can be
  // started again and again.
  const start = async (folder: string) => {
    const store = new SecretStore();
    store.items.set('root', ROOT);
    const host = testHost(folder, { secretCustody: () => store, freshAuthentication: new AskedPerson() });
    return startCore(host);
  };
  try {
    const none = join(root, 'none');
    // Awaited to the end of its disposal, so that the home is at rest when it is copied.
    await (await start(none)).dispose();
    const [few, many] = [join(root, 'few'), join(root, 'many')];
    for (const folder of [few, many]) cpSync(none, folder, { recursive: true });
    fill(few, FEW_USES);
    fill(many, MANY_USES);

    // One measurement covers a start together with its disposal, on both sides of the ratio.
    const started = (folder: string) => async () => (await start(folder)).dispose();
    yield atMost(
      'secrets: core start with 200 secrets and 10,000 uses',
      await timeRatio(started(none), started(many), STARTS),
      'times as long as with none',
      1.05,
    );

    const openings: number[] = [];
    for (let round = 0; round < STARTS; round += 1) {
      // A new core for each round, so that each opening is the first since a start. Starting and
      // disposing stay outside the timing.
      const core = await start(many);
      const from = performance.now();
      await core.dispatch('amx:secrets:view', []);
      openings.push(performance.now() - from);
      await core.dispose();
    }
    yield atMost('secrets: opening them with 10,000 uses', median(openings), 'ms', 300);

    const [small, large] = [await start(few), await start(many)];
    // Handed over to the `finally` below, since these two stay open across the remaining
    // measurements.
    cores.push(small, large);
    const view = (core: Core) => () => core.dispatch('amx:secrets:view', []);
    yield atMost(
      'secrets: the view with 10,000 uses',
      await timeRatio(view(small), view(large)),
      'times as long as with 100',
      1.2,
    );
    yield atMost(
      'secrets: from the confirmation to a small program',
      await startDelayMs(small, few),
      'ms more than bare',
      25,
    );
  } finally {
    for (const core of cores) await core.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}

/**
 * Both filled homes get the same 200 secrets, and only the number of uses differs. The vault and
 * the journal share one set of keys.
 */
function fill(folder: string, uses: number): void {
  const dir = join(folder, 'secrets');
  const keys = new RootKeys(ROOT);
  const vault = new SecretVault(dir, keys);
  for (let count = 0; count < SECRETS; count += 1) {
    const facts = { label: `Secret ${count}`, discoverable: true };
    vault.keep(vault.stage(`secret-${count}`, facts, Buffer.from('value')));
  }
  // The uses go round the secrets and alternate between two kinds of approval. Use 250 is of
  // `secret-50` and was approved by `sign-in`, as its number is even.
  const rows = Array.from({ length: uses }, (_, count): SecretHistoryRow => {
    const isAppsOwn = count % 2 === 0;
    return {
      ...{ request: `r${count}`, intent: JSON.stringify(['', 'T1', `u${count}`]), program: 'deploy' },
      ...{ secrets: [`secret-${count % SECRETS}`], reason: 'It signs in to the host.', requestedAt: count },
      ...{ state: 'completed', approval: isAppsOwn ? 'sign-in' : 'local' },
    };
  });
  // The journal takes the whole history at once, which spares going through a request for each
  // use.
  UseJournal.begin(dir, keys, rows, []);
}

/** What stands between the person's yes and the program, beyond the start of the program itself. */
async function startDelayMs({ services }: Core, folder: string): Promise<number> {
  // The requests below are made in this task's name, so it has to exist first.
  services.tasks.create({ id: 'T1', title: 'Deploy', prompt: '', repoId: null });
  const out = join(folder, 'began');
  const script = join(folder, 'began.sh');
  // The program writes down the moment it began, in nanoseconds since 1970. Only its owner may run
  // it.
  writeFileSync(script, `#!/bin/sh\ndate +%s%N > ${out}\n`, { mode: 0o700 });
  // Nanoseconds since 1970 are beyond what a number holds exactly, so they are cut to microseconds
  // as a BigInt first. The last division gives milliseconds with a fraction, the same scale as
  // `now`.
  const beganAt = () => Number(BigInt(readFileSync(out, 'utf8').trim()) / 1000n) / 1000;
  const now = () => performance.timeOrigin + performance.now();
  const [bare, used]: [number[], number[]] = [[], []];
  for (let round = 0; round < RUNS; round += 1) {
    const from = now();
    // The exit is awaited so that the file is written before it is read.
    await once(spawn(script, { stdio: 'ignore' }), 'exit');
    bare.push(beganAt() - from);
    const { request } = await services.secretsFor('T1').inject({
      ...{ id: `run${round}`, reason: 'x', env: { TOKEN: 'secret-1' }, argv: [script], cwd: folder },
    });
    // Each step needs the one before: the renewed request gives what the confirmation is asked
    // with, and the confirmation gives the proof for the approval. A missing link leaves `proof`
    // undefined and ends the benchmark.
    const opened = services.secrets.owner.current;
    const pending = await opened?.requests.renew(request);
    const proof = pending && (await opened?.secrets.confirmUse({ request, ...pending }, 'x'));
    if (!proof) throw new Error('The use was not confirmed.');
    // The clock starts once the proof is there, so the confirming itself is not counted.
    const confirmed = now();
    // The moment is read right after this, which counts on the approval resolving once the program
    // has written. Before that, the file would still hold the time of the bare run.
    await opened?.requests.approve(request, proof);
    used.push(beganAt() - confirmed);
  }
  // With medians of 18 ms through the approval and 3 ms bare, 15 ms are left for what lies
  // between.
  return median(used) - median(bare);
}
