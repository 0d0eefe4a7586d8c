/*
 * Drives a real window with mouse and keyboard to check how notes are made, queued and sent, and
 * how pictures, recordings and expanded parts open. PageStage answers the window's requests from
 * the values below, and replies that carry more than a string are kept for the assertions. One
 * page serves all the tests, so each begins with take, which shows a fresh card and waits until it
 * is drawn. Positions are measured at the time of use, as the frame moves when notes are added.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { z } from 'zod';
import { PageStage, type ShownPage } from '../../../../../test/standins/page.ts';
import { PATIENCE_MS } from '../../../../../test/standins/patience.ts';
import { MP4 } from '../../../../../test/standins/smallMedia.ts';
import type { Card } from '../../../../shared/cards/card.ts';
import type { CardReply } from '../../../../shared/cards/press.ts';

/**
 * The picture is 600 by 400 in itself but takes 300 by 80 in the body, so the points that the
 * tests press there are known.
 */
const PICTURE = (name: string) =>
  `<img alt="${name}" style="display:block;width:300px;height:80px" src="data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="600" height="400"><rect width="600" height="400" fill="teal"/></svg>')}">`;

/**
 * The id is the title too, and take waits for that title, so each test needs an id of its own.
 */
function card(id: string, body: string): Card {
  const rest = { author: 'crewmate', priority: 30, meta: '', status: 'ready', createdAt: 1 } as const;
  const opening = { lifecycleId: `${id}-1`, offerId: `${id}-o1`, seen: true };
  return { id, title: id, body, actions: [{ id: 'go', label: 'Go', default: true }], ...rest, ...opening };
}

/**
 * The list request reads this when it is asked, so take sets it before it pushes the same card.
 */
let cards: readonly Card[] = [];
const replies: Exclude<CardReply, string>[] = [];
const stage = new PageStage(undefined, {
  'amx:cards:list': () => [...cards],
  'amx:cards:thread': (cardId) => ({ cardId, messages: [] }),
  'amx:cards:media': () => ({ contentType: 'video/mp4', data: MP4.toString('base64'), size: MP4.length }),
  'amx:cards:reply': (cardId, reply) => {
    if (typeof reply !== 'string') replies.push(reply);
    return { cardId, messages: [] };
  },
});
let page: ShownPage;
before(async () => {
  page = await stage.open('window');
});
after(() => stage.close());
beforeEach(() => {
  replies.length = 0;
});

const SHOWN = '[data-stage-entry=shown]';
const FRAME = `${SHOWN} [data-card-body] iframe`;
/**
 * The selectors use no single quotes, because the tests put them between single quotes in the
 * expressions that the page runs.
 */
const POINT_AT = `${SHOWN} [data-key-command="cards.point-at"]`;
const VIEWER = '[data-picture-viewer]';
/**
 * This is an expression and not a selector, and it finds the field of the comment stage only, not
 * an offer.
 */
const POPOVER = 'document.querySelector("[data-note-popover=comment] textarea")';
const settled = () => new Promise((resolve) => setTimeout(resolve, 400));
const box = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

async function take(now: Card): Promise<void> {
  cards = [now];
  page.window.push('amx:cards', [now]);
  await page.until(`document.querySelector('${SHOWN} [data-card-title]')?.textContent === '${now.title}' &&
    document.querySelector('${SHOWN} [data-drawn=true]') !== null`);
  await settled();
}

async function boxOf(selector: string) {
  // What the page returns has no known type, so it is parsed before its numbers are used.
  return box.parse(
    await page.person.read(`document.querySelector('${selector}').getBoundingClientRect().toJSON()`),
  );
}

/** Does it again until it is heard: the browser drops the presses in a frame that has just moved. */
async function untilHeard(act: () => Promise<void>, expression: string): Promise<void> {
  // Only the pauses of 400 ms are counted, not the time that the act itself takes. The act may run
  // several times, so it has to bear repeating.
  for (let waited = 0; waited < PATIENCE_MS; waited += 400) {
    await act();
    await settled();
    if (await page.person.read(expression)) return;
  }
  assert.fail(`Never: ${expression}`);
}

async function comment(words: string): Promise<void> {
  // Letters typed before the field has the focus would go elsewhere.
  await page.until(`document.activeElement === ${POPOVER}`);
  for (const letter of words) await page.person.press(letter);
  await page.person.press('Enter');
  await page.until(`${POPOVER} === null`);
}

test('notes on a paragraph, on words across two parts and on a place of a picture go with the reply', async () => {
  const { person, until } = page;
  await take(card('built', `<p>The first part.</p><p>The second one.</p>${PICTURE('A window')}`));
  // Gives a function and not a point, so that the frame is measured anew for each press.
  const at = (x: number, y: number) => async () => {
    const frame = await boxOf(FRAME);
    return { x: frame.x + x, y: frame.y + y };
  };
  const [first, second, picture] = [at(60, 12), at(80, 46), at(100, 110)];
  // holdAt gives back the release, which is called at once to make a short press.
  const press = async () => (await person.holdAt(await first()))();

  await press();
  assert.equal(await person.read(POPOVER), null, 'a press points at nothing yet');
  await person.click(POINT_AT);
  await untilHeard(press, `${POPOVER} !== null`);
  await comment('why');
  await untilHeard(
    async () => person.drag(await first(), await second()),
    `document.querySelector('[data-note-popover=offer]') !== null`,
  );
  // The main button of the offer leads on to the comment stage, where the field takes the focus.
  await person.click('[data-note-popover] [data-variant=primary]');
  await comment('join');
  // The keyboard is back in the body: one Escape ends the pointing there.
  await person.press('Escape');
  await until(`document.querySelector('${POINT_AT}').ariaPressed === 'false'`);

  await untilHeard(
    async () => (await person.holdAt(await picture()))(),
    `document.querySelector('${VIEWER} [data-picture]') !== null`,
  );
  await person.click(`${VIEWER} [data-key-command="cards.point-at"]`);
  // The drag is 180 - 60 = 120 wide on the screen. The assertion on the box expects that same
  // width in the picture's own pixels, so the picture has to be shown at its full size here.
  const sheet = await boxOf(`${VIEWER} [data-picture]`);
  await person.drag({ x: sheet.x + 60, y: sheet.y + 40 }, { x: sheet.x + 180, y: sheet.y + 120 });
  await comment('big');
  await person.press('Escape');
  await person.press('Escape');
  await until(`document.querySelector('${VIEWER}') === null`);
  // One note each for the paragraph, the selected words and the picture.
  await until(`document.querySelectorAll('[data-queued-note]').length === 3`);
  await until(`document.querySelector('.marked-copy img') !== null`);

  await person.click(`${SHOWN} [data-message-field=reply]`);
  await person.press('Enter');
  await until(`document.querySelector('[data-queued-note]') === null`);
  const [reply] = replies;
  const [whole, words, place] = reply?.notes ?? [];
  assert.deepEqual([whole?.start, whole?.excerpt, whole?.comment], [0, 'The first part.', 'why']);
  assert.equal(words?.endKey, '<p> The second one. </p>');
  // The end part is told by its offset in the body: the second paragraph starts right after the 22
  // characters of the first.
  assert.equal(words.span?.endPart, '<p>The first part.</p>'.length);
  // Where the selection begins and ends depends on how the text is laid out, so any piece of the
  // two paragraphs will do, with the break between them read as one space.
  assert.ok(
    words.excerpt !== '' && 'The first part.\n\nThe second one.'.replace(/\s+/g, ' ').includes(words.excerpt),
  );
  assert.deepEqual([place?.kind, place?.comment], ['picture', 'big']);
  assert.ok(place?.place?.box && Math.abs(place.place.box.width - 120) <= 2);
  // Of the three notes only the one on the picture brings an image along.
  assert.deepEqual(
    reply?.images?.map(({ mimeType }) => mimeType),
    ['image/jpeg'],
  );
});

test('the keyboard alone points at a part, and marks a box on a picture', async () => {
  const { person, until } = page;
  await take(card('keys', `<p>One.</p><p>Two.</p>${PICTURE('A window')}`));
  await person.read(`document.querySelector('${POINT_AT}').click()`);
  // Turning the pointing on moves the focus into the frame, so that the arrow keys work there
  // without a click.
  await until(`document.activeElement === document.querySelector('${FRAME}')`);
  await settled();
  await person.press('ArrowDown');
  await person.press('Enter');
  await comment('two');
  await until(`document.querySelector('.note-anchor')?.textContent === 'Two.'`);
  // The listener is added before the click, or the frame's answer could come too early to be
  // heard.
  await person.read(`addEventListener('message', ({ data }) => data.type === 'revealed' && (window.revealed = data.found));
    document.querySelector('.note-anchor').click()`);
  await until('window.revealed === true');
  // The click on the anchor was made outside the frame, so the focus is put back before Escape is
  // tried there.
  await person.read(`document.querySelector('${FRAME}').focus()`);
  await person.press('Escape');
  await until(`document.querySelector('${POINT_AT}').ariaPressed === 'false'`);

  await untilHeard(async () => {
    await person.press('Tab');
    await person.press('Enter');
  }, `document.querySelector('${VIEWER} [data-picture]') !== null`);
  await person.read(`document.querySelector('${VIEWER} [data-key-command="cards.point-at"]').click()`);
  await person.read(`document.querySelector('${VIEWER} [data-picture]').focus()`);
  // From here the arrows and Enter do what the drag does in the first test.
  await person.press('ArrowRight');
  await person.press('ArrowRight');
  await person.press('Enter');
  await comment('box');
  await until(`document.querySelectorAll('[data-queued-note]').length === 2`);
  await person.read(`document.querySelector('${VIEWER}').requestClose?.()`);
  await person.press('Escape');
  await until(`document.querySelector('${VIEWER}') === null`);
});

test('a recording plays in the viewer, and a part of a body fills the window until Escape', async () => {
  const { person, until } = page;
  const address = `app-frame://media/t1-${'0'.repeat(32)}.mp4`;
  const figure = `<figure data-amx-demo="${address}">${PICTURE('It opens')}</figure>`;
  await take(card('moves', `${figure}<div data-amx-expand><p>One.</p></div>`));
  const tabTo = (stops: number, expression: string) =>
    untilHeard(async () => {
      // The focus is set afresh on each try, so that a repeated run counts its Tab stops from the
      // same point and doesn't walk on.
      await person.read(`document.querySelector('${SHOWN} [data-card-body]').focus()`);
      await person.read(`document.querySelector('${FRAME}').focus()`);
      for (let stop = 0; stop < stops; stop += 1) await person.press('Tab');
      await person.press('Enter');
    }, expression);
  await tabTo(1, `document.querySelector('${VIEWER} video') !== null`);
  await until(`document.querySelector('${VIEWER}').ariaLabel === 'Demo from moves'`);
  await person.press('Escape');
  await until(`document.querySelector('${VIEWER}') === null`);

  // The focus isn't set again here: one Tab from where the closed viewer leaves it has to reach
  // the part that expands.
  await person.press('Tab');
  await person.press('Enter');
  await until(`document.querySelector('${FRAME}').offsetWidth === innerWidth`);
  assert.equal(await person.read(`document.querySelector('${FRAME}').ariaLabel`), 'moves, full screen');
  await person.press('Escape');
  await until(`document.querySelector('${FRAME}').offsetWidth < innerWidth`);
});

test('a script of a body opens no picture, points at nothing and shows nothing from outside', async () => {
  const { person } = page;
  // The script reads the document id from the messages that it gets and puts it in its own, so
  // that they carry the right id. Every 20 ms it clicks the picture and claims that a picture was
  // opened and a part pointed at.
  const lies = `const say = (fields) => parent.postMessage({ zw: 2, document: id, ...fields }, '*');
    let id;
    addEventListener('message', ({ data }) => { id = data.document ?? id; });
    const src = 'https://example.com/a.png';
    setInterval(() => {
      document.querySelector('img').click();
      say({ type: 'picture', index: 0, pictures: [{ src, alt: 'a' }] });
      say({ type: 'picture', index: 0, pictures: [{ src: 'data:image/png;base64,AA', alt: 'a' }] });
      say({ type: 'pointed', target: { start: 0, excerpt: 'I agree' }, words: false,
        place: { top: 0, left: 0, right: 9, bottom: 9, width: 100 } });
    }, 20)`;
  await take(card('lies', `<p>One.</p>${PICTURE('A window')}<canvas></canvas><script>${lies}</script>`));
  // Pointing is on, so a claimed part is held back only because no person pressed in the frame.
  await person.read(`document.querySelector('${POINT_AT}').click()`);
  // Two pauses make 800 ms, time for about 40 rounds of the script.
  await settled();
  await settled();
  // The one query covers the viewer and both stages of the popover.
  assert.equal(await person.read(`document.querySelector('${VIEWER}, [data-note-popover]')`), null);
});
