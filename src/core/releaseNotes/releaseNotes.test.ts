/*
 * Plays a series of launches on one data folder and checks the outcome, the card and the tracking
 * record that they leave. Each launch makes a new `ReleaseNotes`, while the settings store and the
 * cards stay, so the record is what carries over. The order of the launches matters, because each
 * is measured from the one before.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import type { ReleaseNotesView } from '../../shared/records/releaseNotes.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ReleaseCatalog } from './catalog.ts';
import { ReleaseNotes } from './releaseNotes.ts';

/**
 * Each release has one entry with a `<b>` in its words, which shows whether the card escapes them.
 */
const CATALOG: ReleaseCatalog = {
  releases: ['0.1.25', '0.1.26', '0.1.27', '0.1.28-alpha.10'].map((version) => ({
    version,
    entries: [{ id: `of ${version}`, area: 'Cards', words: `Changed in ${version} <b>` }],
  })),
};

/** A data folder that one version after another opens. */
function folder(t: TestContext) {
  const world = new TestCards(t);
  const settings = new SettingsStore(world.tasks.db);
  const state = { catalog: CATALOG as ReleaseCatalog | 'unavailable' };
  const pushed: ReleaseNotesView[] = [];
  const start = (version: string, sourceOnOwnData = false) => {
    // Time moves on with each launch, so that a later note sorts before an earlier one.
    world.tasks.now += 1;
    const notes = new ReleaseNotes({
      app: { version, sourceOnOwnData },
      ...{ settings, cards: world.cards, now: () => world.tasks.now },
      catalog: () => state.catalog,
      delivered: (view) => pushed.push(view),
    });
    return notes.reconcile();
  };
  const newest = () => {
    const [note] = pushed.at(-1)?.notes ?? [];
    return { ...note, card: world.cards.shown(note?.cardId ?? '') };
  };
  return { settings, state, pushed, start, newest };
}

test('each version tells once what it changed, measured from the one that ran before', (t) => {
  const { settings, pushed, start, newest } = folder(t);
  // A new folder has nothing to compare with, so the first version becomes the baseline and no
  // card is put up.
  assert.equal(start('0.1.25'), 'unchanged');
  const { profile, baseline, deliveries } = settings.getReleaseTracking();
  assert.deepEqual([profile, baseline?.version, deliveries], ['fresh', '0.1.25', {}]);

  // The step from 0.1.25 skips a version, so the note lists 0.1.27 and below it 0.1.26. The start
  // of the range, 0.1.25, is left out.
  assert.equal(start('0.1.27'), 'delivered');
  const { card, listed, name } = newest();
  assert.deepEqual([card?.title, listed, name], ["What's new in stable 0.1.27", true, 'stable 0.1.27']);
  assert.match(card?.body ?? '', /0\.1\.27 &lt;b&gt;[\s\S]*0\.1\.26 &lt;b&gt;/);
  assert.doesNotMatch(card?.body ?? '', /0\.1\.25/);

  // Coming back up to 0.1.27 puts up no second note, since that version has its delivery. The last
  // step leaves 0.1.26 as the baseline for the launch below.
  assert.deepEqual(
    ['0.1.26', '0.1.27', '0.1.27', '0.1.26'].map((version) => start(version)),
    ['downgraded', 'upgraded', 'unchanged', 'downgraded'],
  );
  assert.equal(pushed.length, 1);
  assert.equal(start('0.1.28-alpha.10'), 'delivered');
  // The range starts at 0.1.26 and so covers 0.1.27 again, but that entry was told before and is
  // dropped.
  assert.doesNotMatch(newest().card?.body ?? '', /0\.1\.27/);
  assert.equal(settings.getReleaseTracking().deliveries['0.1.28-alpha.10']?.boundary, '0.1.26');

  const before = settings.getReleaseTracking();
  // A run from source on the person's own data changes nothing in the record, however new its
  // version is.
  assert.equal(start('9.0.0', true), 'unchanged');
  assert.deepEqual(settings.getReleaseTracking(), before);
});

test('what could not be read is said, and told by a later note', (t) => {
  const { settings, state, start, newest } = folder(t);
  start('0.1.25');
  state.catalog = 'unavailable';
  // The version counts as told even though its changes could not be read, so the second start puts
  // up no further card.
  assert.deepEqual([start('0.1.26'), start('0.1.26')], ['delivered', 'unchanged']);
  assert.deepEqual([newest().card?.title, newest().listed], ['Your app is updated', false]);
  assert.deepEqual(settings.getReleaseTracking().unresolved, [{ from: '0.1.25', to: '0.1.26' }]);
  state.catalog = CATALOG;
  assert.equal(start('0.1.27'), 'delivered');
  // The note lists its own release first and then the missed range, and the range leaves the
  // record.
  assert.match(
    newest().card?.body ?? '',
    /0\.1\.27 &lt;b&gt;[\s\S]*Earlier, now verified: stable 0\.1\.25 to stable 0\.1\.26[\s\S]*0\.1\.26 &lt;b&gt;/,
  );
  assert.deepEqual(settings.getReleaseTracking().unresolved, []);
});
