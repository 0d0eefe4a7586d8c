import assert from 'node:assert/strict';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { EMPTY_FIRST_RUN } from '../src/shared/records/firstRun.ts';
import { readInFrame } from './standins/frameDocuments.ts';
import { openWindow } from './standins/homeWindow.ts';
import { ModelServer } from './standins/modelServer.ts';
import { PATIENCE_MS } from './standins/patience.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { testFolder } from './standins/testCore.ts';

const SHOWN = '[data-stage-entry="shown"]';

/** Reads in the board as soon as there is one, and waits there for what comes. */
const board = {
  read: (expression: string) => readInFrame('[data-board]', expression),
  async becomes(expression: string, value: unknown = true) {
    const end = Date.now() + PATIENCE_MS;
    for (let now = await board.read(expression); now !== value; now = await board.read(expression)) {
      if (Date.now() > end) assert.equal(now, value, expression);
      await new Promise((resolve) => setTimeout(resolve, 30));
    }
  },
  /** The task whose tile has the keyboard. */
  holds: (taskId: string) =>
    board.becomes(`document.activeElement.closest('[data-board-tile]')?.dataset.boardTile`, taskId),
};

test('the board shows a full record, takes its keys and tells the next message what it is about', async (t) => {
  const home = await TalkingHome.start(testFolder(t));
  t.after(() => home.core.dispose());
  const { tasks } = home.core.services;
  const file = (id: string, title: string, blockedBy: readonly string[] = []) =>
    tasks.create({ id, title, prompt: '', repoId: null, startPolicy: 'on-request', blockedBy });
  tasks.atomic(() => {
    for (let place = 0; place < 300; place += 1) {
      file(`d${place}`, `Did number ${place}`);
      tasks.close(`d${place}`, { status: 'done', reason: 'finished', actor: 'steerwright' });
    }
    for (let place = 10; place < 70; place += 1) {
      // Queued work that waits for other work stays in its lane.
      file(`b${place}`, `Mend number ${place}`, place < 60 ? [] : ['b10']);
    }
  });

  const messages: unknown[] = [];
  const { person, until, window } = await openWindow(t, home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
    'amx:converse': (message) => {
      messages.push(message);
      return { ok: true };
    },
  });
  const command = (name: string) => window.push('amx:keyboard:command', { command: `panel:now:${name}` });
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await person.press(key);
  };

  await until(`document.querySelector('[data-side-panel="now"] iframe')`);
  command('board');
  await board.holds('b10');
  await press('ArrowDown');
  await until(`document.querySelector('[data-key-summary="b11"]')`);
  // Asked for again, it is the same board, and nothing moves.
  command('board');
  await press('ArrowDown');
  await board.holds('b12');
  assert.equal(await person.read(`document.querySelectorAll('[data-response-card=panel]').length`), 1);

  await press('Enter');
  await until(`document.querySelector('${SHOWN} [data-card-title]')?.textContent === 'Mend number 12'`);
  await press('Escape');
  await until(`document.querySelector('${SHOWN} [data-response-card=panel]')`);
  await board.becomes(`document.querySelector('[data-board-selected]')?.dataset.boardTile`, 'b12');
  // The keyboard is in the message now: it is about the task that is selected behind it.
  await until('document.activeElement.matches("[data-message-field=main-message]")');
  await person.read(`document.execCommand('insertText', false, 'This one first')`);
  await press('Enter');
  await until(`document.activeElement.value === ''`);
  assert.match(JSON.stringify(messages), /This one first.*"taskId":"b12"/);

  command('board-backlog');
  await board.becomes(`document.querySelector('[data-board]').dataset.board`, 'backlog');
  await board.holds('b12');
  await press('End');
  await board.holds('b69');
  await press(' ', 'ArrowDown', 'Enter');
  await board.becomes(`document.activeElement.dataset.boardAct`, 'go');
  assert.equal(tasks.get('b69')?.startPolicy, 'on-request');
  await press('Enter');
  await board.holds('b68');
  assert.equal(tasks.get('b69')?.startPolicy, 'when-ready');
  tasks.starts.setQueued('b68', 'queue-task', { actor: 'steerwright' });
  await board.holds('b67');
  await board.becomes(`document.querySelector('[data-board-live]').textContent.includes('moved to Queued')`);

  command('board-done');
  await board.becomes(`document.querySelector('.board-pager-place').textContent`, '1–48');
  await board.becomes(`document.activeElement.closest('[data-board-lane=landed]') !== null`);
  await press('End');
  await board.becomes(`document.querySelector('.board-pager-place').textContent`, '289–300');
  await window.close();
});

test('a copy of the Tasks panel comes in as anybody’s panel does, and moves tasks under its own name', async (t) => {
  const folder = testFolder(t);
  const theirs = join(folder, 'theirs');
  cpSync('src/panels/now', theirs, { recursive: true, filter: (path) => !path.endsWith('.test.ts') });
  const manifest = JSON.parse(readFileSync(join(theirs, 'manifest.json'), 'utf8'));
  const own = { ...manifest, id: 'lanes', title: 'Lanes', by: 'Mara', api: 2 };
  writeFileSync(join(theirs, 'manifest.json'), JSON.stringify(own));
  const server = await ModelServer.start();
  t.after(() => server.close());
  const home = await TalkingHome.start(join(folder, 'home'), `${server.url}/v1`);
  t.after(() => home.core.dispose());
  const { tasks } = home.core.services;
  tasks.create({ id: 'b', title: 'Mend it', prompt: '', repoId: null, startPolicy: 'on-request' });
  const { say, press, until, person, window } = await openWindow(t, home, {
    'amx:app:first-run': () => EMPTY_FIRST_RUN,
  });

  const words = `Add the panel from ${theirs}`;
  const args = { from: 'path', spec: theirs, evidence: words };
  server.answer({ calls: [{ name: 'install_plugin', args }] }, 'The card asks you.');
  await say(words);
  await until(`document.body.textContent.includes('Add Lanes?')`);
  assert.match(JSON.stringify(home.cards), /Your tasks, each time on your press/);
  await press('Add it');
  await until(`document.querySelector('[data-side-panel=lanes] iframe')?.clientHeight > 20`);
  window.push('amx:keyboard:command', { command: 'panel:lanes:board' });
  await board.holds('b');
  for (const key of [' ', 'ArrowDown', 'ArrowDown', 'Enter']) await person.press(key);
  await board.becomes(`document.activeElement.dataset.boardAct`, 'go');
  await person.press('Enter');
  await home.until(() => tasks.get('b')?.startPolicy === 'when-ready');
  assert.match(JSON.stringify(tasks.timeline('b')), /lanes/i);
  await window.close();
});
