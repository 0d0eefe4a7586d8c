/*
 * Runs the real window against a home whose answers are made up here, and checks how the words of
 * a card lead further: finding text, task keys, the origin of a task and what follows a merge. A
 * test shows one card, acts as the person would and waits for expressions evaluated in the page.
 * The tests share one page, the card list and the log of requested keys, so they run in order and
 * each begins by showing a card of its own or emptying the log.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { CALM, PageStage, type ShownPage, SMALLEST_WINDOW } from '../../../../test/standins/page.ts';
import { untilTaken } from '../../../../test/standins/untilTaken.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import type { TaskOriginLine } from '../../../shared/records/taskOrigin.ts';

const now = Date.now();
/**
 * The one task that the board lists. Its note 'Drew the form.' is what the summary of SCR-2 has to
 * show.
 */
const OPEN: TaskDetail = {
  id: 't2',
  key: 'SCR-2',
  projectId: 'p1',
  parentId: null,
  kind: 'work',
  title: 'Sign in with a passkey',
  goal: null,
  priority: 0,
  status: 'active',
  activity: 'running',
  closedReason: null,
  startPolicy: 'on-request',
  flags: { blocked: false, held: false, needsYou: false, ready: false },
  blockedBy: [],
  blocks: [],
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
  activityLog: [{ kind: 'note', text: 'Drew the form.', at: now, folded: [] }],
  cards: [],
  asks: [],
};
/** Work that the board no longer lists. */
const OLD: TaskDetail = {
  ...OPEN,
  id: 't1',
  key: 'SCR-1',
  title: 'Old work',
  status: 'done',
  activity: null,
};

/**
 * The title holds the word "lantern", which is one of the matches that the find test counts.
 */
function card(id: string, body: string): Card {
  return {
    id,
    title: `The lantern of ${id}`,
    body,
    author: 'crewmate',
    priority: 30,
    meta: '',
    status: 'ready',
    createdAt: 1,
    actions: [{ id: 'go', label: 'Go on', default: true }],
    offerId: `${id}-o`,
    seen: true,
  };
}

let cards: readonly Card[] = [];
/**
 * One entry for each request, so its length tells how often the home was asked and an entry tells
 * for which keys.
 */
const keysAsked: string[][] = [];
/**
 * The handlers read the variables when they are called, so a test changes the answers by assigning
 * a new list. The thread gives the same message for whatever card is asked about, and the lookup
 * by keys knows SCR-1 alone.
 */
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [...cards],
  'amx:cards:thread': (cardId) => ({
    cardId,
    messages: [{ id: 1, cardId, who: 'captain', text: 'Which LANTERN?', at: 1 }],
  }),
  'amx:tasks:board': () => ({ seq: 1, at: now, projects: [], tasks: [OPEN], links: [] }),
  'amx:tasks:detail': (id) => [OPEN, OLD].find((task) => task.id === id) ?? null,
  'amx:tasks:origin': (taskId): TaskOriginLine | null =>
    taskId === OPEN.id
      ? { kind: 'chose', at: now, choice: 'Go on', card: 'Next?', text: 'With care', through: 0 }
      : null,
  'amx:tasks:keys': (keys) => {
    keysAsked.push(keys);
    return keys.includes(OLD.key) ? [OLD] : [];
  },
});
let page: ShownPage;
before(async () => {
  page = await stage.open('window');
  // Gathers the messages that arrive at the window, so that a test can wait for one that a body's
  // frame has sent.
  await page.person.read(`addEventListener('message', ({ data }) => (window.heard ??= []).push(data))`);
});
after(() => stage.close());

const SHOWN = '[data-stage-entry=shown]';
const FRAME = `${SHOWN} [data-card-body] iframe`;
const FIELD = `document.querySelector('${SHOWN} [data-card-find]')`;
const shownId = `document.querySelector('${SHOWN}')?.dataset.entryId`;
const summary = `document.querySelector('[data-key-summary]')?.dataset.keySummary`;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * The list is replaced before the push, so a request for it gives the same card. The messages are
 * emptied first too: otherwise the 'initialized' of an earlier body would end the wait before this
 * one is ready.
 */
async function show(shown: Card): Promise<void> {
  cards = [shown];
  await page.person.read('window.heard = []');
  page.window.push('amx:cards', [...cards]);
  await page.until(`${shownId} === '${shown.id}' && heard.some((message) => message?.initialized)`);
}

/** A place in the shown body, from its start. */
async function placeAt(x: number, y: number): Promise<{ readonly x: number; readonly y: number }> {
  // The page hands back both numbers as one text, such as "240 96". With x 34 and y 12 that makes
  // the window's point 274, 108.
  const [left, top] = String(
    await page.person.read(
      `(({ left, top }) => left + ' ' + top)(document.querySelector('${FRAME}').getBoundingClientRect())`,
    ),
  ).split(' ');
  return { x: Number(left) + x, y: Number(top) + y };
}

/** Rests the pointer on a key so far down until its summary shows. */
async function restOnKey(y: number, taskId: string): Promise<void> {
  // The pointer switches between 34 and 35 pixels, so that a repeated try is a real move and not a
  // rest at the place where it already is.
  let tries = 0;
  await untilTaken(
    async () => page.person.restAt(await placeAt(34 + (tries++ % 2), y)),
    () => page.person.read(`${summary} === '${taskId}'`),
  );
}

async function type(words: string): Promise<void> {
  for (const letter of words) await page.person.press(letter);
}

const count = (words: string) =>
  page.until(`${FIELD}?.querySelector('[role=status]').textContent === '${words}'`);

test('find counts title, body, fold and thread, shows each match, and gives the keyboard back', async () => {
  // Forty lines push the last match more than 1000 pixels down, so it can only come into sight by
  // scrolling.
  const long = Array.from({ length: 40 }, (_, place) => `<p>Line ${place}</p>`).join('');
  await show(
    card(
      'find',
      `<details><summary>More</summary><p>A folded lantern.</p></details>${long}<p>The last lan<b>tern</b>.</p>`,
    ),
  );
  await page.person.resize(SMALLEST_WINDOW);
  // Until the card has taken in its new size, the field moves from under the pointer.
  await untilTaken(
    () => page.person.click(`${SHOWN} [data-message-field=reply]`),
    () => page.person.read(`document.activeElement.dataset.messageField === 'reply'`),
  );
  // A click made by script doesn't move the keyboard, so the reply field still has it when find
  // opens. That is where Escape has to bring it back.
  await page.person.read(`document.querySelector('${SHOWN} [data-find-open]').click()`);
  await page.until(`document.activeElement === ${FIELD}?.querySelector('input')`);
  // The four matches are the title, the folded paragraph, the last line, whose word is split by a
  // bold tag, and "LANTERN" in the thread. Case makes no difference.
  await type('Lantern');
  await count('1 of 4');
  // Two steps lead from the first match to the third, which is the last line of the body.
  await page.person.press('Enter');
  await page.person.press('Enter');
  await count('3 of 4');
  // The last line's match is in sight through the body and the card.
  await page.until(`(() => {
    const place = heard.findLast(({ type }) => type === 'find-shown')?.place;
    const frame = document.querySelector('${FRAME}').getBoundingClientRect();
    const card = document.querySelector('${SHOWN} [data-card-body]').getBoundingClientRect();
    return place?.top > 1000 && frame.top + place.top >= card.top && frame.top + place.bottom <= card.bottom;
  })()`);
  await page.person.press('Escape');
  await page.until(`${FIELD} === null && document.activeElement.dataset.messageField === 'reply'`);
  // No highlight is left, and the Escape that closed find has not put the card away as well.
  assert.deepEqual(await page.person.read(`[CSS.highlights.size, ${shownId}]`), [0, 'find']);

  // This time find is opened from its button, which is gone while the field is there. The keyboard
  // must go to the button that is drawn anew.
  await page.person.read(`document.querySelector('${SHOWN} [data-find-open]').focus()`);
  await page.person.press('Enter');
  await page.until(`document.activeElement === ${FIELD}?.querySelector('input')`);
  assert.equal(await page.person.read(`document.querySelector('${SHOWN} [data-find-open]')`), null);
  // Its middle is in the body's frame.
  await page.person.click(`${SHOWN} [data-card-body]`);
  await page.until(`document.activeElement === document.querySelector('${FRAME}')`);
  // The keyboard is inside the body's frame now, so the Escape has to find its way out of it to
  // close find.
  await page.person.press('Escape');
  await page.until(`${FIELD} === null && document.activeElement.matches('[data-find-open]')`);
  await page.person.resize({ width: 1280, height: 800 });
});

test("a task's key shows its summary and opens its record, which leads back to the card", async () => {
  // The three lines lie 34 pixels apart, at 12, 46 and 80. They hold a key on the board, a key
  // that the home must be asked for, and a word that merely looks like a key.
  await show(card('keys', '<p>SCR-2</p><p>SCR-1</p><p>UTF-8</p>'));
  await restOnKey(12, 't2');
  assert.match(
    String(await page.person.read(`document.querySelector('[data-key-summary]').textContent`)),
    /Drew the form/,
  );
  // Escape takes the summary away first and leaves the card standing.
  await page.person.press('Escape');
  await page.until(`${summary} === undefined`);
  assert.equal(await page.person.read(shownId), 'keys');
  await restOnKey(46, 't1');
  await page.person.restAt(await placeAt(34, 80));
  await page.until(`${summary} === undefined`);
  // SCR-2 is missing from the request, since the board already lists it.
  assert.deepEqual(keysAsked.at(-1), ['SCR-1', 'UTF-8']);
  // holdAt gives back the function that lets go. Calling it at once turns the hold into a click.
  await (await page.person.holdAt(await placeAt(34, 12)))();
  await page.until(`${shownId} === 'task:t2' && document.querySelector('${SHOWN} [data-card-leave]')`);
  await page.person.read(`document.querySelector('${SHOWN} [data-card-leave]').click()`);
  await page.until(`${shownId} === 'keys'`);
});

test('a merge card says what led to its task and what follows the merge, and leads to the tasks it names', async () => {
  // GONE-1 belongs to no task that the home knows, and has to be named all the same.
  await show({
    ...card('merge', '<p>It greets everybody.</p>'),
    taskId: OPEN.id,
    afterMerge: [{ title: 'Translate it', goal: 'g', waitsFor: [OPEN.key, 'GONE-1'] }],
    requiredActions: [{ label: 'Turn the old page off', how: 'Under Pages.' }],
  });
  const strip = `document.querySelector('${SHOWN} [data-after-merge]')`;
  // innerText follows the letter case that the styles set, so the text is compared in lower case.
  assert.equal(
    await page.person.read(`${strip}.innerText.replace(/\\s+/g, ' ').toLowerCase()`),
    `after merging, the crew starts translate it waits on ${OPEN.key.toLowerCase()}, gone-1 after merging, you need to… turn the old page off under pages.`,
  );
  const asked = `document.querySelector('${SHOWN} [data-asked]')?.innerText`;
  // The origin begins folded into one line with "Show all". Unfolded, the choice and the words
  // with it stand on lines of their own.
  await page.until(
    `${asked}?.replace(/\\s+/g, ' ').startsWith('You chose on “Next?” Go on With care Show all')`,
  );
  await page.person.read(`document.querySelector('${SHOWN} [data-asked] button').click()`);
  await page.until(`${asked}.includes('Go on\\nWith care')`);
  await page.person.read(`${strip}.querySelector('button').click()`);
  await page.until(`${shownId} === 'task:${OPEN.id}'`);
  await page.person.read(`document.querySelector('${SHOWN} [data-card-leave]').click()`);
});

test('a hostile body opens nothing, and its ten thousand keys ask the home for a few', async () => {
  // The earlier tests have asked for keys too, and the count below has to begin at zero.
  keysAsked.length = 0;
  // Ten thousand different keys, and beside them one key repeated ten thousand times.
  const keys = Array.from({ length: 10_000 }, (_, place) => `MANY-${place + 1}`).join(' ');
  await show(card('many', `<p>${keys}</p><p>${'SCR-2 '.repeat(10_000)}</p>`));
  while (keysAsked.length === 0) await pause(50);
  // Whatever else it asked for would follow soon.
  await pause(700);
  assert.equal(keysAsked.length, 1);
  // The single request may carry at most 200 of the keys.
  assert.ok((keysAsked[0]?.length ?? 0) <= 200);

  // Imitates the messages of a body's own frame, with a made-up document in them.
  const say = `(type, more) => parent.postMessage({ zw: 2, document: 'made up', type, ...more }, '*')`;
  await show(
    card(
      'hostile',
      `<canvas></canvas><script>
        const say = ${say};
        setTimeout(() => {
          say('ready');
          say('task-keys', { keys: ['SCR-2'] });
          setInterval(() => say('task', { gesture: 'open', key: 'SCR-2' }), 50);
        }, 300);
      </script>`,
    ),
  );
  // More than ten made-up requests have reached the window by now, so a card that still shows
  // proves that they were heard and not followed.
  await page.until(`heard.filter(({ gesture }) => gesture === 'open').length > 10`);
  assert.equal(await page.person.read(shownId), 'hostile');
});
