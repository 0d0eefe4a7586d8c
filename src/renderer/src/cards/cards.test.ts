/*
 * Drives the real window with cards from a made-up home, and checks what the person sees, where
 * the keyboard goes and what the home is asked. Cards go in by a push, actions come from the
 * pointer, keys or commands, and the requests that result are gathered in one log that the tests
 * compare. The page is shared and keeps its listeners, size and preferences between tests, while
 * the cards, the log and the prepared answers are reset before each. Claims that nothing happens
 * rest on a fixed pause, the others on waiting for a condition.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { PageStage, type ShownPage, SMALLEST_WINDOW } from '../../../../test/standins/page.ts';
import { PATIENCE_MS } from '../../../../test/standins/patience.ts';
import { untilTaken } from '../../../../test/standins/untilTaken.ts';
import type { Card } from '../../../shared/cards/card.ts';
import type { CardMessage } from '../../../shared/cards/thread.ts';
import { DEFAULT_LAYOUT } from '../../../shared/records/layout.ts';

const GO = { id: 'go', label: 'Go on', default: true } as const;
const LATER = { id: 'later', label: 'Not now' } as const;
/**
 * Nothing is checked at first, so a press on the card's action is refused until an answer is
 * picked.
 */
const PICK =
  '<fieldset><legend>Which?</legend><label><input type="radio" name="q" value="a"> A</label></fieldset>';

/**
 * The title is the id unless a test gives another, which lets isDrawn be asked by id. The given
 * fields come last and win. A revision keeps the lifecycle, such as 'ask-1', and brings a new
 * offer, 'ask-o2' after 'ask-o1'.
 */
function card(id: string, fields: Partial<Card> = {}): Card {
  const rest = {
    author: 'crewmate',
    priority: 30,
    meta: 'crewmate 1',
    status: 'ready',
    createdAt: 1,
  } as const;
  const opening = { lifecycleId: `${id}-1`, offerId: `${id}-o1`, seen: true };
  return { id, title: id, body: `<p>${id}</p>`, actions: [LATER, GO], ...rest, ...opening, ...fields };
}

let cards: readonly Card[] = [];
/**
 * While this is set, the home turns down an action with these words.
 */
let refusal: string | undefined;
/** The cards once one is brought back. */
let bringsBack: readonly Card[] | undefined;
/**
 * An entry is the short name of the channel followed by the arguments, as in ['minimize', 'aside',
 * false].
 */
const asked: (readonly [string, ...unknown[]])[] = [];
/**
 * Makes a handler that writes its call into the log and answers that all went well.
 */
const note =
  (channel: string) =>
  (...args: readonly unknown[]) => {
    asked.push([channel, ...args]);
    return { ok: true } as const;
  };
/**
 * Isn't emptied between the tests, so a card that takes an earlier id finds the messages of that
 * one in its thread.
 */
const messages: CardMessage[] = [];
const stage = new PageStage([], {
  'amx:cards:list': () => [...cards],
  'amx:cards:thread': (cardId) => ({
    cardId,
    messages: messages.filter((message) => message.cardId === cardId),
  }),
  'amx:cards:act': (...args) => {
    // The request is logged even if it is refused, so the log tells what was asked and not what
    // was granted.
    note('act')(...args);
    return refusal === undefined ? {} : { refusal };
  },
  'amx:cards:reply': (cardId, reply) => {
    note('reply')(cardId, reply);
    // A reply is plain text, or an object if settings of the body go along with it.
    const text = typeof reply === 'string' ? reply : reply.text;
    messages.push({ id: messages.length + 1, cardId, who: 'captain', text, at: 1 });
    return { cardId, messages };
  },
  'amx:cards:minimize': (...args) => {
    // The new cards are pushed before the request has its answer, so the page has to cope with
    // that order.
    if (bringsBack) page.window.push('amx:cards', [...bringsBack]);
    return note('minimize')(...args);
  },
  'amx:cards:note-done': note('note-done'),
  'amx:cards:seen-update': note('seen'),
  'amx:app:open-external': note('open'),
  'amx:app:healthcheck': () => ({
    ok: true,
    version: '1',
    platform: 'linux',
    protocolVersion: '16.0.0',
    capabilities: [],
    changes: [],
  }),
});
let page: ShownPage;
before(async () => {
  page = await stage.open('window');
});
after(() => stage.close());
// The stage is cleared first and the log last, so that requests caused by clearing the stage don't
// count for the next test.
beforeEach(async () => {
  await take([]);
  refusal = undefined;
  bringsBack = undefined;
  asked.length = 0;
});

/**
 * This is an expression for the page to run, while FRAME is a bare selector without quotes, which
 * fits between single quotes.
 */
const SHOWN = 'document.querySelector("[data-stage-entry=shown]")';
const FRAME = '[data-stage-entry=shown] [data-card-body] iframe';
/**
 * Asks for the title and a drawn body together, since a revised card has its new title before its
 * body is drawn.
 */
const isDrawn = (title: string) =>
  `${SHOWN}?.querySelector('[data-card-title]')?.textContent === '${title}' &&
    ${SHOWN}.querySelector('[data-drawn=true]') !== null`;
/**
 * Compares just the beginning, so whatever else a button shows after its label does no harm.
 */
const button = (label: string) =>
  `[...${SHOWN}.querySelectorAll('[data-card-actions] button')].find((each) => each.textContent.startsWith('${label}'))`;

/** Takes the home's cards, and waits until the first that shows is drawn. */
async function take(now: readonly Card[], title = now[0]?.title): Promise<void> {
  // The list is set along with the push, so that a later request for it agrees. A caller whose
  // first card is minimized has to give the title of the one that will show, since the default is
  // the first card's.
  cards = now;
  page.window.push('amx:cards', [...now]);
  // What leaves would come back if its id did.
  if (title === undefined) await page.until(`document.querySelector('[data-stage-entry]') === null`);
  else await page.until(isDrawn(title));
}

/**
 * A pause for checks that something does not happen, for which there is no condition to wait for.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 400));

/** Picks the answer that a refused press led to, once the body has the keyboard. */
async function pick(): Promise<void> {
  // Needs a refused press before it, which puts the keyboard into the body. Space then picks the
  // answer that has the focus, and is pressed again until the card counts it.
  await page.until(`document.activeElement === document.querySelector('${FRAME}')`);
  const words = `${SHOWN}.querySelector('[data-card-questions]')?.textContent`;
  await untilTaken(
    () => page.person.press(' '),
    () => page.person.read(`${words}?.startsWith('1 of 1 picked')`),
  );
}

/** What the page says once nothing has moved for a while. On a busy computer it may draw no frame for as long. */
const atRest = (expression: string) =>
  page.person.read(`new Promise((resolve) => {
    let [last, since, frames] = [undefined, 0, 0];
    const moves = ({ playState, effect }) =>
      playState === 'running' && effect.getComputedTiming().endTime < Infinity;
    const look = (now) => {
      const value = ${expression};
      if (value !== last || document.getAnimations().some(moves)) [last, since, frames] = [value, now, 0];
      frames += 1;
      if (frames > 5 && now - since > 400) resolve(value);
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  })`);

/** Clicks right after something has come to hold, as the pointer of a quick person: the computer may be a busy one. */
const clickOnce = (holds: string, selector: string) =>
  page.person.read(`new Promise((resolve) => {
    const click = () => resolve(document.querySelector('${selector}').dispatchEvent(
      new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 })));
    const look = () => requestAnimationFrame(${holds} ? click : look);
    look();
  })`);

/** Clicks until the home has been asked so often: what just moved takes no click yet. */
const clickUntilAsked = (selector: string, times: number) =>
  untilTaken(
    () => page.person.click(selector),
    () => asked.length >= times,
  );

/** Leafs through the cards by their buttons, as a key presses them: the pointer could find that one has just moved. */
const leaf = (command: 'cards.next' | 'cards.previous') =>
  page.person.read(`document.querySelector('[data-key-command="${command}"]').click()`);

/** Presses right after the card has got its new title, whose body is slow to draw. */
const pressOnceRevised = () =>
  page.until(`${SHOWN}.querySelector('[data-card-title]').textContent === 'Revised' &&
    (${button('Go on')}.click(), true)`);

/** Waits until the home has been asked so often. */
async function hasAsked(times: number): Promise<void> {
  // Polls here and not in the page, since the log lives in the test's process. If the time runs
  // out it returns quietly, and the assertion that follows shows what is missing.
  for (let waited = 0; asked.length < times && waited < PATIENCE_MS; waited += 50) {
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

test('a press takes along what was picked in the body, which waits there while the card is away', async () => {
  const { person, until } = page;
  await take([card('ask', { body: PICK }), card('other')]);
  // Chromium takes the keyboard from a frame that gets it in the moment in which another one is born.
  await until(`document.querySelectorAll('[data-stage-entry] [data-drawn=true]').length === 2`);
  await person.read(`${button('Go on')}.click()`);
  await until(`${SHOWN}.querySelector('[role=alert]')?.textContent.startsWith('Answer every question')`);
  // The unanswered question is noticed in the window itself, and the home hears nothing of the
  // press.
  assert.deepEqual(asked, []);

  await pick();
  await leaf('cards.next');
  await until(isDrawn('other'));
  // Going back before the first card has left would show the entry that was still there, and prove
  // nothing about the pick being kept.
  await until(`document.querySelectorAll('[data-stage-entry=outgoing]').length === 0`);
  await leaf('cards.previous');
  await until(isDrawn('ask'));
  await person.read(`${button('Go on')}.click()`);
  // The home sends no new list here. The card makes room for the next one because its action was
  // accepted.
  await until(isDrawn('other'));
  const [channel, id, action, source, value] = asked[0] ?? [];
  assert.deepEqual([channel, id, action, source], ['act', 'ask', 'go', 'chrome']);
  // The value counts as changed because nothing was picked when the body came.
  assert.deepEqual(value, { answers: [{ name: 'q', values: ['a'], changed: true }] });
});

test('a refused press says why on its card alone, and the last card leaves the keyboard to the message', async () => {
  const { person, until } = page;
  await take([card('ask'), card('other')]);
  refusal = 'This card was already answered.';
  await person.read(`${button('Go on')}.focus(); ${button('Go on')}.click()`);
  await until(`${SHOWN}.querySelector('[role=alert]')?.textContent === '${refusal}'`);
  // The refusal belongs to the first card, so the next one must come up without it.
  await leaf('cards.next');
  await until(isDrawn('other'));
  assert.equal(await person.read(`${SHOWN}.querySelector('[role=alert]')`), null);
  refusal = undefined;
  // With a single card left, answering it empties the stage, and the keyboard has to land in the
  // main message.
  await take([card('other')]);
  await person.read(`${button('Go on')}.focus(); ${button('Go on')}.click()`);
  await until(`${SHOWN} === null`);
  await until('document.activeElement.dataset.messageField === "main-message"');
});

test('an answered card leaves the keyboard to the message, and one put aside to the next card', async () => {
  const { person, until } = page;
  const more = [card('second'), card('third')];
  await take([card('first'), ...more]);
  // Puts the keyboard on the card that is about to go, then waits for the first one that isn't
  // minimized.
  const leave = async (now: readonly Card[]) => {
    await person.read(`${button('Go on')}.focus()`);
    await take(now, now.find(({ minimized }) => !minimized)?.title);
  };
  // The first card is still in the list, only minimized, so the keyboard moves on to the card that
  // follows.
  await leave([card('first', { minimized: true }), ...more]);
  await until(`document.activeElement.closest('[data-stage-entry=shown]') !== null`);
  // Now the shown card is gone from the list, as an answered one is, and the keyboard goes to the
  // message instead.
  await leave([card('third')]);
  await until('document.activeElement.dataset.messageField === "main-message"');
});

test('a link and a beginning of a message follow the press of the person, never one of a script', async () => {
  const { person, until } = page;
  const clickBody = () => person.click(FRAME);
  // The link is a block 60 pixels high, so that a click on the frame's middle hits it.
  const link = '<a href="https://example.com/a" style="display:block;height:60px">a</a>';
  await take([card('link', { body: link })]);
  await untilTaken(clickBody, () => asked.length > 0);
  assert.deepEqual(asked[0], ['open', 'https://example.com/a']);

  const draft =
    '<button data-amx-draft="Clone the project at " style="width:100%;height:60px">Clone</button>';
  // Ten clicks that no person made. They must leave the message field as it is.
  const scripted = `<script>for (let i = 0; i < 10; i++) document.querySelector('button').click()</script>`;
  const words = 'document.querySelector("[data-message-field=main-message]").value';
  await take([card('draft', { body: draft + scripted })]);
  await settled();
  assert.equal(await person.read(words), '');
  await untilTaken(clickBody, () => person.read(`${words} === 'Clone the project at '`));
  await until('document.activeElement.dataset.messageField === "main-message"');
  // Beginning a message leaves the card where it is.
  assert.equal(await person.read(isDrawn('draft')), true);
});

test('a revised body takes the place of the one that is read, with what was picked in it', async () => {
  const { person, until } = page;
  await take([card('ask', { body: PICK })]);
  // This press is meant to be refused, since that is what brings the keyboard into the body for
  // the pick.
  await person.read(`${button('Go on')}.click()`);
  await pick();
  await take(
    [card('ask', { title: 'Revised', body: `<p>New words.</p>${PICK}`, offerId: 'ask-o2' })],
    'Revised',
  );
  // The old body and the new one stand together for a while, so a single frame means that the new
  // one has taken over.
  await until(`document.querySelectorAll('${FRAME}').length === 1`);
  await person.read(`${button('Go on')}.click()`);
  await hasAsked(1);
  assert.deepEqual(asked[0]?.[4], { answers: [{ name: 'q', values: ['a'], changed: true }] });
});

test('what the person left as it was recommended is what the newest version recommends', async () => {
  const { person, until } = page;
  // Builds three choices with the given one checked, so two versions of the card differ only in
  // what they recommend.
  const recommending = (value: string) =>
    ['a', 'b', 'c'].reduce(
      (body, each) =>
        `${body}<label><input type="radio" name="q" value="${each}" ${each === value ? 'checked' : ''}> ${each}</label>`,
      '',
    );
  await take([card('ask', { body: recommending('a') })]);
  // The recommended choice counts as picked before the person has touched anything.
  await until(`${SHOWN}.querySelector('[data-card-questions]')?.textContent === '1 of 1 picked'`);
  await take([card('ask', { title: 'Revised', body: recommending('b'), offerId: 'ask-o2' })], 'Revised');
  await until(`document.querySelectorAll('${FRAME}').length === 1`);
  await settled();
  await person.read(`${button('Go on')}.click()`);
  await hasAsked(1);
  // The untouched 'a' gives way to the 'b' of the new version, and is sent as unchanged. A pick of
  // the person's own would have been kept.
  assert.deepEqual(asked[0]?.[4], { answers: [{ name: 'q', values: ['b'], changed: false }] });
});

test('an answer from another window waits while the person is in its field, and gives way to theirs', async () => {
  const { person, until } = page;
  const body = '<textarea name="q" required></textarea>';
  // In the first round the person types nothing more, and the outside answer 'elsewhere' counts in
  // the end. In the second a 'c' follows the 'a', so their own 'ac' wins.
  for (const [place, typed] of ['', 'c'].entries()) {
    // Each round has an id of its own, so no answer is carried over from the one before.
    const id = `ask-${place}`;
    await take([card(id, { body })]);
    await person.read(`${button('Go on')}.click()`);
    await until(`document.activeElement === document.querySelector('${FRAME}')`);
    await untilTaken(
      async () => {
        // A try that was taken late is typed over.
        await person.press('Control+a');
        await person.press('a');
      },
      () => person.read(`${SHOWN}.querySelector('[data-card-questions]')?.textContent.startsWith('1 of 1')`),
    );
    const answers = [{ name: 'q', values: ['elsewhere'], changed: true }];
    // The lifecycle is that of the shown card, so the draft is meant for this very card and not
    // for an earlier one with its id.
    const draft = { cardId: id, lifecycle: `${id}-1`, revision: 1, answers, words: null, notes: [] };
    page.window.push('amx:cards:draft', draft);
    await settled();
    if (typed) await person.press(typed);
    await settled();
    // Emptied so that the first entry is the press below, whatever typing has asked for.
    asked.length = 0;
    await clickUntilAsked('[data-stage-entry=shown] [data-key-command="choices.recommended"]', 1);
    assert.deepEqual(asked[0]?.[4], {
      answers: [{ name: 'q', values: [typed ? `a${typed}` : 'elsewhere'], changed: true }],
    });
  }
});

test('a press on a revised card does nothing before its new words can be read', async () => {
  const { person, until } = page;
  await take([card('ask')]);
  // Keeps the new body busy for a second and a half, which leaves a gap between the new title and
  // the words that belong to it.
  const slow = '<script>for (const end = Date.now() + 1500; Date.now() < end; );</script>';
  page.window.push('amx:cards', [card('ask', { title: 'Revised', body: slow, offerId: 'ask-o2' })]);
  await pressOnceRevised();
  // Nothing waits behind the shown body any more, so the new words are up.
  await until(`${SHOWN}.querySelector('[data-behind]') === null`);
  assert.deepEqual(asked, []);
  await person.read(`${button('Go on')}.click()`);
  await hasAsked(1);
  // Exactly one request shows that the early press was dropped and not merely held back.
  assert.equal(asked.length, 1);
});

test('a revised body comes up although its frame is given its width late', async () => {
  const { person, until } = page;
  await take([card('ask')]);
  // Holds the frame that waits behind at no width, and counts the bodies that report ready. Both
  // have to be in place before the push that brings the new body.
  await person.read(`window.late = new CSSStyleSheet();
    late.replaceSync('[data-behind] iframe { width: 0 !important }');
    document.adoptedStyleSheets.push(late);
    window.began = 0;
    addEventListener('message', ({ data }) => data.type === 'ready' && (began += 1)); 0`);
  page.window.push('amx:cards', [card('ask', { body: '<p>New words.</p>', offerId: 'ask-o2' })]);
  await until('began === 1');
  // By now it has looked at its size.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  // The new body is ready but has no width, so the old one must still stand in front of it.
  assert.equal(await person.read(`document.querySelectorAll('${FRAME}').length`), 2);
  // Giving the width back is all that happens here, and it must be enough to bring the new body
  // up.
  await person.read(`late.replaceSync('')`);
  await until(`document.querySelectorAll('${FRAME}').length === 1`);
});

test('what must be known before a press has no part in the answers, and is read before it counts', async () => {
  const { person, until } = page;
  // Marks the part of a body that has to be known before a press.
  const facts = (words: string) => `<div class="amx-facts" data-facts><p>${words}</p></div>`;
  await take([card('settle', { body: PICK + facts('Merges into main') })]);
  // The questions and the facts are drawn as two bodies within the one card.
  await until(`${SHOWN}.querySelectorAll('[data-drawn=true]').length === 2`);
  await person.read(`${button('Go on')}.click()`);
  await pick();
  // Counts the answers that are handed over from here on. The pick is already made and no press
  // follows, so none may come.
  await person.read(`window.collected = 0;
    addEventListener('message', ({ data }) => data.type === 'collected' && (collected += 1)); 0`);
  await settled();
  assert.equal(await person.read('collected'), 0);

  const slow = '<script>for (const end = Date.now() + 1500; Date.now() < end; );</script>';
  // The question stays as it was and only the facts are new and slow, so a press that is held off
  // here is held off because of them.
  const changed = {
    body: PICK + facts(`Merges into release${slow}`),
    offerId: 'settle-o2',
    title: 'Revised',
  };
  page.window.push('amx:cards', [card('settle', changed)]);
  await pressOnceRevised();
  await until(`${SHOWN}.querySelector('[data-behind]') === null`);
  // The question was answered, yet the press doesn't count, because the new facts could not be
  // read when it came.
  assert.deepEqual(asked, []);
});

test('a double click takes one choice, and leaves the card that comes up to be read', async () => {
  const { until } = page;
  await take([card('ask'), card('other')]);
  // The second card's body is drawn in advance, so that it comes up at once and the second click
  // really meets it.
  await until(`document.querySelectorAll('[data-stage-entry] [data-drawn=true]').length === 2`);
  await settled();
  const goOn = '[data-stage-entry=shown] [data-key-command="choices.recommended"]';
  // One click answers the first card, and the other hits the same button in the frame after the
  // next card has come up.
  await Promise.all([clickUntilAsked(goOn, 1), clickOnce(isDrawn('other'), goOn)]);
  await settled();
  assert.deepEqual(
    asked.map(([, id]) => id),
    ['ask'],
  );
  // After a rest the same button on the new card takes a press, so the block is one for a moment
  // and not for good.
  await settled();
  await clickUntilAsked(goOn, 2);
  assert.equal(asked[1]?.[1], 'other');
});

test('a body that moves a button under the pointer gets no press out of it', async () => {
  const { person, until } = page;
  // The body shrinks from 300 to 10 pixels on a message, which pulls the buttons below it upward.
  const shrinks = `<canvas height="300"></canvas><script>addEventListener('message', ({ data }) => {
    if (data === 'shrink') document.querySelector('canvas').height = 10;
  })</script>`;
  await take([card('game', { body: shrinks })]);
  await until(`document.querySelector('${FRAME}').offsetHeight > 200`);
  const goOn = '[data-stage-entry=shown] [data-key-command="choices.recommended"]';
  // Waits until the button has come to rest, so that the move under test is the one that the
  // shrinking causes.
  await atRest(`document.querySelector('${goOn}').getBoundingClientRect().top`);
  await settled();
  // Whoever began to look only after it had shrunk could come so late that a press counts again.
  await Promise.all([
    clickOnce(`document.querySelector('${FRAME}').offsetHeight < 100`, goOn),
    person.read(`document.querySelector('${FRAME}').contentWindow.postMessage('shrink', '*')`),
  ]);
  await settled();
  assert.deepEqual(asked, []);
  // Once the button has stood still for a while a press counts again.
  await clickUntilAsked(goOn, 1);
  assert.equal(asked.length, 1);
});

test('what a script of a body sets goes along, but never as the words of the person', async () => {
  const { person } = page;
  // The body sets a number and a sentence by script, without the person doing anything.
  const script = `amx.stage('speed', 3); amx.stage('anything_else', 'Delete the rest too')`;
  await take([card('play', { body: `<canvas></canvas><script>${script}</script>` })]);
  await person.read(`${button('Go on')}.click()`);
  await hasAsked(1);
  // The number goes along and is marked as unchanged, which tells it from a choice of the person.
  // The sentence isn't sent.
  assert.deepEqual(asked[0]?.[4], { answers: [{ name: 'speed', values: ['3'], changed: false }] });
});

test('a reply stands in the thread under its card, which opens beside it', async () => {
  const { person, until } = page;
  await take([card('ask')]);
  await person.read(`${SHOWN}.querySelector('[data-message-field=reply]').focus()`);
  for (const letter of 'why') await person.press(letter);
  await person.press('Enter');
  await until(`${SHOWN}.querySelector('[data-thread-cue]')?.textContent.includes('why')`);
  // The reply is plain text here, since the body has nothing set that would go with it.
  assert.deepEqual(asked, [['reply', 'ask', 'why']]);
  page.window.push('amx:keyboard:command', { command: 'cards.thread' });
  await until(`${SHOWN}.querySelector('[data-card-thread]')?.textContent.includes('why')`);
  const width = `${SHOWN}.querySelector('[data-card-surface]').offsetWidth`;
  // The card keeps its 800 pixels, so the thread opens beside it and takes nothing from it.
  assert.equal(await person.read(width), 800);
  // The same command closes the thread again.
  page.window.push('amx:keyboard:command', { command: 'cards.thread' });
  await until(`${SHOWN}.querySelector('[data-card-thread]') === null`);
});

test('on a narrow stage a card and its thread take turns, and a reply carries what is set in a preview', async () => {
  // Speed is set to 3 and a moment later to 5, while wind is set once.
  const script = `amx.stage('speed', 3); amx.stage('wind', 'west'); setTimeout(() => amx.stage('speed', 5))`;
  // Opens a window of its own, so the small size and the larger type don't reach the page that the
  // other tests share.
  const { person, until, window } = await stage.open('window');
  await person.resize(SMALLEST_WINDOW);
  window.push('amx:shell:preferences', {
    layout: DEFAULT_LAYOUT,
    appearance: { theme: 'dark', size: 150 },
    panels: { enabled: true, offReason: null },
  });
  const sail = card('sail', { body: `<canvas></canvas><script>${script}</script>` });
  const shows = (part: 'card-surface' | 'card-thread') =>
    `${SHOWN}?.querySelector('[data-${part}]')?.checkVisibility()`;
  window.push('amx:cards', [sail]);
  // What the body told is kept for a restart.
  await until(`${isDrawn('sail')} && localStorage['ambrovex.cardAnswers.sail']?.includes('"5"')`);
  await person.read(`${SHOWN}.querySelector('[data-message-field=reply]').focus()`);
  for (const letter of 'calm') await person.press(letter);
  await person.press('Enter');
  await hasAsked(1);
  // Speed went from 3 to 5 and counts as changed. Wind still has its first value and doesn't.
  const settings = [
    { name: 'speed', values: ['5'], changed: true },
    { name: 'wind', values: ['west'], changed: false },
  ];
  assert.deepEqual(asked, [['reply', 'sail', { text: 'calm', settings }]]);

  // The card comes back as one that waits for an answer, and now offers the switch to its thread.
  window.push('amx:cards', [{ ...sail, awaiting: 'answer', sentBackAt: 2 }]);
  await until(`${SHOWN}?.querySelector('[data-thread-switch=thread]')`);
  await person.read(`${SHOWN}.querySelector('[data-thread-switch=thread]').click()`);
  // Both sides are checked: on a narrow stage the thread replaces the card and doesn't stand
  // beside it.
  await until(`${shows('card-thread')} && !${shows('card-surface')}`);
  await until(`document.activeElement.dataset.threadSwitch === 'card'`);
  assert.equal(
    await person.read(`${SHOWN}.querySelector('[data-thread-waiting]').dataset.threadWaiting`),
    'crewmate',
  );
  // The reply field belongs to the card, so the command presses the switch back to the card first
  // and focuses in the next frame.
  window.push('amx:keyboard:command', { command: 'focus.card-reply' });
  await until(`${shows('card-surface')} && document.activeElement.dataset.messageField === 'reply'`);
});

test('a card fills the window and comes back as it was, with its body untouched', async () => {
  const { person, until } = page;
  // The body reports its birth whenever its script runs, so a frame that was loaded anew would
  // raise the count.
  const script = `<canvas></canvas><script>parent.postMessage('born', '*')</script>`;
  await person.read(
    `addEventListener('message', ({ data }) => data === 'born' && (window.births = (window.births ?? 0) + 1))`,
  );
  await take([card('play', { body: script }), card('other')]);
  const size = `${SHOWN}.querySelector('[data-card-surface]').offsetWidth`;
  const usual = await person.read(size);
  page.window.push('amx:keyboard:command', { command: 'cards.maximize' });
  await until('document.activeElement.dataset.cardSizeToggle === "restore"');
  await until(`${size} > 1000`);
  assert.equal(
    await person.read('getComputedStyle(document.querySelector("[data-prompt-dock]")).visibility'),
    'hidden',
  );
  // Escape brings the card back to its size and doesn't put it aside.
  await person.press('Escape');
  await until(`${size} === ${usual}`);
  await until('document.activeElement.dataset.cardSizeToggle === "maximize"');
  // One birth in all means that neither growing nor shrinking has loaded the body again.
  assert.equal(await person.read('births'), 1);
  page.window.push('amx:keyboard:command', { command: 'cards.maximize' });
  await until('"cardMaximized" in document.documentElement.dataset');
  // Leafing to another card ends the full size, and coming back doesn't bring it again.
  page.window.push('amx:keyboard:command', { command: 'cards.next' });
  await until(`${isDrawn('other')} && !("cardMaximized" in document.documentElement.dataset)`);
  page.window.push('amx:keyboard:command', { command: 'cards.previous' });
  await until(isDrawn('play'));
  await settled();
  assert.equal(await person.read('"cardMaximized" in document.documentElement.dataset'), false);
  page.window.push('amx:keyboard:command', { command: 'cards.maximize' });
  await until('"cardMaximized" in document.documentElement.dataset');
  // The message field is hidden behind a maximized card, so going to it has to bring the card back
  // to its size first.
  page.window.push('amx:keyboard:command', { command: 'focus.main-message' });
  await until('document.activeElement.dataset.messageField === "main-message"');
  assert.equal(await person.read('"cardMaximized" in document.documentElement.dataset'), false);
});

test('what is under the pointer stays there while a body grows', async () => {
  const { person, until } = page;
  const grows = `<canvas height="10"></canvas><script>addEventListener('message', ({ data }) => {
    if (data === 'grow') document.querySelector('canvas').height = 200;
  })</script>`;
  await take([card('grow', { body: grows })]);
  const top = `Math.round(${button('Go on')}.getBoundingClientRect().top)`;
  // Sends only one half of a press, so the test can keep the button held down while the body
  // grows.
  const press = (type: string) =>
    person.read(`${button('Go on')}.dispatchEvent(new PointerEvent('${type}', { bubbles: true })); 0`);
  const before = await atRest(top);
  await press('pointerdown');
  await person.read(`document.querySelector('${FRAME}').contentWindow.postMessage('grow', '*')`);
  await until(`document.querySelector('${FRAME}').offsetHeight > 150`);
  // The body is taller now, yet the button has not moved away from the pointer that holds it.
  assert.equal(await person.read(top), before);
  await press('pointerup');
  await until(`${top} > ${before}`);

  await take([]);
  await take([card('grow-on', { body: grows })]);
  const again = await atRest(top);
  // This time the press is inside the body, whose pointer events stay in its frame. The window has
  // to learn of it in another way, so the test waits for 'held' before the body grows.
  const letGo = await person.hold(FRAME);
  await until(`${SHOWN}.querySelector('[data-card-presentation]').dataset.cardGeometry === 'held'`);
  await person.read(`document.querySelector('${FRAME}').contentWindow.postMessage('grow', '*')`);
  await until(`document.querySelector('${FRAME}').offsetHeight > 150`);
  assert.equal(await person.read(top), again);
  await letGo();
  // The growth that was held back shows once the press is over.
  await until(`${top} > ${again}`);
});

test('a card that was only put aside comes back where it is asked for', async () => {
  const { person, until } = page;
  await take([card('other'), card('aside', { minimized: true })]);
  page.window.push('amx:keyboard:command', { command: 'steerwright.reply' });
  await until(`${SHOWN}?.querySelector('[data-conversation]')`);
  // The last of the switch's options is the one that lists the cards.
  await person.read(`[...${SHOWN}.querySelectorAll('[role=radio], [type=radio]')].at(-1).click()`);
  await until(`${SHOWN}.querySelector('[data-conversation=cards]')?.textContent.includes('aside')`);
  // Asking for the card makes the home push this list, in which it is no longer minimized.
  bringsBack = [card('other'), card('aside')];
  await person.read(
    `[...${SHOWN}.querySelectorAll('button')].find((tile) => tile.textContent.includes('aside')).click()`,
  );
  await until(isDrawn('aside'));
  assert.deepEqual(asked, [['minimize', 'aside', false]]);
  // Pushed directly, because take([]) would wait for an empty stage, and here the conversation
  // comes back in the card's place.
  page.window.push('amx:cards', []);
  await until(`${SHOWN}?.querySelector('[data-conversation]')`);
  await person.press('Escape');
  await until(`${SHOWN} === null`);
  await until('document.activeElement.dataset.messageField === "main-message"');
});

test('an empty stage names what was put aside, and brings it back', async () => {
  const { person, until } = page;
  // Both cards are minimized, so take can't be used: it would wait for a card to be drawn.
  cards = [card('problem', { minimized: true }), card('note', { minimized: true, actions: [] })];
  page.window.push('amx:cards', [...cards]);
  const home = 'document.querySelector("[data-home-steerwright]").textContent';
  await until(`${home}.includes('You put 2 cards aside.')`);
  assert.equal(String(await person.read(home)).includes('Nothing waits'), false);
  // Only the note comes back, while the other card stays aside.
  bringsBack = [card('problem', { minimized: true }), card('note', { actions: [] })];
  await person.read(`[...document.querySelectorAll('[data-cards-aside] button')][1].click()`);
  await until(isDrawn('note'));
  assert.deepEqual(asked, [['minimize', 'note', false]]);
});

test('the buttons of a card are in sight in the smallest window, with everything drawn larger', async () => {
  const { person } = page;
  const size = (size: number) =>
    page.window.push('amx:shell:preferences', {
      layout: DEFAULT_LAYOUT,
      appearance: { theme: 'dark', size },
      panels: { enabled: true, offReason: null },
    });
  await person.resize(SMALLEST_WINDOW);
  size(150);
  // Twenty paragraphs are more than the smallest window can show, so the body has to give way to
  // the buttons.
  await take([card('ask', { body: '<p>Words</p>'.repeat(20) }), card('other')]);
  const endOf = (part: string) => `${SHOWN}.querySelector('${part}').getBoundingClientRect().bottom`;
  // The space between the lower edge of the buttons and that of the card. It would be negative if
  // the buttons reached beyond the card.
  const room = await atRest(`Math.round(${endOf('.response-card')} - ${endOf('.card-actions')})`);
  assert.ok(Number(room) >= 0, `${room} pixels of the buttons are cut off`);
  // The page is shared, so the size of the type and of the window are put back for the tests that
  // follow.
  size(100);
  await person.resize({ width: 1280, height: 800 });
});

test('the commands of the window do what the controls of the shown card do', async () => {
  const { until } = page;
  const command = (name: string) => page.window.push('amx:keyboard:command', { command: name });
  // The first card has something to decline, and the second has no actions, so it can be marked as
  // done.
  await take([
    card('ask', { actions: [LATER, GO, { id: 'decline', label: 'Decline', declines: true }] }),
    card('note', { actions: [] }),
  ]);
  command('focus.card-body');
  await until('"cardBody" in document.activeElement.dataset');
  command('focus.card-reply');
  await until('document.activeElement.dataset.messageField === "reply"');
  for (const [name, place] of [
    ['focus.card-reply', 'dataset.messageField === "reply"'],
    ['focus.card-body', 'dataset.cardBody !== undefined'],
    ['focus.card-actions', 'closest("[data-card-actions]") !== null'],
  ] as const) {
    // Each command starts from Settings, where the card can't take the keyboard, so it must lead
    // home before it can focus anything.
    command('settings.open');
    await until('document.activeElement.role === "tab"');
    command(name);
    await until(`document.activeElement.${place}`);
  }
  // The home only logs this request and sends no new list, so the same card is still there to be
  // declined.
  command('cards.minimize');
  await hasAsked(1);
  command('cards.decline');
  await until(isDrawn('note'));
  command('cards.done');
  await hasAsked(3);
  // The last arguments are cut off, since what counts here is which control the command pressed on
  // which card.
  assert.deepEqual(
    asked.filter(([channel]) => channel !== 'seen').map((request) => request.slice(0, 3)),
    [
      ['minimize', 'ask', true],
      ['act', 'ask', 'decline'],
      ['note-done', 'note', true],
    ],
  );
});

test('news on a card counts as seen once someone touches the window that shows it', async () => {
  const { person } = page;
  await take([card('news', { currentUpdateId: 'u', currentUpdateSeen: false })]);
  await settled();
  // Showing the card isn't enough for its news to count as seen.
  assert.deepEqual(asked, []);
  const touch = async () => {
    // A pointer that moves over the window stands for the touch, and the pause gives a request
    // time to arrive.
    await person.read(`dispatchEvent(new PointerEvent('pointermove'))`);
    await settled();
  };
  const home = 'document.querySelector(".window-home")';
  page.window.push('amx:keyboard:command', { command: 'settings.open' });
  // The home is inert while Settings lies over it, so a touch now says nothing about the card.
  await page.until(`${home}.inert`);
  await touch();
  assert.deepEqual(asked, [], 'nobody sees the card behind Settings');
  await person.press('Escape');
  await page.until(`!${home}.inert`);
  await touch();
  await hasAsked(1);
  // The request names the card, its lifecycle and the update, so later news on the same card would
  // need a touch of its own.
  assert.deepEqual(asked, [['seen', 'news', 'news-1', 'u']]);
});

test('another look reaches a body as it stands', async () => {
  const { person, until } = page;
  // The body reports its text colour ten times a second, and its birth whenever its script runs.
  const body = `<canvas></canvas><script>parent.postMessage('born', '*'); setInterval(() =>
    parent.postMessage('color ' + getComputedStyle(document.body).color, '*'), 100)</script>`;
  await person.read(
    `addEventListener('message', ({ data }) => String(data).startsWith('color') && (window.color = data))`,
  );
  await take([card('look', { body })]);
  // The count is kept by the listener that the test of the card filling the window has added, so
  // that test has to run first in this page.
  const births = await person.read('births');
  await until('window.color === "color rgb(233, 238, 248)"');
  page.window.push('amx:shell:preferences', {
    layout: DEFAULT_LAYOUT,
    appearance: { theme: 'light' },
    panels: { enabled: true, offReason: null },
  });
  await until('window.color === "color rgb(21, 27, 43)"');
  // The colour has changed and the count has not, so the new look came into the running body
  // without loading it again.
  assert.equal(await person.read('births'), births);
});
