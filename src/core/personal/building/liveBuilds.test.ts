/*
 * Drives `LiveBuilds` through the life of a panel: changed, stamped with a task, committed,
 * placed, and changed again. `Building` stands in for git, the manifests and the windows' builds
 * with plain sets and maps that a test edits directly, while the settings store and the mounts
 * holder are the real ones. The first test follows one task over restarts, the second two tasks
 * that share the workspace.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PanelMount } from '../../../shared/panels/panelMounts.ts';
import type { PersonalExtensionView } from '../../../shared/panels/snapshot.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { LiveBuilds } from './liveBuilds.ts';
import { PanelMountsHolder } from './panelMountsHolder.ts';
import { placeWords } from './placeWords.ts';

/** The build loop over a workspace that only knows what changed there, whom manifests name, and what was committed. */
class Building {
  /**
   * Outlives `restart`, so the new `LiveBuilds` finds the builds that the old one kept.
   */
  readonly settings = new SettingsStore(openInMemoryDatabase());
  readonly mounts = new PanelMountsHolder();
  readonly changed = new Set<string>();
  readonly stamps = new Map<string, string>();
  readonly commits: (readonly [message: string, panels: readonly string[]])[] = [];
  readonly broken = new Set<string>();
  readonly working = new Set<string>();
  commitFault: Error | undefined;
  /**
   * Has to stay below the fields above: initialisers run in order, and `#open` hands over
   * `settings` and `mounts` as they are at that moment.
   */
  builds = this.#open();

  #open(): LiveBuilds {
    return new LiveBuilds({
      settings: this.settings,
      mounts: this.mounts,
      workspace: {
        changedIds: async () => [...this.changed].sort(),
        misnamedPanels: async () => [],
        readStamp: async (id) => this.stamps.get(id) ?? null,
        stamp: async (id, taskId) => void this.stamps.set(id, taskId),
        commit: async (message, except) => {
          // Thrown before anything is cleared, so the changes stay uncommitted, as after a failed
          // git commit.
          if (this.commitFault) throw this.commitFault;
          const panels = [...this.changed].filter((id) => !except.includes(id));
          for (const id of panels) this.changed.delete(id);
          // A commit that would hold no panel isn't recorded, so `commits` shows just those that
          // kept something.
          if (panels.length > 0) this.commits.push([message, panels]);
        },
        lint: async () => '',
      },
      panels: {
        areOff: false,
        holderOf: (id) => (id === 'added' ? 'added' : 'yours'),
        // Finding panels anew begins with a look, as `LiveTasks` asks for.
        refresh: () => this.builds.look(),
        // A panel exists here once it has a stamp, which a look gives it. That is why "watch",
        // never written, has no view.
        viewOf: (id) => (this.stamps.has(id) ? viewOf(id, this.broken.has(id)) : undefined),
      },
      isWorking: (taskId) => this.working.has(taskId),
      placeWaitMs: 20,
    });
  }

  restart(): void {
    // Only what was in memory is lost; which tasks are live is derived again from the kept builds.
    this.builds = this.#open();
  }

  /** A crewmate's turn that changes panels. */
  write(...ids: readonly string[]): void {
    for (const id of ids) this.changed.add(id);
  }
}

function viewOf(id: string, isBroken: boolean): PersonalExtensionView {
  // Without a frame `place` reports the view's error and never asks the window.
  const built = isBroken ? null : { version: 'v1' };
  return {
    ...{ id, source: 'yours', by: null, title: id, placement: { x: 'right', y: 'top' }, order: 100 },
    ...{ size: 'content', present: true, ownPresence: false, moves: false, running: true },
    ...{ reads: [], sql: [], changes: [], integrations: [], cardViews: [], header: [], commands: [] },
    ...{ panel: built, server: null, frame: built },
    error: isBroken ? { stage: 'panel', message: 'panel.tsx does not parse' } : null,
  };
}

const drawn = (id: string, more: Partial<PanelMount> = {}): PanelMount => ({
  ...{ id, kind: 'personal', version: 'v1', rail: 'right', state: 'drawn' },
  ...more,
});

test('a panel is a draft from its first change until it is placed, over a restart too', async () => {
  const building = new Building();
  // With no live task `LiveBuilds` doesn't even ask what has changed, and nothing would become a
  // draft.
  building.builds.beginLiveTask('t1');
  const nothing = await building.builds.place('t1');
  assert.deepEqual(nothing, {
    ok: false,
    reason: 'nothing to place: no extension has uncommitted changes. Pass id to look at one',
  });
  building.write('clock');
  await building.builds.look();
  // The panel had no stamp. As t1 is the only live task, the work is taken to be its own, and the
  // stamp is written.
  assert.deepEqual([building.builds.taskOf('clock'), building.stamps.get('clock')], ['t1', 't1']);
  await building.builds.commitTurn('t1', 'A clock');
  assert.deepEqual(building.commits, [['A clock', ['clock']]]);
  building.restart();
  assert.equal(building.builds.taskOf('clock'), 't1');

  building.broken.add('clock');
  assert.match(
    placeWords(await building.builds.place('t1', 'clock')),
    /not placed.+keeps what it had\.\nIts error: panel\.tsx does not parse/,
  );
  // A failed placing leaves the build unplaced, so the rail keeps what it had.
  assert.equal(building.builds.taskOf('clock'), 't1');
  building.broken.clear();
  // The version matches the v1 that `viewOf` gives, so this counts as the window's word on the
  // current draft, and its `why` becomes the error.
  const failed = drawn('clock', { draft: true, state: 'failed', why: 'no such hook' });
  building.mounts.note(undefined, [failed]);
  assert.match(
    placeWords(await building.builds.place('t1', 'clock')),
    /not placed.+\nIts error: no such hook/,
  );
  // v0 isn't the built v1, so the word is out of date. The wait of 20 ms runs out, yet the panel
  // is placed: silence is no failure.
  building.mounts.note(undefined, [drawn('clock', { version: 'v0' })]);
  const unanswered = placeWords(await building.builds.place('t1', 'clock'));
  assert.match(unanswered, /is placed\. The window did not answer for it\. The last that it said/);
  building.mounts.note(undefined, [drawn('clock')]);
  const answered = placeWords(await building.builds.place('t1', 'clock'));
  assert.equal(answered, 'clock "clock" is placed. The window draws it on the right rail.');
  building.restart();
  // The restart read `placed: true` back, so the panel is no draft, though t1 is still live.
  assert.equal(building.builds.taskOf('clock'), undefined);
  building.write('clock');
  await building.builds.look();
  assert.equal(building.builds.taskOf('clock'), undefined, 'what the same turn mends shows at once');
  // The end of the turn forgets the placed build. The next change then finds no build for the
  // panel and begins a new draft.
  await building.builds.commitTurn('t1', 'A better clock');
  building.write('clock');
  await building.builds.look();
  assert.equal(building.builds.taskOf('clock'), 't1');
  // Refused for its holder, before its view or the window is consulted.
  building.write('added');
  assert.match(
    placeWords(await building.builds.place('t1', 'added')),
    /not placed.+\nIts error: the user added/,
  );
  assert.deepEqual(await building.builds.place('t1', 'watch'), {
    ok: false,
    reason: 'there is no panel "watch"',
  });
});

test('tasks that build side by side neither commit nor place what another one builds', async () => {
  const building = new Building();
  const { builds, stamps, commits } = building;
  builds.beginLiveTask('t1');
  builds.beginLiveTask('t2');
  for (const id of ['t1', 't2']) building.working.add(id);
  // Both stamps name live tasks, so they decide whose each panel is; with two tasks at work, a
  // panel without a stamp would be given to neither.
  stamps.set('clock', 't1').set('prs', 't2');
  building.write('clock', 'prs');
  await builds.commitTurn('t1', 'A clock');
  assert.deepEqual(commits, [['A clock', ['clock']]]);
  // "prs" is still uncommitted, but it is t2's, so nothing is left for t1.
  assert.deepEqual(await builds.place('t1'), {
    ok: false,
    reason: 'nothing to place: no extension has uncommitted changes. Pass id to look at one',
  });
  // Naming an id skips the filter by owner, so `place` checks the builder separately.
  assert.deepEqual(await builds.place('t1', 'prs'), {
    ok: false,
    reason: '"prs" is being built on another task, which places it',
  });
  const answer = await builds.place('t2');
  assert.deepEqual(answer.ok && answer.panels.map(({ id, placed }) => [id, placed]), [['prs', true]]);

  // What a cancelled task leaves goes into no other task's commit, and the next ask may take its panel over.
  building.write('clock', 'prs');
  await builds.endLiveTask('t1');
  // "prs" is left out of this commit and stays uncommitted for t2.
  assert.deepEqual(commits.slice(1), [['Keep what a task left as it ended', ['clock']]]);
  assert.equal(builds.taskOf('clock'), undefined);
  building.working.delete('t1');
  building.write('clock');
  await builds.look();
  // The stamp still named t1, which is no longer live, so the only live task takes the panel over
  // and the stamp is rewritten.
  assert.deepEqual([builds.taskOf('clock'), stamps.get('clock')], ['t2', 't2']);
  building.commitFault = new Error('no space left');
  await assert.rejects(builds.endLiveTask('t2'), building.commitFault);
  // The error reaches the caller, but the task is over and its builds are dropped all the same;
  // otherwise the panel would stay a draft that nobody places.
  assert.deepEqual([builds.liveTasks(), builds.taskOf('clock')], [[], undefined]);
});
