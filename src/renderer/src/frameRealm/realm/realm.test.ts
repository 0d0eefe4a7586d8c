/*
 * Tests the panel's side of the realm against a bridge held in memory. The `realm` helper builds
 * that bridge over a map of stored values, a set of key listeners and a log of what was asked of
 * it; the tests that use it read the log or the set to see what the code under test did. The last
 * test stands apart: it makes the pages and looks through the sources that went into the library.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makePages } from '../../../../../scripts/pages.ts';
import { panelEventKey } from '../../../../shared/panels/frameConfig.ts';
import type { FrameBridge, FrameNews } from '../frameBridge.ts';
import { frameBridge } from './bridge.ts';
import { cardData, frameKeep } from './panelCard.ts';
import { panelMeans } from './panelProps.ts';

/**
 * `setImmediate` fires after the promise callbacks already queued, so reads of the in-memory store
 * that a listener began are over when this resolves.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

function realm(reads: readonly string[] = []) {
  const stored = new Map<string, unknown>();
  const changed = new Set<(key: string) => void>();
  const acted: unknown[] = [];
  const bridge: FrameBridge = {
    action: async (action, value) => {
      acted.push([action, value]);
      return true;
    },
    data: async () => {},
    stage: () => {},
    expand: () => {},
    subscribe: (...held) => {
      // The log drops what follows the first two arguments, so a test can compare it with plain
      // data such as `['sql', {}]`.
      acted.push(held.slice(0, 2));
      return () => {};
    },
    store: async (ask) => stored.get(Reflect.get(Object(ask), 'key')),
    fetch: async () => {},
    on: <Type extends keyof FrameNews>(_type: Type, listener: (news: FrameNews[Type]) => void) => {
      // A new wrapper for each call: one listener added twice makes two entries, and each returned
      // function removes its own.
      const own = (key: string) => Reflect.apply(listener, undefined, [key]);
      changed.add(own);
      return () => changed.delete(own);
    },
  };
  const write = async (key: string, value: unknown) => {
    stored.set(key, value);
    // The value is stored before the listeners hear of its key, so one that reads the store at
    // once finds the new value.
    for (const listener of changed) listener(key);
    await settled();
  };
  return {
    means: panelMeans(bridge, { id: 'p', module: '', reads, sql: [] }),
    bridge,
    acted,
    write,
    changed,
  };
}

test('a card is drawn with what it holds, and keeps its place', async () => {
  assert.deepEqual(cardData({ card: { data: { piece: 'a' }, kept: { scroll: 80 } } }), { piece: 'a' });
  const { bridge, acted } = realm();
  await frameKeep(bridge)({ scroll: 120 });
  assert.deepEqual(acted, [['card.keep', { scroll: 120 }]]);
  assert.throws(
    () => frameBridge({}),
    /^Error: the frame realm runs only inside a panel document, beside its bridge$/,
  );
});

test('an event that was there before is no news, and none comes twice', async () => {
  const { means, write, changed } = realm();
  const key = panelEventKey('mail', 'new');
  await write(key, { at: 1, items: ['old'] });
  const heard: unknown[] = [];
  const end = means.integrations.on('mail', 'new', (items) => heard.push(items));
  // Lets whatever `on` began finish before the next write.
  await settled();
  await write(key, { at: 2, items: ['a'] });
  await write(key, { at: 2, items: ['a'] });
  await write(key, { items: ['b'] });
  // Of the three writes after listening began, one is heard: the second repeats `at: 2`, and the
  // third has no `at`.
  assert.deepEqual(heard, [['a']]);
  end();
  assert.equal(changed.size, 0);
});

test('what a manifest lacks is said in the panel, before anything is asked', async () => {
  const { means, acted } = realm(['sql']);
  const listener = { onValue: () => {} };
  assert.throws(() => means.reads.subscribe('feed.recent', {}, listener), /"feed\.recent".*"reads"/);
  // Having 'sql' among the reads isn't enough: the helper's `sql` list is empty, and this
  // statement is refused.
  assert.throws(() => means.reads.subscribe('sql', { sql: 'SELECT * FROM v_tasks_v1' }, listener), /"sql"/);
  await assert.rejects(means.point.openTask('t'), /"tasks\.board"/);
  assert.deepEqual(acted, []);
  // `Reflect.apply` gets the undefined arguments past the type check; the bridge is asked with
  // `{}` in their place.
  Reflect.apply(means.reads.subscribe, means.reads, ['sql', undefined, listener]);
  assert.deepEqual(acted, [['sql', {}]]);
  assert.equal(await realm(['tasks.board']).means.point.openTask('t'), true);
});

test('every panel starts with the whole library, so no schemas come with it', async () => {
  const sources = JSON.parse(readFileSync(join(await makePages(), 'lib.origin.json'), 'utf8'));
  // Without this check, an empty list of sources would pass the next one too.
  assert.ok('src/renderer/src/frameRealm/library/boot.ts' in sources);
  assert.deepEqual(
    Object.keys(sources).filter((path) => path.includes('/zod/')),
    [],
  );
});
