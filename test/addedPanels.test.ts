import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const PANEL = `import type { PanelProps } from '@ambrovex/contracts';
import { useRead, useStored } from '@ambrovex/contracts';
import { Button, Label } from '@ambrovex/ui';

export default function Tides({ reads, store }: PanelProps) {
  const { value } = useRead(reads, 'tasks.board', {});
  const [turns = 0, keep] = useStored<number>(store, 'turns');
  return (
    <>
      <Label count={value?.tasks.length ?? 0}>High water</Label>
      <Button onClick={() => keep(turns + 1)}>Turned {turns} times</Button>
    </>
  );
}
`;

test('a panel that somebody else made comes with one ask and one yes, and draws on its rail', async (t) => {
  const folder = testFolder(t);
  const theirs = join(folder, 'theirs', 'tides');
  mkdirSync(theirs, { recursive: true });
  const manifest = { id: 'tides', title: 'Tides', by: 'Mara', version: '1.2.0', reads: ['tasks.board'], placement: { x: 'left', y: 'top' } };
  writeFileSync(join(theirs, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(theirs, 'panel.tsx'), PANEL);
  const server = await ModelServer.start();
  t.after(() => server.close());
  const home = await TalkingHome.start(join(folder, 'home'), `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const { say, press, until, person } = await openWindow(t, home);

  const words = `Add the panel from ${theirs}`;
  const args = { from: 'path', spec: theirs, evidence: words };
  server.answer({ calls: [{ name: 'install_plugin', args }] }, 'The card asks you.');
  await say(words);
  await home.turnsEnded(1);
  await press('Done');
  await until(`document.body.textContent.includes('Add Tides?')`);
  await new Promise((r) => setTimeout(r, 3000));
  writeFileSync('/tmp/inst/card.png', await person.picture());
  await press('Add it');
  await home.until(() => home.core.services.personalExtensions.snapshot.extensions.length > 0);
  await new Promise((r) => setTimeout(r, 6000));
  writeFileSync('/tmp/inst/panel.png', await person.picture());
});
