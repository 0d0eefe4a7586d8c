/*
 * Runs panel pages in a page stage, with the answers of the `amx:` channels given here. A test
 * puts a step into `kept` under `now` or `pressed`; the probe page reads it, runs the named action
 * from its props and writes the outcome back as `did`, which the test waits for. The page also
 * stores what it is shown as `panel` or `card`, so later checks read the same map. Both tests
 * share the stage and `ran`. The first expects `ran` to start empty, so it has to come before the
 * second, which adds to it.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { HomeAnswers } from '../../../../../test/standins/standInHome.ts';
import { taskRow } from '../../../../../test/standins/taskRow.ts';
import { TEST_VERSION } from '../../../../../test/standins/testVersion.ts';
import type { PanelMount } from '../../../../shared/panels/panelMounts.ts';
import type { StoreValue } from '../../../../shared/panels/panelStore.ts';
import type { PanelStatus, PersonalExtensionView } from '../../../../shared/panels/snapshot.ts';

/** A page that does what the test puts into its store: at once for "now", and at the next press for "pressed". */
const PAGE = `import React from 'react';
const look = {};
export default function Probe(props) {
  look.props = props;
  const act = async (key) => {
    const step = await props.store.get(key);
    if (!step) return;
    const [path, ...args] = step;
    const parts = path.split('.');
    const owner = parts.slice(0, -1).reduce((from, name) => from[name], look.props);
    const did = await owner[parts.at(-1)](...args).then(
      (value) => ({ value: value ?? null }), (error) => ({ error: error.message }));
    await props.store.set('did', did);
  };
  React.useEffect(() => props.store.subscribe('now', () => act('now')), []);
  const { view, asks, askedBy, focus, card = null, keys } = props;
  React.useEffect(() => void props.store.set(card ? 'card' : 'panel', { view, asks, askedBy, focus, card, keys }));
  return React.createElement('button', { style: { flex: 1, minHeight: 120, width: '100%' }, onClick: () => act('pressed') }, 'Press');
}`;

const BROKEN = `export default function Broken() { throw new Error('no such clock'); }`;
/**
 * Left pending so that the second test can see the retry button disabled before it lets the answer
 * come.
 */
const retried = Promise.withResolvers<{ retried: boolean }>();
let offered: readonly { readonly id: string }[] = [];
let mounts: readonly PanelMount[] = [];
/**
 * Values go by key alone, whichever panel asks, so pages that run together need different keys,
 * such as `panel` and `sick`.
 */
const kept = new Map<string, StoreValue>();
/**
 * The arguments of asks and task moves in the order they came. A move refused in the window leaves
 * nothing here.
 */
const ran: unknown[] = [];
const answers: HomeAnswers = {
  'amx:tasks:board': () => ({
    ...{ seq: 1, at: 0, projects: [], links: [] },
    tasks: [taskRow('t'), taskRow('u')],
  }),
  'amx:cards:list': () => [],
  'amx:plugins:db': (request) => {
    if (request.op === 'set') kept.set(request.key, request.value);
    // Only a `get` of a key that is set answers with a `value`; a `set` and an unset key both
    // answer with an empty object.
    const value = request.op === 'get' ? kept.get(request.key) : undefined;
    return value === undefined ? {} : { value };
  },
  'amx:plugins:mounts': (told) => {
    mounts = told;
    return { ok: true };
  },
  'amx:plugins:invoke': ({ action, input }) =>
    action === 'double'
      ? { ok: true, result: [input ?? null, input ?? null] }
      : { ok: false, error: `no "${action}"` },
  'amx:keyboard:panels': (commands) => {
    offered = commands;
    return { ok: true };
  },
  'amx:plugins:retry': () => retried.promise,
  'amx:plugins:integration-call': (asked) => {
    const { integration, action } = Object(asked);
    return { text: `${integration} ${action}` };
  },
  'amx:plugins:ask-again': (...ask) => {
    ran.push(ask);
    return { asked: true };
  },
  'amx:plugins:ask': (...ask) => {
    ran.push(ask);
    return { ok: true };
  },
  'amx:task:run': (...asked) => {
    ran.push(asked);
    return { ok: true };
  },
  'amx:plugins:list': () => ({
    extensions: [
      probe,
      {
        ...probe,
        id: 'sick',
        title: 'Sick',
        commands: [],
        header: [],
        placement: { x: 'left', y: 'top' },
        ...SICK,
      },
    ],
    drafts: [{ ...probe, id: 'clock', frame: { version: '2' } }],
    refused: [],
  }),
};
/**
 * `answers` names this and `probe` above their declarations. That works because its list is built
 * when a page asks for it, not while the module loads.
 */
const SICK: PanelStatus & Pick<PersonalExtensionView, 'reads'> = {
  reads: [],
  stopped: {
    ...{ incidentId: 'i', reason: 'exited', at: 0, silentMs: null },
    ...{ termination: 'confirmed', version: '1' },
  },
  paused: { api: 1, serves: [2], asked: false },
  failing: [{ read: { kind: 'background', task: 'refresh' }, since: Date.UTC(2026, 4, 3, 12), tries: 3 }],
  integrationAsks: [{ integration: 'mcp-notes', place: 'Notes', action: 'search', state: 'declined' }],
};
/**
 * The base of all the panels here: `sick` puts its own title, place and troubles over it, and the
 * draft `clock` changes only the id and the frame's version.
 */
const probe: PersonalExtensionView = {
  ...{ id: 'probe', source: 'yours', by: null, title: 'Probe', placement: { x: 'right', y: 'top' } },
  ...{ order: 1, size: 'content', present: true, ownPresence: false, moves: true, running: false },
  ...{ reads: ['tasks.board'], sql: [], changes: [], integrations: [], error: null },
  ...{ panel: { version: '1' }, server: { version: '1' }, frame: { version: '1' }, cardViews: ['probe'] },
  ...{
    header: [{ name: 'find', title: 'Find', icon: 'M4 4h16v16H4z' }],
    commands: [{ name: 'count', title: 'Count the probes', suggestedKey: '⌘⇧Y' }],
  },
};
const data = Buffer.from(PAGE).toString('base64');
/**
 * One source serves as the rail page and as the card view; it tells which it is by its `card`
 * prop.
 */
const files = ['panel.mjs', 'cards/probe.mjs'].map((path) => ({ path, data }));
const page = (text: string) => [{ path: 'panel.mjs', data: Buffer.from(text).toString('base64') }];
const PAGES: Readonly<Record<string, typeof files>> = {
  probe: files,
  clock: page(BROKEN),
  sick: page(`import React from 'react';
export default function Sick({ view, store }) {
  React.useEffect(() => void store.set('sick', view));
  return null;
}`),
};
const stage = new PageStage(CALM, answers, async ({ id }) => {
  // An id without an entry in `PAGES` gets undefined instead of files.
  const own = PAGES[id];
  return own && { builtFor: TEST_VERSION, files: own };
});
after(() => stage.close());

test("a panel points the window, moves tasks and puts up cards on the captain's press alone", async () => {
  const { window, person, until } = await stage.open('window');
  // Looks every 20 ms and gives up after a minute, with all of `kept` in the message to show how
  // far the pages came.
  const waitFor = async (isSo: () => boolean, what: string) => {
    const end = Date.now() + 60_000;
    while (!isSo()) {
      assert.ok(Date.now() < end, `${what}: ${JSON.stringify(Object.fromEntries(kept))}`);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  };
  const FRAME = '[data-side-panel="probe"] iframe';
  // As JSON text, a part of the stored view can be matched by itself. A key not stored yet gives
  // undefined, which is why `has` reads it with `?.`.
  const told = (key: string): string => JSON.stringify(kept.get(key));
  const has = (key: string, words: string) => waitFor(() => told(key)?.includes(words), `${key} ${words}`);
  /** What comes of an action that the page asks for by itself, and of one that a press in the frame asks for. */
  const alone = async (...step: StoreValue[]) => {
    // An old `did` would end the wait at once, so it goes first. The step must be in place before
    // the push, because the page reads it on hearing of the key.
    kept.delete('did');
    kept.set('now', step);
    window.push('amx:plugins:db', { extensionId: 'probe', key: 'now' });
    await waitFor(() => kept.has('did'), String(step[0]));
    return kept.get('did');
  };
  const pressed = async (frame: string, ...step: StoreValue[]) => {
    kept.delete('did');
    kept.set('pressed', step);
    // The page reads the step in its click handler, so the action runs as part of a press in the
    // frame.
    await person.click(frame);
    await waitFor(() => kept.has('did'), String(step[0]));
    return kept.get('did');
  };

  // The page subscribes to `now` before it first stores its view, so once the view is here a
  // pushed step will be heard.
  await has('panel', '"openTaskIds":[]');
  await until(`document.querySelector('${FRAME}').getBoundingClientRect().height >= 120`);
  assert.deepEqual(await alone('point.openTask', 't'), { value: false });
  // Without a press, pointing answers false, but moving a task throws, and the page stores the
  // error's message.
  assert.match(JSON.stringify(await alone('tasks.run', 't', 'stop-task')), /press/);
  assert.deepEqual(ran, []);
  assert.match(JSON.stringify(await alone('point.aim', 't')), /only a card view/);

  assert.deepEqual(await alone('server.call', 'double', 4), { value: [4, 4] });
  assert.deepEqual(await alone('server.call', 'halve', 4), { error: 'no "halve"' });
  assert.deepEqual(await alone('rail.summarize', 'A long line. '.repeat(100)), { value: null });
  assert.match(JSON.stringify(await alone('integrations.call', 'mail', 'list')), /"text":"mail list"/);

  // A press isn't enough: `gone` is not on the board, and this panel reads no `tasks.search` that
  // would let it look further.
  assert.deepEqual(await pressed(FRAME, 'point.openTask', 'gone'), { value: false });
  assert.deepEqual(await pressed(FRAME, 'tasks.run', 't', 'stop-task'), { value: { ok: true } });
  // The third argument is the review, which the step left out; the last names the panel by its
  // title.
  assert.deepEqual(ran, [['t', 'stop-task', undefined, { panel: 'Probe' }]]);
  assert.deepEqual(await pressed(FRAME, 'point.openTask', 't'), { value: true });
  await has('panel', '"openTaskIds":["t"]');

  assert.deepEqual(
    await pressed(FRAME, 'cards.emit', { id: 'board', view: 'probe', title: 'Board', width: 'wide' }),
    {
      value: 'board',
    },
  );
  const CARD = '[data-stage-entry="shown"] [data-response-card="panel"] iframe';
  await until(`document.querySelector('${CARD}')?.getBoundingClientRect().height > 200`);
  await has('card', '"revision":0');
  // The 4,096 letters become 4,098 bytes of JSON with their two quotes, just over the limit.
  assert.deepEqual(await pressed(CARD, 'cards.keep', 'x'.repeat(4_096)), {
    error: 'card.keep: a card keeps at most 4096 bytes of JSON',
  });
  await pressed(CARD, 'cards.keep', { scroll: 3 });
  await has('card', '"kept":{"scroll":3}');
  // The card on show is aimed at `u`, so the rail page sees `u` as shown while `t` stays the open
  // record.
  assert.deepEqual(await pressed(CARD, 'point.aim', 'u'), { value: true });
  await has('panel', '"shownTaskId":"u"');

  assert.match(told('panel'), /"openTaskIds":\["t"\]/);
  // It reads no tasks.
  await has('sick', '"openTaskIds":[]');

  await person.click('[data-panel-button="find"]');
  await has('panel', '"asks":{"find":1},"askedBy":{"find":"click"}');
  // A command's key, wherever the keyboard is, and its name in command search.
  await has('panel', '"keys":{"count":"Ctrl+Shift+Y"}');
  // The header button `find` is not among the keyboard's commands; only `count` is.
  const own = offered.filter(({ id }) => id.startsWith('panel:probe:'));
  assert.deepEqual(own, [{ id: 'panel:probe:count', suggestedKey: '⌘⇧Y' }]);
  // Each way to the command adds one to `asks.count`: the key makes it 1, and the choice in
  // command search makes it 2.
  window.push('amx:keyboard:command', { command: 'panel:probe:count' });
  await has('panel', '"asks":{"find":1,"count":1}');
  window.push('amx:keyboard:command', { command: 'commands.search' });
  await until(`document.querySelector('.command-search-field') === document.activeElement`);
  // The letters narrow the search to the one row titled "Count the probes", so Enter can only
  // choose that.
  for (const letter of 'probes') await person.press(letter);
  await until(`document.querySelectorAll('.command-search-row').length === 1`);
  await person.press('Enter');
  await has('panel', '"asks":{"find":1,"count":2}');

  // The keyboard comes to it as to any part of the window.
  for (let moves = 0; moves < 10 && !told('panel').includes('"focus":1'); moves += 1) {
    // How many regions lie before the panel is not fixed here, so the loop steps on until the page
    // reports focus, ten times at most.
    window.push('amx:keyboard:command', { command: 'regions.next' });
    // Gives the page time to store its new `focus` before the loop looks again.
    await person.read('new Promise((resolve) => setTimeout(resolve, 200))');
  }
  await until(`document.activeElement === document.querySelector('${FRAME}')`);

  // Whoever builds panels hears how they stand, that of a draft too.
  const mountOf = (id: string) => mounts.find((mount) => mount.id === id);
  await waitFor(() => mountOf('clock')?.state === 'failed', JSON.stringify(mounts));
  assert.deepEqual([mountOf('clock')?.why, mountOf('clock')?.draft], ['Error: no such clock', true]);
  // The size depends on layout, so it is held to bounds apart. The rest must match exactly, which
  // also shows that `probe` has no `why` and is no draft.
  const { size, ...placed } = mountOf('probe') ?? {};
  assert.deepEqual(placed, { id: 'probe', kind: 'personal', version: '1', rail: 'right', state: 'drawn' });
  assert.ok(size && size.width > 200 && size.height >= 120);
  await window.close();
});

test('a mark tells what is wrong with a panel, and has it seen to with one press each', async () => {
  const { window, person, until } = await stage.open('window');
  await until(`document.querySelector('[data-panel-mark="stopped"]')`);
  await person.click('[data-panel-mark="stopped"]');
  // Buttons are found by their place, so the order in the details matters: 0 retries, 2 asks about
  // the failing read and 3 asks for the integration again.
  const button = (place: number) => `document.querySelectorAll('.panel-details button')[${place}]`;
  await until(`${button(0)}.getBoundingClientRect().height > 0`);
  await person.read(`${button(0)}.click()`);
  await until(`${button(0)}.disabled`);
  // Resolved only after the button was seen disabled; any sooner, that state could pass unseen.
  retried.resolve({ retried: true });
  await until(`!${button(0)}.disabled`);
  await person.read(`${button(2)}.click()`);
  await until(`${button(2)}.disabled && ${button(2)}.textContent === 'Asked'`);
  // Only the last entry is compared, since `ran` may still hold those of the first test.
  assert.deepEqual(ran.at(-1), ['sick', 'failing']);
  await person.read(`${button(3)}.click()`);
  await until(`!${button(3)}.disabled`);
  assert.deepEqual(ran.at(-1), ['sick', 'mcp-notes', 'search']);
  await window.close();
});
