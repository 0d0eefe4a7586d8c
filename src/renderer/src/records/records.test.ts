/*
 * Runs the task record in a real page whose `amx:` calls are answered from variables in this
 * module. A test sets `task` through `show`, presses controls by script, waits until the page
 * shows the expected words, and then compares what the page asked for. The tests share one page
 * and run in order, so each begins on top of what the one before left open. Expressions for the
 * page are written as strings, since they are evaluated there and not in this process.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { CALM, PageStage, type ShownPage } from '../../../../test/standins/page.ts';
import { untilTaken } from '../../../../test/standins/untilTaken.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';

const MINUTE_MS = 60_000;
/**
 * Read once, so that every time in the fixtures is relative to the same moment.
 */
const now = Date.now();

/**
 * The base that the other tasks are spread from. Its log runs from Step 0, twelve minutes old, to
 * Step 11, one minute old, which is more than the eight lines that Activity shows at first.
 */
const WORKING: TaskDetail = {
  id: 't1',
  key: 'WEB-12',
  projectId: 'p1',
  parentId: null,
  kind: 'work',
  title: 'Sign in with a passkey',
  goal: 'People sign in as WEB-14 says.',
  priority: 0,
  status: 'active',
  activity: 'running',
  closedReason: null,
  startPolicy: 'on-request',
  flags: { blocked: false, held: false, needsYou: false, ready: false },
  blockedBy: [],
  blocks: ['WEB-14'],
  children: { total: 0, closed: 0, closedIds: [] },
  createdAt: now,
  updatedAt: now,
  startedAt: now,
  closedAt: null,
  pinnedAt: null,
  backlogSince: null,
  assignee: null,
  model: null,
  repo: null,
  delivery: null,
  outcomeSummary: null,
  waitingCardId: null,
  executionDeviceId: null,
  ...{ parts: [], deliverable: 'change', merging: 'alone', care: 'standard' },
  activityLog: Array.from({ length: 12 }, (_, place) => ({
    kind: 'note',
    text: `Step ${place}`,
    at: now - (12 - place) * MINUTE_MS,
    folded: [],
  })),
  cards: [],
  asks: [],
};
const PLANNED: TaskDetail = { ...WORKING, status: 'open', activity: null, startedAt: null };
/**
 * Stands on the board beside `task`, so that the link to WEB-14 has a record to open.
 */
const OTHER: TaskDetail = { ...PLANNED, id: 't2', key: 'WEB-14', title: 'The other task', blocks: [] };
const waiting = { id: 't2', key: 'WEB-14', title: 'The other task' };

/**
 * The handlers below read `task` and `refusal` when they are called, so a test changes the answers
 * by assigning to them.
 */
let task = WORKING;
let refusal: string | undefined;
/**
 * Takes both the operations that were run, with their arguments, and the addresses that were
 * opened, in the order of the calls.
 */
const asked: unknown[][] = [];
const board = (): TaskBoard => ({ seq: 1, at: now, projects: [], tasks: [task, OTHER], links: [] });
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:tasks:board': board,
  'amx:tasks:detail': (id) => [task, OTHER].find((one) => one.id === id) ?? null,
  'amx:task:run': (...args) => {
    asked.push(args);
    return refusal === undefined ? { ok: true } : { ok: false, text: refusal };
  },
  'amx:app:open-external': (url) => {
    asked.push([url]);
    return { ok: true };
  },
});
let page: ShownPage;
before(async () => {
  page = await stage.open('window');
});
after(() => stage.close());
beforeEach(() => {
  // Emptied in place because the handlers hold this same array. `task` isn't reset here, so each
  // test shows its own.
  asked.length = 0;
  refusal = undefined;
});

const SHOWN = '[data-stage-entry=shown]';
/**
 * Gives undefined while no record is shown, so a wait on it goes on instead of throwing.
 */
const title = `document.querySelector('${SHOWN} [data-card-title]')?.textContent`;
const FRAME = `${SHOWN} iframe`;
/** As a key presses it: on a busy computer the pointer would find that the control has moved. */
const press = (selector: string) => page.person.read(`document.querySelector('${selector}').click()`);

/**
 * `task` is set first, because both the pushed board and the answer to a detail read are made from
 * it. The board goes out before the event, so the row is known when the record opens. Waiting for
 * the title keeps a test from pressing on the record shown before.
 */
async function show(detail: TaskDetail): Promise<void> {
  task = detail;
  page.window.push('amx:tasks:board', { ...board(), seq: board().seq });
  page.window.push('amx:event', { type: 'task_record_shown', taskId: detail.id });
  await page.until(`${title} === ${JSON.stringify(detail.title)}`);
}

test('a record opens at the word of the home, follows its task, and leads to the tasks that it names', async () => {
  const issue = { number: 65, url: 'https://code.example/issues/65' };
  const modelReason = { rule: 'R10', asked: 'low', served: 'low' } as const;
  const rows = [{ id: 'a', drives: 'Signs in on a phone.', result: 'Passed live' }];
  const liveValidation = { line: 'Demonstrated for this version. 1 of 1 driven.', rows };
  const part = { ...PLANNED, id: 't9', key: 'WEB-9', title: 'The form' };
  await show({
    ...{ ...WORKING, issue, model: 'xai/grok-9', modelReason, liveValidation },
    parent: { id: 't0', key: 'WEB-1', title: 'Accounts' },
    parts: [{ ...part, status: 'done', closedReason: 'merged', closedAt: 1 }],
    children: { total: 1, closed: 1, closedIds: ['t9'] },
  });
  await page.until(`document.querySelector('${SHOWN} [data-record-validation]')?.textContent
    .includes('Demonstrated for this version')`);
  // textContent joins label and value without a space, hence 'Part ofWEB-1' and 'Issue#65' below.
  const fact = (name: string) => `document.querySelector('${SHOWN} [data-record-fact=${name}]')?.textContent`;
  await page.until(`${fact('parent')} === 'Part ofWEB-1'`);
  await press(`${SHOWN} [data-record-fact=children] button`);
  // Matches a button that is still folded after the first press; if there were none, the click
  // would throw and fail the test.
  await press(`${SHOWN} [data-record-fact=children] button[aria-expanded=false]`);
  await page.until(
    `document.querySelector('${SHOWN} .record-part-row')?.textContent === 'The formWEB-9Done'`,
  );
  const why = `document.querySelector('${SHOWN} [data-task-fact=model] .fact-note')?.textContent`;
  await page.until(`${why} === 'Looking up or explaining from what is here'`);
  await press(`${SHOWN} [data-record-fact=issue] button`);
  await page.until(`document.querySelector('${SHOWN} [data-record-fact=issue]').textContent === 'Issue#65'`);
  // `splice` also empties the list, so the comparison further down sees the operation alone.
  assert.deepEqual(asked.splice(0), [[issue.url]]);
  const bar = `document.querySelector('${SHOWN} [data-record-footer]')`;
  assert.deepEqual(await page.person.read(`({ ...${bar}.dataset })`), {
    recordFooter: 'bar',
    recordEnd: 'stop-task',
    recordNext: 'none',
  });
  // No event is pushed this time, just the board: the open record has to notice its changed row
  // and read the detail again.
  task = { ...WORKING, activity: 'interrupted', problem: 'The connection dropped.' };
  page.window.push('amx:tasks:board', board());
  await page.until(`document.querySelector('[data-record-attention][data-danger]')?.textContent ===
    'Work was interruptedThe connection dropped.'`);
  await page.until(`${bar}.dataset.recordNext === 'continue'`);
  await press(`${SHOWN} [data-record-slot=next] button`);
  // The answer is back once nothing is marked as pending.
  await page.until(`!document.querySelector('${SHOWN} [data-pending]')`);
  // The third argument is undefined because only a press that passes drop effects sends a review
  // of them.
  assert.deepEqual(asked, [['t1', 'continue-task', undefined]]);

  await press(`${SHOWN} [data-record-goal] button`);
  await page.until(`${title} === 'The other task'`);
});

test('what the captain said stands folded under the goal, and opens as it was written', async () => {
  const { person, until } = page;
  // Long enough to be folded, and with a blank line in it, whose presence tells the full words
  // from the folded ones.
  const long = `Let people sign in\n\nwith a passkey, ${'as they do elsewhere, '.repeat(12)}please.`;
  // The empty text is expected to show as 'A picture'.
  const texts = [long, '', 'Soon'];
  const asks = texts.map((text, place) => ({ id: `m${place}`, text, at: now - MINUTE_MS }));
  await show({ ...WORKING, asks, updatedAt: now + 1 });
  // innerText follows the styles, so line breaks show up in it only where they are rendered;
  // textContent would hold them in both states.
  const said = `[...document.querySelectorAll('.asked-words > p')].map((each) => each.innerText)`;
  // Takes the place of the outer `press` in this test, finding a button by its first words. It
  // returns the button, so the wait looks again as long as there is none.
  const press = (words: string) =>
    until(`(() => {
      const button = [...document.querySelectorAll('[data-stage-entry=shown] button')]
        .find((each) => each.textContent.startsWith('${words}'));
      button?.click();
      return button;
    })()`);
  await press('You said');
  await until(`${said}.length === 3 && document.querySelector('.asked-words').checkVisibility()`);
  // Folded, each run of white space is rendered as one space, so the expected words are reduced
  // the same way.
  assert.deepEqual(await person.read(said), [long.replace(/\s+/g, ' '), 'A picture', 'Soon']);
  await press('Show all');
  // The doubled backslash leaves an escape for the page's own script to read; a single one would
  // put a raw line break into its string.
  await until(`${said}[0].includes('\\n\\n')`);
  await press('Show less');
  await until(`!${said}[0].includes('\\n')`);
});

test('a drop says what it takes along, and a refusal stays on the record', async () => {
  await show({ ...PLANNED, dropEffects: { parts: [], waiting: [waiting], underway: [] } });
  const words = `document.querySelector('${SHOWN} .record-bar-words').textContent`;
  // Drops in two steps: the first press turns the footer into a question, and the second, in the
  // slot of the next step, confirms it.
  const drop = async () => {
    await page.until(`document.querySelector('${SHOWN} [data-record-end=drop-task]')`);
    await press(`${SHOWN} [data-record-slot=end] button`);
    await page.until(`document.querySelector('[data-record-footer=confirm]')`);
    assert.equal(await page.person.read(words), 'Drop this task? WEB-14 would wait for it in vain.');
    await press(`${SHOWN} [data-record-slot=next] button`);
  };
  // The home refuses the first drop, and its words must take the place of the question while the
  // record stays.
  refusal = 'WEB-15 waits for it as well.';
  await drop();
  await page.until(`${words} === 'WEB-15 waits for it as well.'`);
  refusal = undefined;
  await drop();
  // A drop that was accepted closes the record, so its title goes away.
  await page.until(`${title} !== 'Sign in with a passkey'`);
  // Entry 0 is the refused drop and entry 1 the accepted one. The waiting task is sent as its id
  // alone, 't2', not as the whole entry.
  assert.deepEqual(asked[1], ['t1', 'drop-task', { parts: [], waiting: ['t2'], underway: [] }]);
});

test("the record's own document draws each view, and keeps what is open in it", async () => {
  // Characters 7 up to but not including 24 are "pull request #612".
  const change = { url: 'https://code.example/612', from: 7, to: 24 };
  const line = { kind: 'pr_opened', text: 'Opened pull request #612.', at: now, folded: [], change };
  // Added at the end of the log, which makes it the newest and so the first line drawn.
  await show({ ...WORKING, activityLog: [...WORKING.activityLog, line] });
  await press(`${SHOWN} [data-card-tab=activity]`);
  await page.until(`document.querySelector('${FRAME}').offsetHeight > 200`);
  // A mark on the iframe element itself. It would be gone if leaving the tab made a new iframe, so
  // finding it again below proves that the same one was kept.
  await page.person.read(`document.querySelector('${FRAME}').dataset.first = ''`);
  await press(`${SHOWN} [data-card-tab=crewmate]`);
  // An element that isn't rendered has a height of 0, so this waits until the frame is hidden.
  await page.until(`document.querySelector('${FRAME}').offsetHeight === 0`);
  await press(`${SHOWN} [data-card-tab=activity]`);
  await page.until(`document.querySelector('${FRAME}[data-first]')?.offsetHeight > 200`);
  // The link stands in the first line, and its press opens the page.
  const pressLink = async () => {
    // Focus starts on the frame each time, so that Tab moves to the first control inside it, the
    // link.
    await page.person.read(`document.activeElement.blur(), document.querySelector('${FRAME}').focus()`);
    await page.person.press('Tab');
    await page.person.press('Enter');
  };
  await untilTaken(pressLink, () => asked.length > 0);
  // Just the first entry is compared, so a repeated press of the link does no harm.
  assert.deepEqual(asked[0], ['https://code.example/612']);
});

test('a program, whose work a script does, has no crewmate to speak to', async () => {
  const tabs = `[...document.querySelectorAll('${SHOWN} [data-card-tab]')].map(({ dataset }) => dataset.cardTab).join()`;
  // The new title tells this record from the earlier ones, which `show` needs for its wait.
  await show({ ...WORKING, title: 'Mend all' });
  await page.until(`${tabs} === 'info,cards,activity,crewmate'`);
  // The mark is set on the board's row alone; the detail is still answered from `task`, without
  // it. The tabs therefore have to follow the board.
  const program = { ...board(), tasks: [{ ...task, program: true as const }] };
  page.window.push('amx:tasks:board', program);
  await page.until(`${tabs} === 'info,cards,activity'`);
});
