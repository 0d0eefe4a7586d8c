/*
 * Follows a correction from the captain's words to a crewmate, through the steerwright's offer and
 * a button in the window, to the first request of the next crewmate. One model server plays every
 * part, and a request is told apart by its tools and its last turn. Each step waits for the one
 * before, because the next crewmate can read the rule only once it has been kept.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { harbourHome } from './standins/harbourHome.ts';
import { openWindow } from './standins/homeWindow.ts';
import type { ModelAnswer, ModelRequest } from './standins/modelServer.ts';

const projects = repositoriesFolder();
const RULE = 'Spell names out in the code.';

test('a correction typed to a crewmate is kept for its project, and the next crewmate reads it', async (t) => {
  const { home, server } = await harbourHome(t);
  const { tasks, repoRegistry, ticker } = home.core.services;
  const path = repository(join(projects, 'harbour'), { 'greeting.txt': 'Hello.\n' });
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  const crewSaw: string[] = [];
  const call = (name: string, args: Readonly<Record<string, unknown>>): ModelAnswer => ({
    calls: [{ name, args }],
  });
  // Decides from the last turn alone. A tool result gets plain words, since another call after
  // each result would keep the turn from ending. A text that asks for keep_correction with op
  // "offer" and input_id 7 is answered by that call with the number 7, the repo_id found in the
  // same text, and RULE. Another op needs no more than its id, and a line that starts with "Mend"
  // spawns a crewmate.
  const steerwright = ({ turns }: ModelRequest): ModelAnswer => {
    const { role, text } = turns.at(-1) ?? { role: 'user', text: '' };
    if (role === 'tool') return 'Aye.';
    const [, op, id] = /keep_correction with op "(\w+)" and input_id (\d+)/.exec(text) ?? [];
    if (op === 'offer') {
      const [, repoId] = /repo_id ([^)]+)\)/.exec(text) ?? [];
      return call('keep_correction', { op, input_id: Number(id), repo_id: repoId, text: RULE });
    }
    if (op) return call('keep_correction', { op, input_id: Number(id) });
    const [, asked] = /\[user\]\n(Mend .*)/.exec(text) ?? [];
    if (asked === undefined) return 'Aye.';
    return call('spawn_crewmate', { title: asked, goal: asked, user_words: asked, repo_id: repo.id });
  };
  server.otherwise = (request) => {
    // Only the steerwright is given spawn_crewmate, so its presence tells the two apart. Other
    // requests are recorded whole as the crew's.
    if (request.tools.includes('spawn_crewmate')) return steerwright(request);
    crewSaw.push(JSON.stringify(request.body));
    return 'Done so far.';
  };
  // The typed message holds "spell names out" and so counts as a correction, while the two "Mend"
  // requests do not.
  server.correction = ({ turns }) =>
    /spell names out/i.test(turns.at(-1)?.text ?? '') ? 'correction' : 'other';

  await home.say('Mend the greeting.');
  await home.until(() => tasks.listActive()[0]?.activity === 'idle');
  const [task = assert.fail()] = tasks.listActive();
  const { window, person, until, type, press } = await openWindow(t, home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  });
  window.push('amx:event', { type: 'task_record_shown', taskId: task.id });
  const tab = `document.querySelector('[data-stage-entry="shown"] [data-card-tab="crewmate"]')`;
  await until(tab);
  await person.read(`${tab}.click()`);
  await until(`document.querySelector('.crewmate-tab textarea')`);
  await person.read(`document.querySelector('.crewmate-tab textarea').focus()`);
  await type('No, always spell names out. What is grtg?');
  // The message must have reached the crewmate's model before the tick below.
  await home.until(() => crewSaw.some((seen) => seen.includes('What is grtg?')));

  ticker.tick();
  await until(`document.body.textContent.includes('Keep this for future work?')`);
  await press('Keep for this project');
  // The note has to end with RULE, which is the steerwright's wording and not what the captain
  // typed.
  await home.until(() =>
    home.events.some((event) => event.type === 'steerwright_note' && event.text.endsWith(`: ${RULE}`)),
  );
  // Emptied in place, because the server's callback holds on to this same array. The first entry
  // is then from the work on the farewell.
  crewSaw.length = 0;
  await home.say('Mend the farewell.');
  await home.until(() => crewSaw.length > 0);
  // RULE differs from the typed words in its capital and its ending, so a copy of the captain's
  // message could not pass for it.
  assert(crewSaw[0]?.includes(RULE));
});
