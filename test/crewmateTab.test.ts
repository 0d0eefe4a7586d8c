/*
 * Drives the crewmate's tab in a real window while a scripted model decides when the crewmate may
 * go on. The order of the queued answers is the backbone: an edit, two held requests, then a plain
 * sentence. Each hold freezes the crewmate at a known point, which lets the test look at the
 * queued message, the live text and the stop without racing the model. At the end the edit left in
 * the working copy is used to try closing the task.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { CrewHome, serveModels } from './standins/crewHome.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

const folder = repositoriesFolder();
/** The newest line of a kind. */
const line = (kind: string) => `[...document.querySelectorAll('[data-crew-line="${kind}"]')].at(-1)`;

test('the captain watches a crewmate, speaks to it while its command runs, and stops it with one press', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  const userData = testFolder(t);
  serveModels(userData, server);
  const home = await CrewHome.start(userData);
  t.after(() => home.stop());
  // One line becomes three: 'Hello, wrold' goes, and 'Hello, world.', 'Good to see you.' and
  // 'Begin' come. The diff further down therefore shows one removed row and three added ones.
  const edits = [{ oldText: 'wrold', newText: 'world.\nGood to see you.\nBegin' }];
  server.answer({ calls: [{ name: 'edit', args: { path: 'greeting.txt', edits } }] });
  // `asked` settles when the request arrives, and the request then stays open until `release`. The
  // second hold is not released at all, so that turn is still running when Stop is pressed.
  const [atWork, further] = [server.hold(), server.hold()];
  server.answer('I begin anew.');
  const project = repository(join(folder, 'one'), { 'greeting.txt': 'Hello, wrold\n' });
  await home.commission('t1', 'Mend the greeting.', project);

  const { window, person, until, type, press } = await openWindow(t, home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  });
  const say = async (words: string) => {
    await person.read(`document.querySelector('.crewmate-tab textarea').focus()`);
    await type(words);
  };
  window.push('amx:event', { type: 'task_record_shown', taskId: 't1' });
  const tab = `document.querySelector('[data-stage-entry="shown"] [data-card-tab="crewmate"]')`;
  await until(tab);
  await person.read(`${tab}.click()`);
  await until(`document.activeElement.matches('.crewmate [data-card-tab="crewmate"]')`);
  // The second request means that the edit is done and the crewmate now waits for the model.
  await atWork.asked;
  await until(`document.querySelector('[data-stage-entry="shown"] [data-crew-status="working"]')`);
  // The held model sends no text, so a piece of the answer is broadcast by hand to see it drawn
  // live.
  home.core.services.broadcastEvent({ type: 'assistant_delta', taskId: 't1', text: 'I look for the' });
  await until(`document.querySelector('[data-live]')?.textContent === 'I look for the'`);
  await say('Keep the comma.');
  await until(`${line('sent')}?.textContent.includes('Keep the comma.')`);
  // With the request still held, the message cannot have reached the model, so its line carries
  // the queued mark.
  await until(`${line('sent')}.querySelector('[data-crew-queued]')`);
  // The queued message travels with the request that follows this command's result, so that
  // request's last turn ends in the captain's words.
  atWork.release({ calls: [{ name: 'bash', args: { command: 'seq 40' } }] });
  assert.match((await further.asked).turns.at(-1)?.text ?? '', /Keep the comma\.$/);
  await until(`!document.querySelector('[data-crew-queued]')`);
  await until(`${line('tool')}?.textContent.includes('40 lines')`);
  // Delivery takes the mark off the line that was already there, and does not draw the message a
  // second time.
  assert.equal(await person.read(`document.querySelectorAll('[data-crew-line="sent"]').length`), 1);

  // Takes the first tool line, the edit, where `line('tool')` would give the newest one, the `seq
  // 40` command.
  const edit = `document.querySelector('[data-crew-line="tool"]')`;
  await person.read(`${edit}.querySelector('[data-crew-fold]').focus()`);
  await person.press('Enter');
  await until(`${edit}.querySelector('[data-diff]')`);
  const rows = `[...${edit}.querySelectorAll('[data-diff]')].map(({ dataset }) => dataset.diff)`;
  assert.deepEqual(await person.read(rows), ['removed', 'added', 'added', 'added']);

  // The request behind `further` is still open here, so the turn can only end by the press. The
  // next message then gets the one answer that is left.
  await press('Stop', '.crewmate-status');
  await until(`${line('stopped')}?.textContent.includes('You stopped its turn.')`);
  await until(`document.querySelector('[data-crew-status="idle"]')`);
  await say('Begin anew.');
  await until(`${line('said')}?.textContent.includes('I begin anew.')`);

  // What it left in its working copy holds the close, until that is gone.
  const { tasks } = home.core.services;
  const shown = '[data-stage-entry="shown"]';
  // Closing takes two presses on buttons with the same words, told apart by the footer that holds
  // them.
  const closeAsDone = async () => {
    await press('Close as done', `${shown} [data-record-footer=bar]`);
    await press('Close as done', `${shown} [data-record-footer=confirm]`);
  };
  await press('Info', '.crewmate');
  await closeAsDone();
  await until(`document.querySelector('${shown} .record-bar-words')?.textContent.includes('working copy')`);
  // Throws away the uncommitted edit, after which the very same two presses close the task.
  git(tasks.get('t1')?.worktreeDir ?? '', 'checkout', '.');
  await closeAsDone();
  await until(`document.querySelector('${shown} [data-record-status]')?.textContent.includes('Done')`);
  assert.equal(tasks.get('t1')?.closedReason, 'finished');
});
