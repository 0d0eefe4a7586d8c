/*
 * Drives the service with reads that stay open until the test ends them, so that calls can be made
 * to overlap in a chosen order. `world` holds what outlasts a service: the kept snapshot, the
 * models and the counts of reads and broadcasts. The first two tests cover which callers share a
 * read, the next two what survives a failure, a restart or a changed switch. The last two turn to
 * neighbours of the service: how long a spent allowance is held against an account, and loading a
 * saved reading.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { XAI_PROVIDER_ID } from '../../shared/providers.ts';
import type { CutOff } from '../../shared/records/event.ts';
import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';
import { buildModelsCatalog } from './modelsCatalog.ts';
import type { RefreshReason } from './quota.ts';
import { QuotaService, type QuotaServiceOptions } from './quotaService.ts';
import { savedReading } from './savedReading.ts';
import { heldAgainst } from './spentAllowance.ts';

const NOW = 1_800_000_000_000;

/**
 * The percentage also shifts the timestamps by as many milliseconds, so readings with different
 * amounts differ in time too.
 */
function reading(left: number, resetsAtMs?: number): QuotaSnapshotView {
  const window = {
    id: 'credits',
    label: 'credits',
    percentRemaining: left,
    ...(resetsAtMs && { resetsAtMs }),
  };
  const row: QuotaProviderView = {
    provider: 'grok',
    label: 'Grok',
    accountId: 'a',
    status: 'ok',
    stale: false,
    windows: [window],
  };
  return { generatedAt: new Date(NOW + left).toISOString(), fetchedAt: NOW + left, providers: [row] };
}

/** A service whose reads the test answers, over one record that outlives it. */
function world(more: Partial<QuotaServiceOptions> = {}) {
  // One entry for each read that began, in order. Calling `end` with a number completes it, with
  // an error makes it fail.
  const reads: { readonly reason: RefreshReason; readonly end: (left: number | Error) => void }[] = [];
  // Read anew for each catalog, so a test can push a model while the service runs.
  const models = [{ provider: XAI_PROVIDER_ID, id: 'grok-4.7', name: 'Grok 4.7' }];
  const catalogFor = ({ providers, generatedAt }: QuotaSnapshotView) =>
    buildModelsCatalog(models, providers, generatedAt, NOW);
  // Lives outside `start`, so a second service finds what the first recorded, as after a restart.
  let kept: QuotaSnapshotView | undefined;
  let broadcasts = 0;
  const start = () =>
    new QuotaService({
      read: async (reason) => {
        const answer = Promise.withResolvers<number | Error>();
        reads.push({ reason, end: answer.resolve });
        const left = await answer.promise;
        if (left instanceof Error) throw left;
        return { snapshot: reading(left), catalog: catalogFor(reading(left)) };
      },
      kept: {
        latest: () => kept,
        record: (snapshot) => {
          kept = snapshot;
        },
      },
      broadcast: () => {
        broadcasts += 1;
      },
      catalogFor,
      ...more,
    });
  return { start, reads, models, broadcasts: () => broadcasts };
}

const leftIn = (snapshot: QuotaSnapshotView | undefined) =>
  snapshot?.providers[0]?.windows[0]?.percentRemaining;

test('one read runs at a time, and what the person asks for is never older than their press', async () => {
  const { start, reads, broadcasts } = world();
  const service = start();
  const told: unknown[] = [];
  service.refreshed.subscribe((snapshot) => told.push(leftIn(snapshot)));
  // The first call starts a read and the second joins it, since neither was asked for by the
  // person.
  const background = [service.refresh('interval'), service.refresh('startup')];
  // The running read may be older than the press, so the first demand queues a new one. The other
  // two calls share that one instead of queuing more.
  const asked = [service.refresh('demand'), service.refresh('demand'), service.refreshAfter('interval')];
  reads[0]?.end(80);
  assert.deepEqual((await Promise.all(background)).map(leftIn), [80, 80]);
  await Promise.resolve();
  // The read now under way was itself asked for by the person, so this press joins it and no third
  // read begins.
  const joining = service.refresh('demand');
  reads[1]?.end(70);
  assert.deepEqual((await Promise.all([...asked, joining])).map(leftIn), [70, 70, 70, 70]);
  assert.deepEqual(
    reads.map(({ reason }) => reason),
    ['interval', 'demand'],
  );
  // Two reads make two notices and two broadcasts, however many callers waited for them.
  assert.deepEqual([told, broadcasts()], [[80, 70], 2]);
});

test('a press joins the read that waits its turn, which may then ask the person', async () => {
  const { start, reads } = world();
  const service = start();
  // This follow-up runs as soon as the first read ends, before the queued read has begun. Nothing
  // is running at that moment, so it must notice the waiting read and join it, or two would run at
  // once.
  const again = service.refresh('interval').then(() => service.refresh('interval'));
  const waiting = service.refreshAfter('interval');
  // Raises the reason of the waiting read from "interval" to "demand", which is what lets it
  // prompt.
  const asked = service.refresh('demand');
  reads[0]?.end(80);
  // Lets the pending promise callbacks run, so the queued read has begun before it is ended.
  await new Promise(setImmediate);
  // Ends whatever has begun. The first read is already settled, so ending it again changes
  // nothing, and a surplus read would show in the list of reasons instead of hanging the test.
  for (const { end } of reads) end(70);
  assert.deepEqual((await Promise.all([again, waiting, asked])).map(leftIn), [70, 70, 70]);
  assert.deepEqual(
    reads.map(({ reason }) => reason),
    ['interval', 'demand'],
  );
});

test('a failed read and a restart keep the last reading, with its models ranked', async (t) => {
  t.mock.method(console, 'error', () => {});
  const { start, reads } = world();
  const service = start();
  const first = service.refresh('startup');
  reads[0]?.end(60);
  await first;
  const second = service.refresh('interval');
  reads[1]?.end(new Error('network down'));
  // The failure is logged, and the caller gets the earlier reading instead of a rejection.
  assert.equal(leftIn(await second), 60);
  const later = start();
  assert.equal(leftIn(later.latest()), 60);
  // Only the snapshot was kept, so the new service has ranked the models afresh from it.
  assert.equal(later.latestModels()?.models[0]?.effectivePercentRemaining, 60);
});

test('models and switches are taken in without asking a vendor', async () => {
  let isOn = false;
  const { start, reads, models, broadcasts } = world({ servesOnCredits: () => isOn });
  const service = start();
  // With no reading yet, both calls return without a broadcast.
  service.recatalog();
  service.restamp();
  assert.equal(broadcasts(), 0, 'there is nothing to tell');
  const first = service.refresh('startup');
  // Nothing is left on the allowance, the state in which going on with credits matters.
  reads[0]?.end(0);
  await first;
  models.push({ provider: XAI_PROVIDER_ID, id: 'grok-4.8', name: 'Grok 4.8' });
  service.recatalog();
  const marks = () =>
    service.latestModels()?.models.map(({ id, keepGoingOnCredits }) => [id, keepGoingOnCredits]);
  assert.deepEqual(marks(), [
    ['grok-4.7', undefined],
    ['grok-4.8', undefined],
  ]);
  // The switch is asked for when the reading is stamped, so flipping it shows only after
  // `restamp`.
  isOn = true;
  service.restamp();
  assert.deepEqual(marks(), [
    ['grok-4.7', true],
    ['grok-4.8', true],
  ]);
  assert.equal(service.latest()?.providers[0]?.keepGoingOnCredits, true);
  isOn = false;
  service.restamp();
  // Switched off, the mark is gone again and not set to false.
  assert.equal(service.latest()?.providers[0]?.keepGoingOnCredits, undefined);
  // The one read, the new catalog and the two switches each broadcast once, which makes four.
  assert.deepEqual([reads.length, broadcasts()], [1, 4]);
});

test("only xAI's spent credits are held against the reading's reset", () => {
  // Gives the time until which the cut-off is held against the account, or undefined when it
  // isn't.
  const held = (cutOff: CutOff, providerId: string, latest?: QuotaSnapshotView) =>
    heldAgainst({ cutOff, account: { id: 'a', providerId }, latest, now: NOW })?.resetsAt;
  const spent = { class: 'no_headroom' } as const;
  const inAnHour = NOW + 3_600_000;
  assert.equal(held(spent, 'xai', reading(0, NOW + 5)), NOW + 5);
  assert.equal(held(spent, 'xai', reading(0)), inAnHour, 'credits that name no reset are tried again');
  // Without any reading there is no reset to go by either, so the same hour applies.
  assert.equal(held(spent, 'xai'), inAnHour);
  assert.equal(held(spent, 'anthropic-claude', reading(0, NOW + 5)), undefined);
  // This cut-off names its own reset, so the reading isn't consulted.
  assert.equal(held({ ...spent, resetsAt: NOW + 9 }, 'xai', reading(0, NOW + 5)), undefined);
  // Another class of cut-off says nothing about credits, even when the reading shows 0.
  assert.equal(held({ class: 'refused' }, 'xai', reading(0, NOW + 5)), undefined);
});

test('a saved reading is shown as it was saved', async (t) => {
  const folder = testFolder(t);
  // The catalog names a model and a date that don't go with the snapshot. Getting both back
  // unchanged shows that the catalog is loaded and not built anew from the rows.
  const catalog = buildModelsCatalog([{ provider: 'xai', id: 'grok-1', name: 'Old' }], [], '2020-01-01');
  const saved = { snapshot: reading(42), catalog };
  writeFileSync(join(folder, 'snapshot.json'), JSON.stringify(saved.snapshot));
  writeFileSync(join(folder, 'models.json'), JSON.stringify(catalog));
  assert.deepEqual(await savedReading(folder)(), saved);
});
