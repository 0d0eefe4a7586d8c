/*
 * Drives the personal panels from snapshot to host with a real `PluginHost` and a fake source.
 * `world` gives each test its own host, a `list` answer that stays open until the test resolves
 * it, and `push` for later snapshots. Pushes are checked at once, while an answer needs `settled`
 * first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PersonalExtensionView, PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import { PluginHost } from '../host/pluginHost.ts';
import { parsePluginManifest } from '../host/pluginManifest.ts';
import { sidePanelOf } from './personalPlugins.ts';
import { startPersonalPlugins } from './startPersonalPlugins.ts';

/**
 * A panel that is present and has a page; `fields` is spread last, so a test names only what
 * differs.
 */
const view = (id: string, fields: Partial<PersonalExtensionView> = {}): PersonalExtensionView => ({
  ...{
    id,
    source: 'yours',
    by: null,
    title: id,
    placement: { x: 'left', y: 'top' },
    order: 1,
    size: 'content',
  },
  ...{ present: true, ownPresence: false, moves: false, running: false, reads: [], sql: [], changes: [] },
  ...{ integrations: [], panel: { version: '1' }, server: null, frame: { version: '1' }, cardViews: [] },
  ...{ header: [], commands: [], error: null },
  ...fields,
});
const snapshot = (...extensions: PersonalExtensionView[]): PersonalSnapshot => ({
  extensions,
  drafts: [],
  refused: [],
});
/**
 * An immediate runs after the promise callbacks already waiting, so the answer has been dealt with
 * by then.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

function world() {
  const host = new PluginHost({ reads: [] });
  const listeners = new Set<(pushed: PersonalSnapshot) => void>();
  // Kept open so that a test can push before the first list arrives.
  const answer = Promise.withResolvers<PersonalSnapshot>();
  const warnings: string[] = [];
  const source = {
    list: () => answer.promise,
    onSnapshot(listener: (pushed: PersonalSnapshot) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const { stop } = startPersonalPlugins(host, source, (message) => warnings.push(message));
  const push = (pushed: PersonalSnapshot) => {
    for (const listener of listeners) listener(pushed);
  };
  return {
    host,
    listeners,
    warnings,
    stop,
    push,
    answer: answer.resolve,
    ids: () => host.sidePanels.list().map(({ id }) => id),
  };
}

test('each snapshot takes the place of the one before, and one that comes late brings nothing back', async () => {
  const { answer, ids, listeners, push, stop } = world();
  answer(snapshot(view('boot')));
  await settled();
  assert.deepEqual(ids(), ['boot']);
  push(snapshot(view('pushed')));
  assert.deepEqual(ids(), ['pushed']);
  stop();
  assert.deepEqual([ids(), listeners.size], [[], 0]);

  const late = world();
  late.push(snapshot(view('newer')));
  // The answer still lists `removed`, but it was asked for before the push and must not undo it.
  late.answer(snapshot(view('removed'), view('newer')));
  await settled();
  assert.deepEqual(late.ids(), ['newer']);
});

test('a panel that the window cannot take is left out alone, until it can', () => {
  const { host, ids, push, warnings } = world();
  const end = host.registerPlugin(
    parsePluginManifest({
      ...{ id: 'other', name: '', version: '1' },
      ...{ contributes: { sidePanels: [sidePanelOf(view('clock'))] }, capabilities: {} },
    }),
  );
  // `clock` in the list is the one from plugin `other`; the personal one is refused for its id,
  // and `notes` docks all the same.
  push(snapshot(view('clock'), view('notes')));
  assert.deepEqual(ids(), ['clock', 'notes']);
  assert.match(warnings.join(), /clock.*already/);
  end();
  // The views are the same as before, yet `clock` is tried again because a refused panel isn't
  // kept as docked. It now registers after `notes`, hence the sorting.
  push(snapshot(view('clock'), view('notes')));
  assert.deepEqual(ids().toSorted(), ['clock', 'notes']);
});

test('a panel without a page says why, in the words of whoever refused it', () => {
  const refused = view('shop', { frame: null, error: { stage: 'server', message: 'It ships server code.' } });
  assert.equal(sidePanelOf(refused).fault, 'It ships server code.');
});
