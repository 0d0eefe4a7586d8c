/*
 * Has crewmates write small panels for the window and follows them from draft to rail to removal.
 * In the first test one model server plays both the steerwright, which hands out and settles the
 * work, and the crewmate, which writes the files and places the panel. What the panel shows is
 * read from its store, which also has to outlast a restart and a rewrite. The second test builds
 * two panels at once and checks that drafts, commits and removal keep to their own task.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { git } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import { openWindow } from './standins/homeWindow.ts';
import type { ModelAnswer, ModelRequest } from './standins/modelServer.ts';
import { TalkingHome } from './standins/talkingHome.ts';

const MANIFEST = { title: 'Clock', placement: { x: 'right', y: 'top' } };

/** The clock that the crewmate writes. It counts its presses in the panel's store, and keeps there what it shows. */
const clockPage = (words: string) => `import { type PanelProps, useStored } from '@ambrovex/contracts';
import { Button, Label } from '@ambrovex/ui';
import { useEffect, useState } from 'react';

export default function Clock({ store, theme }: PanelProps) {
  const [now, setNow] = useState(() => new Date());
  const [presses = 0, keep] = useStored<number>(store, 'presses');
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), 1000);
    return () => clearInterval(timer);
  }, []);
  useEffect(() => void store.set('shows', \`${words} \${presses} \${theme}\`), [presses, theme]);
  return (
    <section style={{ display: 'grid', gap: 'var(--space-2)', padding: '0 6px' }}>
      <Label>${words}</Label>
      <time style={{ fontSize: 'var(--text-xl)' }}>{now.toLocaleTimeString()}</time>
      <Button onClick={() => keep(presses + 1)}>Presses: {presses}</Button>
    </section>
  );
}
`;

/**
 * The two selectors tell a placed panel from one that is only being tried. Both end at the iframe,
 * so neither matches before a frame is there.
 */
const ON_RAIL = '[data-side-panel="clock"] iframe';
const DRAFT = '[data-panel-draft="clock"] iframe';

test('an ask becomes a panel on a rail, which a second ask changes and a third takes away', async (t) => {
  const { home: first, server } = await harbourHome(t);
  /** The home that the window is before; a restart puts another in its place. */
  const home = { core: first.core };
  const { window, person, until } = await openWindow(t, home);
  const { userData, personalWorkspaceDir: workspace } = first.core.services.paths;
  const call = (name: string, args: Readonly<Record<string, unknown>>): ModelAnswer => ({
    calls: [{ name, args }],
  });
  // Each ask adds two entries, the number of frames on the rail while the draft was drawn and then
  // the tool's answer. So placed[0] and placed[2] are the counts of the first and second ask.
  const placed: string[] = [];
  let words = 'Here';
  const crewmate = async ({ turns }: ModelRequest): Promise<ModelAnswer> => {
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    if (last.role === 'user') {
      // The task id from the brief goes into the manifest's origin, which ties the folder to the
      // task that writes it.
      const [, taskId] = /"taskId": "([^"]+)"/.exec(last.text) ?? [];
      const manifest = JSON.stringify({ ...MANIFEST, origin: { taskId } });
      // The quoted END keeps the shell from expanding the backticks and the ${...} in the page's
      // source.
      const write = (name: string, text: string) => `cat > clock/${name} <<'END'\n${text}\nEND`;
      const files = [write('manifest.json', manifest), write('panel.tsx', clockPage(words))];
      return call('bash', { command: ['mkdir -p clock', ...files, 'echo written'].join('\n') });
    }
    // The word is echoed last in the command, so it tells that the files have been written.
    if (/written/.test(last.text)) {
      // The window draws it out of sight, and the rail keeps what it had.
      await until(`document.querySelector('${DRAFT}')`);
      placed.push(String(await person.read(`document.querySelectorAll('${ON_RAIL}').length`)));
      return call('place_panel', {});
    }
    // Other tool results, such as the one for the report, get an empty answer, which calls no
    // further tool.
    if (!/is placed/.test(last.text)) return '';
    placed.push(last.text);
    return call('report', { text: `The clock says ${words}`, finished: true });
  };
  const steerwright = ({ turns }: ModelRequest): ModelAnswer => {
    const last = turns.at(-1) ?? { role: 'user', text: '' };
    // Tool results are dealt with first, so that each message to the steerwright leads to one call
    // and then ends.
    if (last.role === 'tool') return 'Aye.';
    const [task] = home.core.services.tasks.listActive();
    if (task && last.text.includes('The clock says')) {
      const closing = { closing_sentence: 'The clock is up.' };
      return call('settle_task', { task_id: task.id, mode: 'done', why: 'finished', ...closing });
    }
    if (last.text.includes('Remove the clock')) {
      return call('personalize', { action: 'remove', evidence: 'Remove the clock', surface: 'clock' });
    }
    // Whatever is neither a finished report nor a removal starts a crewmate, so the second ask, to
    // change the words, comes here too.
    return call('spawn_crewmate', { title: 'Clock', goal: 'A clock', personal_ui: true });
  };
  // Both speak to the same server. The steerwright is known by being offered the tool that starts
  // crewmates.
  server.otherwise = (request) =>
    request.tools.includes('spawn_crewmate') ? steerwright(request) : crewmate(request);
  const done = () =>
    home.core.services.tasks
      .list()
      .filter(({ intent, status }) => intent?.kind === 'personal-ui' && status === 'done').length;
  // The page stores its words, presses and theme as one line, so "Here 1 dark" means one press
  // under the dark theme.
  const shows = (what: string) => () => home.core.services.personalStore.get('clock', 'shows') === what;

  await first.say('Make me a clock.');
  await first.until(() => done() === 1);
  assert.equal(placed[0], '0');
  assert.match(placed[1] ?? '', /^clock "Clock" is placed\. The window draws it on the right rail/);
  assert.equal(git(workspace, 'log', '-1', '--format=%an %s'), 'Ambrovex chore: The clock says Here');
  await until(`document.querySelector('${ON_RAIL}') && !document.querySelector('${DRAFT}')`);
  await first.until(shows('Here 0 dark'));
  const { x, bottom } = (await person.read(
    `(({ x, bottom }) => ({ x, bottom }))(document.querySelector('${ON_RAIL}').getBoundingClientRect())`,
  )) as { readonly x: number; readonly bottom: number };
  // The button is inside the frame, so it is pressed by position: 30 pixels in from the left edge
  // and 12 up from the bottom, as it is the last item in the grid. The call that follows at once
  // lets go again.
  await (await person.holdAt({ x: x + 30, y: bottom - 12 }))();
  await first.until(shows('Here 1 dark'));

  await first.core.dispose();
  const again = await TalkingHome.start(userData);
  t.after(() => again.core.dispose());
  home.core = again.core;
  // The window was opened before this core existed, so the new core's events have to be passed on
  // to it here.
  again.core.events.subscribe((channel, payload) => window.push(channel, payload));
  // Without this the line from before the restart would satisfy the wait at once. The presses are
  // kept, so a freshly drawn panel has to come back with 1.
  again.core.services.personalStore.delete('clock', 'shows');
  await person.read('void location.reload()');
  await again.until(shows('Here 1 dark'));
  await again.core.dispatch('amx:settings:appearance:set', [
    { ...(await again.core.dispatch('amx:settings:appearance:get', [])), theme: 'light' },
  ]);
  await again.until(shows('Here 1 light'));
  // An open card would take the rails' room.
  for (const { id } of again.cards) await again.core.dispatch('amx:cards:close', [id]);
  await person.resize({ width: 960, height: 640 });
  // The frame can be in the document and still be hidden, so its visibility is asked for, the CSS
  // property included.
  await until(`document.querySelector('${ON_RAIL}').checkVisibility({ visibilityProperty: true })`);

  // The crewmate reads this when it writes the page, so it must change before the second ask is
  // said.
  words = 'There';
  await again.say('It shall say There.');
  await again.until(() => done() === 2);
  // The older clock was still on the rail while the draft of the new one was drawn.
  assert.equal(placed[2], '1');
  // The count of 1 was stored under the older page, so the rewrite has kept the panel's store.
  await again.until(shows('There 1 light'));

  await again.say('Remove the clock');
  await until(`!document.querySelector('${ON_RAIL}')`);
  assert.equal(existsSync(join(workspace, 'clock')), false);
  // The panel leaves the rail with its folder, which is committed a moment later.
  const removed = "chore: remove clock on the captain's word";
  while (git(workspace, 'log', '-1', '--format=%s') !== removed) await delay(100);
  assert.equal(git(workspace, 'status', '--short'), '');
  // Removal also clears what the panel had stored, such as its presses.
  await again.until(() => again.core.services.personalStore.get('clock', 'presses') === undefined);
  await again.until(() =>
    again.events.some((event) => event.type === 'personalized' && event.text === 'Clock removed'),
  );
});

test('panels that are built side by side are kept apart, each until its task ends', async (t) => {
  const { home, server } = await harbourHome(t);
  const { personalExtensions, supervisor, tasks, paths } = home.core.services;
  const { intake, sessions } = supervisor.members;
  server.otherwise = ({ turns }) => {
    const { role, text = '' } = turns.at(-1) ?? {};
    // Both crewmates share this handler, so each is known by the goal in its first user turn:
    // "Goal: tides" makes the folder tides.
    const [, id] = /Goal: (\w+)/.exec(turns.find((turn) => turn.role === 'user')?.text ?? '') ?? [];
    if (role !== 'user') return `A ${id} is begun.`;
    const [, taskId] = /"taskId": "([^"]+)"/.exec(text) ?? [];
    const manifest = JSON.stringify({ origin: { taskId } });
    const page = 'export default () => null';
    const command = `mkdir ${id}; echo '${manifest}' > ${id}/manifest.json; echo '${page}' > ${id}/panel.tsx`;
    return { calls: [{ name: 'bash', args: { command } }] };
  };
  const begin = (goal: string) =>
    intake.commission({ title: goal, intent: { goal, userWords: '', kind: 'personal-ui' } });
  // Promise.all keeps the order of its list, so this is the clock's task whichever of the two
  // begins first.
  const [{ taskId }] = await Promise.all([begin('clock'), begin('tides')]);
  const drafts = () => personalExtensions.snapshot.drafts.map(({ id }) => id).join();
  await home.until(() => drafts() === 'clock,tides');
  const commits = () =>
    git(paths.personalWorkspaceDir, 'log', '-2', '--format=%s', '--name-only').split('\n').filter(Boolean);
  // A commit gives its subject and then two file names, so the subjects stand at 0 and 3. If one
  // commit held both panels, place 3 would be a file name and the wait would go on.
  while (!commits()[0]?.startsWith('chore: A ') || !commits()[3]?.startsWith('chore: A ')) {
    await delay(100);
  }
  const kept = (id: string) => [`chore: A ${id} is begun.`, `${id}/manifest.json`, `${id}/panel.tsx`];
  // Either crewmate may commit first, so both lists are sorted before they are compared.
  assert.deepEqual(commits().toSorted(), [...kept('clock'), ...kept('tides')].toSorted());

  assert.equal(await sessions.releaseConversation(taskId), true);
  // Letting the conversation go does not end the task, so the clock still counts as being built
  // and cannot be removed.
  await assert.rejects(personalExtensions.remove('clock'), /still being built/);
  const steerwright = { actor: 'steerwright', via: 'test', decision: null } as const;
  await sessions.interruptCrewmate(taskId, 'cancel', steerwright);
  // Cancelling the clock's task takes away its draft alone; the other crewmate's stays.
  await home.until(() => drafts() === 'tides');
  assert.deepEqual([tasks.get(taskId)?.status, tasks.get(taskId)?.closedReason], ['dropped', 'cancelled']);
  // The clock's committed folder outlives its cancelled task, so there is still something to
  // remove and a commit to make.
  assert.deepEqual(await personalExtensions.remove('clock'), { removed: true, committed: true });
  // Neither panel was ever placed, so the list of extensions is empty although one draft remains.
  assert.deepEqual(personalExtensions.snapshot.extensions, []);
});
