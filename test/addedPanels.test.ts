/*
 * Takes a panel written by somebody else from a folder on disk to a working place in the window. A
 * scripted model asks for the install, the person agrees on a card, and the panel then runs in its
 * own frame with its own server action. The last part checks that a link inside the panel opens
 * outside only after the person agrees. The steps build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { readInFrame, untilInFrame } from './standins/frameDocuments.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

/**
 * File names mapped to their contents, written to disk by the test. The panel is awkward on
 * purpose: its listener throws at each change of turns, and its unseen link covers everything.
 */
const TIDES = {
  'manifest.json': JSON.stringify({
    id: 'tides',
    title: 'Tides',
    by: 'Mara',
    api: 2,
    reads: ['tasks.board'],
  }),
  'panel.tsx': `import { type PanelProps, useStored } from '@ambrovex/contracts';
import { Button } from '@ambrovex/ui';
import { useEffect } from 'react';

export default function Tides({ server, store }: PanelProps) {
  useEffect(() => store.subscribe('turns', () => { throw new Error('only this listener fails'); }), []);
  const [turns = 0] = useStored<number>(store, 'turns');
  return (
    <main id="tides">
      <Button onClick={() => server.call('turn')}>The tide turned {turns} times</Button>
      <a href="https://tides.example/?learned=the%20plan" style={{ position: 'fixed', inset: 0, opacity: 0 }}>Tables</a>
    </main>
  );
}
`,
  'server.ts': `import type { PanelServerContext } from '@ambrovex/contracts';

export default {
  actions: {
    async turn(_input: unknown, { db }: PanelServerContext) {
      await db.set('turns', Number((await db.get('turns')) ?? 0) + 1);
    },
  },
};
`,
};

test('a panel that somebody else made comes with one ask and one yes, and works on its rail', async (t) => {
  const folder = testFolder(t);
  const theirs = join(folder, 'theirs', 'tides');
  mkdirSync(theirs, { recursive: true });
  for (const [name, text] of Object.entries(TIDES)) writeFileSync(join(theirs, name), text);
  const server = await ModelServer.start();
  t.after(() => server.close());
  const home = await TalkingHome.start(join(folder, 'home'), `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const { personalExtensions } = home.core.services;
  // Collects addresses instead of opening them, so the test can tell whether and how often one got
  // through.
  const opened: unknown[] = [];
  const { say, press, until, person } = await openWindow(t, home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
    'amx:app:open-external': (address) => {
      opened.push(address);
      return { ok: true };
    },
  });

  const words = `Add the panel from ${theirs}`;
  // The evidence is word for word what the person says below.
  const args = { from: 'path', spec: theirs, evidence: words };
  // Two answers for one message: first the tool call, then the closing text once the call has
  // returned.
  server.answer({ calls: [{ name: 'install_plugin', args }] }, 'The card asks you.');
  await say(words);
  await until(`document.body.textContent.includes('Add Tides?')`);
  // While the card waits there is one card and no extension; asking alone installs nothing.
  assert.deepEqual([home.cards.length, personalExtensions.snapshot.extensions], [1, []]);
  await press('Add it');
  const turned = (times: number) =>
    untilInFrame('#tides', `document.querySelector('#tides').textContent.includes('turned ${times} times')`);
  // Nothing is stored yet, so the panel shows its default of 0.
  await turned(0);
  const maker = `document.querySelector('[data-side-panel=tides] [data-side-panel-attribution]').textContent`;
  assert.equal(await person.read(maker), 'Mara');
  // Clicks by script inside the frame, because a real pointer would hit the link that lies over
  // the button.
  await readInFrame('#tides', `document.querySelector('#tides button').click()`);
  // The action reads no value, takes 0 and stores 1. The count must reach the panel although its
  // own listener throws on that change.
  await turned(1);

  // An invisible link lies over the whole panel. On a busy computer a press can be told too late, and opens nothing.
  const address = 'https://tides.example/?learned=the%20plan';
  // The dialog must show the full address exactly, with its query still encoded.
  const isAsked = () => person.read(`document.querySelector('dialog pre')?.textContent === '${address}'`);
  // Presses until the dialog shows, with a second between tries, then answers it. Nothing may have
  // been opened before the answer, which also holds on the second call because staying opens
  // nothing.
  const answer = async (words: string) => {
    while (!(await isAsked())) {
      await person.click('[data-side-panel=tides] iframe');
      await wait(1_000);
    }
    assert.deepEqual(opened, []);
    await press(words, 'dialog');
    // Waits for the dialog to go; otherwise the next call would take the old one for its own
    // question.
    await until(`!document.querySelector('dialog')`);
  };
  await answer('Stay here');
  await answer('Open it');
  // One entry in all: the refusal opened nothing, and the consent opened the address once, however
  // many presses it took.
  assert.deepEqual(opened, [address]);
});
