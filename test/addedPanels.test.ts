import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { untilInFrame } from './standins/frameDocuments.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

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

export default function Tides({ server, store }: PanelProps) {
  const [turns = 0] = useStored<number>(store, 'turns');
  return <Button onClick={() => server.call('turn')}>The tide turned {turns} times</Button>;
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
  const { home, server } = await talkingHome(t, folder);
  const { personalStore, personalExtensions } = home.core.services;
  const { say, press, until, person } = await openWindow(t, home);
  await press('Done');

  const words = `Add the panel from ${theirs}`;
  const args = { from: 'path', spec: theirs, evidence: words };
  server.answer({ calls: [{ name: 'install_plugin', args }] }, 'The card asks you.');
  await say(words);
  await until(`document.body.textContent.includes('Add Tides?')`);
  assert.deepEqual([home.cards.length, personalExtensions.snapshot.extensions], [1, []]);
  await press('Add it');
  const frame = '[data-side-panel=tides] iframe';
  await until(`document.querySelector('${frame}')?.clientHeight > 20`);
  const maker = `document.querySelector('[data-side-panel=tides] [data-side-panel-attribution]').textContent`;
  assert.equal(await person.read(maker), 'Mara');
  await person.click(frame);
  await home.until(() => personalStore.get('tides', 'turns') === 1);
});

test("a copy of the app's own Tasks panel works as an added one, and moves tasks under its own name", async (t) => {
  const folder = testFolder(t);
  const copy = join(folder, 'copy');
  cpSync(join(import.meta.dirname, '../src/panels/now'), copy, { recursive: true });
  const manifest = JSON.parse(readFileSync(join(copy, 'manifest.json'), 'utf8'));
  const own = { id: 'harbour', title: 'Harbour', by: 'Mara', placement: { x: 'left', y: 'top' } };
  writeFileSync(join(copy, 'manifest.json'), JSON.stringify({ ...manifest, ...own }));
  const { home } = await talkingHome(t, folder);
  const { tasks, homePlugins } = home.core.services;
  const id = 'buoys';
  tasks.create({ id, title: 'Paint the buoys', prompt: '', repoId: null, startPolicy: 'on-request' });
  const { press, until, person } = await openWindow(t, home);

  await homePlugins.install({ source: 'path', spec: copy });
  await until(`document.body.textContent.includes('Add Harbour?')`);
  assert.match(
    home.cards.find((card) => card.id.endsWith('harbour'))?.body ?? '',
    /Your tasks, each time on your press/,
  );
  await press('Add it');
  const button = '[data-side-panel=harbour] [data-panel-button=board]';
  await until(`document.querySelector('${button}')`);
  await person.click(button);
  const holds = (selector: string) => untilInFrame('.board', `document.activeElement.matches('${selector}')`);
  await holds('[data-board-open]');
  for (const key of [' ', 'ArrowDown', 'ArrowDown', 'Enter']) await person.press(key);
  await holds('[data-board-confirm=queue-task] [data-board-act=go]');
  assert.equal(tasks.get(id)?.startPolicy, 'on-request');
  await person.press('Enter');
  await home.until(() => tasks.get(id)?.startPolicy === 'when-ready');
  const move = tasks.timeline(id).find(({ kind }) => kind === 'note');
  assert.deepEqual([move?.actor, move?.data?.panel], ['captain', 'Harbour']);
});

async function talkingHome(t: TestContext, folder: string) {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const home = await TalkingHome.start(join(folder, 'home'), `${server.url}/v1`);
  t.after(() => home.core.dispose());
  return { home, server };
}
