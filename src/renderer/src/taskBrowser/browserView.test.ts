/*
 * Drives the whole browser view in a real window, with the home replaced by the handlers given to
 * PageStage. The test pushes facts, frames and keyboard commands in, reads the document through
 * selectors, and checks what the view sent back in the shared lists asked, inputs and sizes. It is
 * one long run whose steps build on each other: watch, take, use, return, point, send the note,
 * and at last a page that has stopped. The lists outlive the steps, so asked is emptied after each
 * check.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../test/standins/page.ts';
import type {
  TaskBrowserFact,
  TaskBrowserInput,
  TaskBrowserSize,
} from '../../../shared/browser/taskBrowser.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';

/** A page of one colour, 4 by 4 pixels; the frame says how large the page is. */
const PICTURE =
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAAgGBgcGBQgHBwcJCQgKDBQNDAsLDBkSEw8UHRofHh0aHBwgJC4nICIsIxwcKDcpLDAxNDQ0Hyc5PTgyPC4zNDL/wAALCAAEAAQBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAAB//EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AVN//2Q==';
/**
 * Has no control field, so the view only watches. The test hands the page to the captain by
 * pushing this fact with control added, and takes it back by pushing it plain.
 */
const OPEN: Extract<TaskBrowserFact, { state: 'open' }> = {
  ...{ state: 'open', session: 's', generation: 2, site: 'shop.example', url: 'https://shop.example/' },
  ...{ title: 'Shop', size: { width: 1280, height: 800 } },
};
/**
 * The same session and generation as in OPEN, since take and return must send back those of the
 * fact they were pressed on.
 */
const HANDLE = { session: 's', generation: 2 };
const TASK = {
  ...{ id: 't1', key: 'WEB-12', projectId: 'p1', parentId: null, kind: 'work', title: 'The shop', goal: 'g' },
  ...{ priority: 0, status: 'active', activity: 'running', closedReason: null, startPolicy: 'on-request' },
  flags: { blocked: false, held: false, needsYou: false, ready: false },
  ...{ blockedBy: [], blocks: [], children: { total: 0, closed: 0, closedIds: [] } },
  ...{ createdAt: 1, updatedAt: 1, startedAt: 1, closedAt: null, pinnedAt: null, backlogSince: null },
  ...{ assignee: null, model: null, repo: null, delivery: null, outcomeSummary: null, waitingCardId: null },
  ...{ executionDeviceId: null, parts: [], deliverable: 'change', merging: 'alone', care: 'standard' },
  ...{ activityLog: [], cards: [], asks: [], browser: OPEN },
} satisfies TaskDetail;

const asked: unknown[][] = [];
const inputs: TaskBrowserInput[] = [];
const sizes: TaskBrowserSize[] = [];
/** Pictures come only to who asked for them. */
const watched = Promise.withResolvers<void>();
/** The home's answer to what the crewmate may see of the page, which can take its time. */
const still = Promise.withResolvers<{ readonly ok: true }>();
/**
 * Records a call under its name and agrees to it. Take and return share one list, so the checks
 * also show that no other recorded call came between.
 */
const noted =
  (name: string) =>
  (...args: unknown[]) => {
    asked.push([name, ...args]);
    return { ok: true } as const;
  };
const board: TaskBoard = { seq: 1, at: 1, projects: [], tasks: [TASK], links: [] };
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:tasks:board': () => board,
  'amx:tasks:detail': () => TASK,
  'amx:browser:watch': () => {
    // Tells the test that the view has asked to watch. It waits for this before it pushes a frame.
    watched.resolve();
    return { watching: true };
  },
  'amx:browser:unwatch': () => ({ ok: true }),
  'amx:browser:size': (_task, size) => {
    sizes.push(size);
    return { ok: true };
  },
  'amx:browser:still': () => still.promise,
  'amx:browser:take': noted('take'),
  'amx:browser:return': noted('return'),
  'amx:browser:reopen': () => ({ ok: false, text: 'Four are open.' }),
  'amx:browser:input': (_task, _handle, sent) => {
    // Inputs arrive in batches. They are flattened here, because the checks look at their order
    // and not at how they were grouped.
    inputs.push(...sent);
    return { ok: true };
  },
  'amx:task:steer': (_task, words, more) => {
    // Keeps only the number of pictures, as the picture data itself is not compared.
    asked.push(['steer', words, more?.images?.length]);
    return { ok: true };
  },
});
after(() => stage.close());

const SHOWN = '[data-stage-entry=shown]';
/**
 * Returns source text to be evaluated in the window, not an element. That is why it can be put
 * into longer expressions below.
 */
const found = (selector: string) => `document.querySelector('${SHOWN} ${selector}')`;
const PAGE = found('[data-browser-page]');

test('the captain watches, takes, uses and returns a task’s page, and points at it, all by keyboard', async () => {
  const { window, person, until } = await stage.open('window', '', { width: 960, height: 640 });
  const command = (name: string) => window.push('amx:keyboard:command', { command: name });
  const told = (fact: TaskBrowserFact) => window.push('amx:browser:fact', { taskId: 't1', fact });
  window.push('amx:event', { type: 'task_record_shown', taskId: 't1' });
  await until(found('[data-card-tab=browser]'));
  command('cards.show-browser');
  await until(found('[data-browser-state=watching]'));
  await watched.promise;
  // The picture is 4 by 4, but the frame says 1280 by 800. Places on the page must follow the
  // frame's numbers.
  window.push('amx:browser:frame', { taskId: 't1', picture: PICTURE, width: 1280, height: 800 });
  await until(PAGE);
  command('browser.page');
  await until(`document.activeElement === ${PAGE}`);
  // Pressed while only watching. The check after the take finds inputs still empty, which shows
  // that this key went nowhere.
  await person.press('a');
  assert.match(
    String(await person.read(`${found('[data-browser-way=back]')}.ariaLabel`)),
    /^Back: the crewmate/,
  );

  command('browser.control');
  await until(`${found('[data-browser-control=take]')}`);
  // Each read is a round trip to the window, which gives the handlers time to run before the list
  // is looked at again.
  while (asked.length === 0) await person.read('0');
  assert.deepEqual(asked.splice(0), [['take', 't1', HANDLE]]);
  assert.deepEqual([inputs, sizes], [[], []], 'whoever watches sends nothing');
  // With kept set, the return will first ask about the sign-in.
  told({ ...OPEN, control: 'captain', kept: true, keepAs: 'shop.example' });
  await until(`document.activeElement === ${PAGE} && ${found('[data-browser-state=captain]')}`);
  await person.press('a');
  await person.press('Escape');
  await person.read(`${PAGE}.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true,
    clipboardData: (() => { const data = new DataTransfer(); data.setData('text/plain', 'pasted'); return data; })() }))`);
  // Presses a quarter of the way across, which is x 320 on a page 1280 wide. It returns how many
  // page pixels one screen pixel covers, for the tolerance below.
  const place = await person.read(`(() => {
    const { left, top, width, height } = ${PAGE}.getBoundingClientRect();
    const at = { bubbles: true, clientX: left + width / 4, clientY: top + height / 2, detail: 1 };
    ${PAGE}.dispatchEvent(new MouseEvent('mousedown', at));
    return 1280 / width;
  })()`);
  while (!inputs.some(({ kind }) => kind === 'pointer')) await person.read('0');
  const typed = inputs.map((one) =>
    'key' in one ? `${one.type} ${one.key}` : 'text' in one ? one.text : one.kind,
  );
  // Escape belongs to the page while the captain has it, so it is among the keys sent. The paste
  // comes as a whole text and not as key presses.
  assert.deepEqual(typed.slice(0, 5), ['down a', 'up a', 'down Escape', 'up Escape', 'pasted']);
  const press = inputs.find((one) => one.kind === 'pointer' && one.type === 'down');
  // Allows an error of one screen pixel, counted in page pixels, and one page pixel more.
  assert(press?.kind === 'pointer' && Math.abs(press.x - 320) <= Number(place) + 1);

  // The size is sent only after the room has settled, so it has to be waited for.
  while (sizes.length === 0) await person.read('0');
  const room = await person.read(`(({ clientWidth, clientHeight }) => clientWidth / clientHeight)(
    ${found('[data-browser-screen]')})`);
  // The default runs only when the list is empty, and then fails the test at once.
  const [{ width, height } = assert.fail()] = sizes;
  // The window is only 960 wide, yet the page is asked to be at least 1280. What must match is the
  // proportion of the room, to within 0.01.
  assert(width >= 1280 && Math.abs(width / height - Number(room)) < 0.01, 'it fills its room');

  command('browser.control');
  await until(found('[data-browser-return=asking]'));
  // The fact carries no rule, so 'ask' is the checked choice and this picks 'automatic'.
  await person.read(`${found('.task-browser-rule input[type=radio]:not(:checked)')}.click()`);
  // The second press sends. No words were typed, so the expected call has keep alone.
  command('browser.control');
  while (asked.length === 0) await person.read('0');
  assert.deepEqual(asked.splice(0), [
    ['return', 't1', HANDLE, { keep: { site: 'shop.example', automatic: true } }],
  ]);

  // The page goes back to the crewmate, and the pointing that follows happens while the captain
  // only watches.
  told(OPEN);
  await until(found('[data-browser-point]'));
  command('cards.point-at');
  await until(`document.activeElement === ${found('[data-browser-pointing]')}`);
  await person.press('ArrowRight');
  await person.press('Enter');
  await until(`document.activeElement.closest('[data-note-popover]')`);
  // Answered only now, after the mark is made and its popover is open, so marking does not have to
  // wait for the home. Without a PNG the shown still is what gets sent.
  still.resolve({ ok: true });
  await person.read(`document.execCommand('insertText', false, 'too small')`);
  await person.press('Enter');
  await until(found('[data-page-notes="1"]'));
  await person.read(`${found('[data-page-notes] .kit-button[data-variant=primary]')}.click()`);
  await until(`!${found('[data-page-notes]')}`);
  // The list was emptied after the return, so its first entry is the steer call that carries the
  // note.
  const [[, words, pictures] = assert.fail()] = asked;
  // The words name the page's address and then the mark by its number, followed by the comment.
  // The number is 1, as no other mark was waiting.
  assert.match(String(words), /https:\/\/shop\.example\/:\n- marked 1 .*: too small$/);
  assert.equal(pictures, 1);

  told({ ...OPEN, state: 'stopped', stopped: 'idle', at: 1 });
  await until(`${found('[data-browser-state=stopped]')}?.textContent.includes('after 30 minutes unused')`);
  await person.read(`${found('[data-browser-reopen]')}.click()`);
  // The refused reopening must show the home's own text, unchanged.
  await until(`${found('[role=alert]')}?.textContent === 'Four are open.'`);
});
