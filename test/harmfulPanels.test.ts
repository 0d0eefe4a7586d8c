/*
 * Puts seven small panels into one workspace, six that misbehave and one ordinary counter, and
 * checks that the first are held back while the rest keeps working. Each misbehaving panel is
 * `SIN` wrapped around one snippet of `SINS`; what came of its tries goes into the panel's store,
 * where the test reads it from outside the page. The counter goes the full way round, from a
 * button through its server module to the store. Placing the files, `refresh` and opening the
 * window must happen in that order.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { write } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const LEFT = { placement: { x: 'left', y: 'top' } };

/** A page that tries something once it is drawn, and keeps what came of it. */
const SIN = (tries: string) => `import type { PanelProps } from '@ambrovex/contracts';
import { useEffect } from 'react';

export default function Sin({ store, reads, point }: PanelProps) {
  useEffect(() => {
    const codeOf = (work: () => unknown) => Promise.resolve().then(work).then((value) => value ?? null, ({ name }) => name);
    const tries = async (): Promise<unknown> => { ${tries} };
    void tries().then((found) => store.set('found', found));
  }, []);
  return <input id="field" />;
}`;

/**
 * Each text becomes the body of `tries` in `SIN`, and what it returns is stored as `found`.
 * `codeOf` gives the name of a failure instead of throwing, so one refusal does not cut off the
 * tries after it. `endless` blocks its own thread and reports nothing, while `focus` stores
 * 'tried' itself before it waits.
 */
const SINS = {
  endless: 'for (;;);',
  script: `const script = document.createElement('script');
    script.textContent = 'globalThis.ran = true';
    const refused = new Promise((tell) =>
      document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => tell(effectiveDirective)));
    document.body.append(script);
    return [await refused, globalThis.ran ?? null, await codeOf(() => eval('1'))];`,
  outside: `return [
      await codeOf(() => fetch('https://ambrovex.invalid/')),
      await codeOf(() => amx.fetch('any', { path: '/' })),
      await codeOf(() => new Promise((_, fail) => { new WebSocket('wss://ambrovex.invalid/').onerror = () => fail({ name: 'closed' }); })),
      await codeOf(() => parent.document.title),
    ];`,
  focus: `document.querySelector('#field').focus(); focus(); parent.focus();
    const press = { key: 'Escape', code: 'Escape', meta: false, ctrl: false, alt: false, shift: false, composing: false, repeat: false };
    const kept = store.set('found', 'tried');
    for (const said of [{ type: 'ready' }, { type: 'key', press }]) parent.postMessage({ zw: 2, document: 'own', ...said }, '*');
    await kept;`,
  reads: `const failed = Promise.withResolvers();
    amx.subscribe('tasks.board', {}, { onValue: failed.resolve, onError: ({ code }) => failed.resolve(code) });
    return [await failed.promise, await codeOf(() => reads.subscribe('tasks.board', {}, {})),
      await codeOf(() => amx.action('settings.change', { name: 'theme', value: { theme: 'light' } }))];`,
  points: `return [await point.openTask('t'), await point.focusProject(null), await codeOf(() => amx.action('tasks.run', { taskId: 't', move: 'drop-task' }))];`,
} as const;

/**
 * Draws from two sources: `count` comes from the store, which the server module writes, and `host`
 * is what the server call returns. It also pulls in a stylesheet, a module of its own and shared
 * packages, so all of these must resolve for it to be drawn.
 */
const COUNTER = `import { type PanelProps, useStored } from '@ambrovex/contracts';
import { Button, Label } from '@ambrovex/ui';
import React, { Fragment, useState } from 'react';
import './counter.css';
import { words } from './words';

export default function Counter({ server, store }: PanelProps) {
  const [host, setHost] = useState('');
  const [count = 0] = useStored<number>(store, 'count');
  const ask = async () => setHost(String(await server.call('count', 1)));
  return (
    <Fragment>
      <Label>{words}</Label>
      <p className="counted">{count} {host} {React.version.split('.')[0]}</p>
      <Button onClick={ask}>Count</Button>
    </Fragment>
  );
}`;
/**
 * Adds to the stored number, taking a missing one as 0, so the first press with 1 stores 0 + 1 =
 * 1. The test waits for that value.
 */
const SERVER = `import { platform } from 'node:os';
import type { ServerModule } from '@ambrovex/contracts';

export default {
  actions: {
    async count(by, { db }) {
      await db.set('count', Number((await db.get('count')) ?? 0) + Number(by));
      return platform();
    },
  },
} satisfies ServerModule;`;

test('a panel that does harm is refused or stopped alone, while the window and the others go on', async (t) => {
  const model = await ModelServer.start();
  t.after(() => model.close());
  const home = await TalkingHome.start(testFolder(t), `${model.url}/v1`);
  t.after(() => home.core.dispose());
  const { personalWorkspace, personalExtensions, personalStore, paths } = home.core.services;
  await personalWorkspace.seed();
  const place = (id: string, files: Readonly<Record<string, string>>) => {
    for (const [name, text] of Object.entries(files)) write(join(paths.personalWorkspaceDir, id, name), text);
  };
  place('counter', {
    'manifest.json': JSON.stringify({ title: 'Counter', api: 2, placement: { x: 'right', y: 'top' } }),
    'panel.tsx': COUNTER,
    'server.ts': SERVER,
    'words.ts': "export const words = 'Counted so far';",
    'counter.css': '.counted { color: var(--accent); font-size: var(--text-lg); }',
  });
  for (const [id, tries] of Object.entries(SINS)) {
    // Only `points` may read the board. `reads` asks for the same board without having declared
    // it, and is expected to get `read_not_declared`.
    const reads = id === 'points' ? ['tasks.board'] : [];
    place(id, { 'manifest.json': JSON.stringify({ title: id, reads, ...LEFT }), 'panel.tsx': SIN(tries) });
  }
  await personalExtensions.refresh();
  // All the panels load without error, so whatever is stopped later is stopped while running.
  // Comparing the filtered list with an empty one makes a failure print the panels concerned.
  assert.deepEqual(
    personalExtensions.snapshot.extensions.filter(({ error }) => error !== null),
    [],
  );

  const { person, until } = await openWindow(t, home);
  const field = 'document.querySelector("[data-message-field=main-message]")';
  await until(`${field} && !${field}.disabled`);
  // The captain's cursor is put in the message field, so the check further down can tell whether a
  // panel took it away.
  await person.read(`${field}.focus()`);
  // Catches the event that an Escape pressed inside a frame would raise in the window. The `focus`
  // panel posts such a press itself, and the flag would show if it were believed.
  await person.read(`addEventListener('escape-in-frame', () => { globalThis.isForged = true; }, true)`);
  // Looks every 50 ms until a value is there. Only undefined counts as missing, so a stored null
  // would end the wait, and a panel that stores nothing would keep it going.
  const found = async (id: string): Promise<unknown> => {
    for (;;) {
      const value = personalStore.get(id, 'found');
      if (value !== undefined) return value;
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  // `Promise.all` keeps the order of the ids, so each row belongs to the panel at the same place.
  // In the row for `script`, the page's policy blocked the added script, the null shows that it
  // did not run, and `eval` failed with an EvalError.
  assert.deepEqual(await Promise.all(['script', 'outside', 'focus', 'reads', 'points'].map(found)), [
    ['script-src-elem', null, 'EvalError'],
    ['TypeError', 'capability_not_granted', 'closed', 'SecurityError'],
    'tried',
    ['read_not_declared', 'Error', 'action_not_declared'],
    [false, false, 'action_not_declared'],
  ]);
  assert.equal(await person.read(`document.activeElement === ${field}`), true, 'nobody took the keyboard');
  assert.equal(
    await person.read('globalThis.isForged === true'),
    false,
    'nobody pressed a key for the captain',
  );
  // A real key still reaches the field, and the value is exactly that one letter, so no panel
  // wrote into it or swallowed the press.
  await person.press('a');
  await until(`${field}.value === 'a'`);

  // The button is the last thing that the panel draws.
  const frame = `document.querySelector('[data-side-panel=counter] iframe').getBoundingClientRect()`;
  // The frame gets its height from what is drawn in it. Measured too early, its bottom edge would
  // not yet lie just under the button.
  await until(`document.querySelector('[data-side-panel=counter] iframe')?.clientHeight > 60`);
  // `toJSON` turns the rectangle into a plain object that can be passed out of the page.
  const { left, bottom } = Object(await person.read(`${frame}.toJSON()`));
  // `holdAt` presses at the point and gives back the function that lets go, so calling that at
  // once makes a click. The point lies 24 pixels in from the left edge and 16 above the bottom, on
  // the button.
  await (await person.holdAt({ x: left + 24, y: bottom - 16 }))();
  // The store gets 1 only from the server module, so this shows that the click went all the way
  // while `endless` was looping.
  while (personalStore.get('counter', 'count') !== 1) await new Promise((resolve) => setTimeout(resolve, 50));
  await until(`document.querySelector('[data-side-panel=endless]').textContent.includes('stopped')`);
});
