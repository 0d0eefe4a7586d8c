import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { git } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import type { ModelAnswer, ModelRequest } from './standins/modelServer.ts';

const MANIFEST = (taskId: string) => ({
  title: 'Clock',
  placement: { x: 'left', y: 'top' },
  origin: { taskId },
});

/** The clock that the crewmate writes; it counts its presses in the panel's store. */
const CLOCK = (words: string) => `import { type PanelProps, useStored } from '@ambrovex/contracts';
import { Button, Label } from '@ambrovex/ui';
import { useEffect, useState } from 'react';

export default function Clock({ store }: PanelProps) {
  const [now, setNow] = useState(() => new Date());
  const [presses = 0, keep] = useStored<number>(store, 'presses');
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), 1000);
    return () => clearInterval(timer);
  }, []);
  return (
    <section style={{ display: 'grid', gap: 'var(--space-3)', justifyItems: 'start' }}>
      <Label>${words}</Label>
      <time>{now.toLocaleTimeString()}</time>
      <Button onClick={() => keep(presses + 1)}>Pressed {presses} times</Button>
    </section>
  );
}
`;

test('an ask becomes a panel on a rail, which a second ask changes and a third takes away', async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, personalExtensions, paths } = home.core.services;
  const workspace = paths.personalWorkspaceDir;
  const call = (name: string, args: Readonly<Record<string, unknown>>): ModelAnswer => ({
    calls: [{ name, args }],
  });
  const heard: string[] = [];
  let words = 'Here';
  const crewmate = ({ turns }: ModelRequest): ModelAnswer => {
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    heard.push(last.text);
    if (last.role === 'user') {
      const [, taskId = ''] = /"taskId": "([^"]+)"/.exec(last.text) ?? [];
      const files = { 'manifest.json': JSON.stringify(MANIFEST(taskId)), 'panel.tsx': CLOCK(words) };
      const writes = Object.entries(files).map(([name, text]) => `cat > clock/${name} <<'END'\n${text}\nEND`);
      return call('bash', { command: ['mkdir -p clock', ...writes, 'echo written'].join('\n') });
    }
    if (/written/.test(last.text)) return call('place_panel', {});
    if (/is placed/.test(last.text))
      return call('report', { text: `The clock says ${words}`, finished: true });
    return '';
  };
  const steerwright = ({ turns }: ModelRequest): ModelAnswer => {
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    if (last.role === 'tool') return 'Aye.';
    const [task] = tasks.listActive();
    if (task && last.text.includes('The clock says')) {
      return call('settle_task', {
        ...{ task_id: task.id, mode: 'done', why: 'finished' },
        closing_sentence: 'The clock is up.',
      });
    }
    if (last.text.includes('Remove the clock')) {
      return call('personalize', { action: 'remove', evidence: 'Remove the clock', surface: 'clock' });
    }
    return call('spawn_crewmate', {
      title: 'Clock',
      goal: 'A clock',
      user_words: last.text,
      personal_ui: true,
    });
  };
  server.otherwise = (request) =>
    request.tools.includes('spawn_crewmate') ? steerwright(request) : crewmate(request);
  const isDone = (count: number) => () =>
    tasks.list().filter(({ intent, status }) => intent?.kind === 'personal-ui' && status === 'done')
      .length === count;
  const clock = () => personalExtensions.snapshot.extensions.find(({ id }) => id === 'clock');

  await home.say('Make me a clock.');
  await home.until(isDone(1));
  assert.deepEqual([clock()?.title, clock()?.error, clock()?.running], ['Clock', null, false]);
  assert.equal(git(workspace, 'log', '-1', '--format=%an %s'), 'Ambrovex The clock says Here');
  const first = clock()?.frame?.version;
  words = 'There';
  await home.say('It shall say There.');
  await home.until(isDone(2));
  assert.notEqual(clock()?.frame?.version, first);

  await home.say('Remove the clock');
  await home.until(() => clock() === undefined);
  assert.equal(existsSync(join(workspace, 'clock')), false);
  assert.equal(git(workspace, 'log', '-1', '--format=%s'), "remove clock on the captain's word");
  assert.equal(git(workspace, 'status', '--short'), '');
});
