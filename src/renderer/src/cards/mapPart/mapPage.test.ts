/*
 * Shows the kept map.html in cards on a staged page and checks it as a person meets it: what it
 * draws, where keys and clicks lead, and how it fits its frame. One test shows card after card on
 * the same stage and then drives the last of them, so each step starts from the place and the
 * choice that the step before it left. Between an act and its reading there is mostly a wait,
 * since page and frame answer in their own time.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deflateSync } from 'node:zlib';
import { readInFrame, untilInFrame } from '../../../../../test/standins/frameDocuments.ts';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';
import type { MapData } from '../../../../shared/cardMarkup/mapData.ts';
import { fillMapPart } from '../../../../shared/cardMarkup/mapPart.ts';
import type { Card } from '../../../../shared/cards/card.ts';

const PART = readFileSync(
  join(import.meta.dirname, '../../../../../resources/runbooks/architecture/advanced-architecture/map.html'),
  'utf8',
);
const machine = {
  name: 'Order',
  in: 'orders',
  states: [{ name: 'open' }, { name: 'paid' }],
  moves: [{ from: 'open', to: 'paid' }],
};
/**
 * cart is drawn as its group shop, and Order stands in orders. What `was` lacks for src counts as
 * new against the first comparison, and old as gone; the counts expected below follow from this.
 */
const DATA: MapData = {
  maps: {
    src: {
      boxes: [{ name: 'web', opens: 'src/web' }, { name: 'orders' }, { name: 'cart', group: 'shop' }],
      outside: [{ name: 'bank', opens: 'bank' }],
      links: [
        { from: 'web', to: 'orders', reason: 'places orders' },
        { from: 'orders', to: 'bank', reason: 'charges' },
      ],
      machines: [machine],
    },
    'src/web': { boxes: [{ name: 'pages' }] },
    bank: { boxes: [{ name: 'tills' }] },
  },
  compare: [
    {
      label: 'This change',
      names: ['main', 'now'],
      was: { src: { boxes: [{ name: 'orders' }, { name: 'old' }] } },
    },
    { label: 'This year', names: ['v1', 'now'], was: { 'src/web': null } },
  ],
};
const TEXT = JSON.stringify(DATA);
/**
 * The one name for which the stage has data; it answers null for others.
 */
const KEPT = `t1-${'0'.repeat(32)}.json`;
/**
 * Has the part name a file instead of holding the data itself. Only the first `data-map>` is
 * replaced.
 */
const named = (file: string) => PART.replace('data-map>', `data-map src="app-frame://data/${file}">`);

/**
 * The stage's list handler reads this same array, so `show` changes it in place.
 */
const cards: Card[] = [];
const card = (id: string, body: string): Card => ({
  id,
  title: id,
  body,
  actions: [{ id: 'go', label: 'Go', default: true }],
  offerId: `${id}-o`,
  author: 'crewmate',
  priority: 30,
  meta: '',
  status: 'ready',
  createdAt: 1,
  width: 'full',
});

test('a map reads the same in each of its forms, is walked through by keyboard, and answers nothing', async (t) => {
  const stage = new PageStage(CALM, {
    'amx:cards:list': () => cards,
    'amx:cards:thread': (cardId) => ({ cardId, messages: [] }),
    'amx:cards:data': (name) =>
      name === KEPT ? { contentType: 'application/json', data: Buffer.from(TEXT).toString('base64') } : null,
  });
  // Runs after a failed assertion too, so the stage is closed either way.
  t.after(() => stage.close());
  const { window, person, until } = await stage.open('window', '', { width: 1600, height: 1000 });
  // Listens before the first card is shown, so that no early message is missed. The list comes
  // into being with the first message, and the reading at the end needs it.
  await person.read(`addEventListener('message', ({ data }) => (window.heard ??= []).push(data))`);
  const inMap = (expression: string) => readInFrame(`.map-drawing`, expression);
  const show = async (id: string, body: string) => {
    // The heading gives each card an id of its own, by which later reads find its frame and not
    // that of the card before.
    cards.splice(0, cards.length, card(id, `<h1 id="${id}"></h1>${body}`));
    window.push('amx:cards', cards);
    await until(`document.querySelector('[data-stage-entry=shown] iframe')?.ariaLabel === '${id} body'`);
    // Data that can't be read draws no item, so a shown problem has to end the wait as well.
    await untilInFrame(
      `#${id}`,
      `document.querySelector('.map-item') !== null || document.querySelector('.map-problems')?.hidden === false`,
    );
  };
  // Every item with its mark and its text, and then the text of the problems, as plain values that
  // can be compared between the forms.
  const drawn = (id: string) =>
    readInFrame(
      `#${id}`,
      `[[...document.querySelectorAll('[data-item]')].map((item) => [item.dataset.item, item.dataset.change, item.textContent]),
        document.querySelector('.map-problems').textContent]`,
    );

  await show('plain', fillMapPart(PART, TEXT, false));
  const plain = await drawn('plain');
  await show('file', named(KEPT));
  assert.deepEqual(await drawn('file'), plain);
  // Only the first zero changes, which gives a name of the same form that the stage has no data
  // for.
  await show('lost', named(KEPT.replace('0', '1')));
  assert.deepEqual(await drawn('lost'), [
    [],
    `The map data could not be read: The data file "app-frame://data/${KEPT.replace('0', '1')}" is no longer there.`,
  ]);
  await show('packed', fillMapPart(PART, deflateSync(TEXT).toString('base64'), true));
  assert.deepEqual(await drawn('packed'), plain);

  const at = () =>
    inMap(
      `['.map-trail', '.map-live', '.map-position'].map((piece) => document.querySelector(piece).textContent)`,
    );
  // The click brings the focus into the frame, and the next step moves it on to the drawing, where
  // the keys below have to arrive.
  await person.click('[data-stage-entry=shown] iframe');
  await inMap(`document.querySelector('.map-drawing').focus()`);
  // The boxes are web, orders, shop and bank; old is gone and isn't counted. Added are web, shop,
  // bank and the two links, which makes 5, removed is old, and changed is orders.
  assert.deepEqual(await at(), ['src', 'src · 4 boxes, 2 links', '5 added · 1 removed · 1 changed']);
  /** Presses a key, and waits for what the map then says of the place and of what is chosen. */
  const press = async (key: string, trail: string, live: RegExp) => {
    await person.press(key);
    await untilInFrame(
      '.map-drawing',
      `document.querySelector('.map-trail').textContent === '${trail}' && ${live}.test(document.querySelector('.map-live').textContent)`,
    );
  };
  await press('ArrowRight', 'src', /^web · uses 1 · added$/);
  await press('Enter', 'src › web', /^web · 1 box, 0 links$/);
  // Going up leaves the box chosen that led in, so the words are about web again and not about
  // src.
  await press('Backspace', 'src', /^web · uses 1/);
  // Going in by the button leaves the keyboard with the map.
  await inMap(`document.querySelector('.map-open').focus()`);
  await press('Enter', 'src › web', /^web · 1 box/);
  await press('Backspace', 'src', /^web · uses 1/);
  // Until the key is handled the words are still about web, so the wait is for words that aren't.
  await press(']', 'src', /^(?!web · uses)/);
  // String joins the three texts with commas, so the comma in the pattern marks where the position
  // begins. The 7 are the 5 added, 1 removed and 1 changed from above.
  assert.match(String(await at()), /,\d of 7$/);
  await person.press('f');
  await untilInFrame('.map-drawing', `document.querySelector('#map[data-amx-expanded]') !== null`);
  await person.press('f');
  await untilInFrame('.map-drawing', `document.querySelector('#map[data-amx-expanded]') === null`);

  // Into everything that opens, in every comparison.
  const walked = await inMap(`(() => {
    const seen = new Set();
    const press = (element) => element.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    const trail = () => document.querySelector('.map-trail').textContent;
    const walk = () => {
      if (seen.has(trail())) return;
      seen.add(trail());
      for (const id of [...document.querySelectorAll('.map-item')].map((item) => item.dataset.item)) {
        const before = trail();
        const item = () => [...document.querySelectorAll('.map-item')].find((each) => each.dataset.item === id);
        if (!item()) continue;
        press(item());
        if (document.querySelector('.map-open').hidden) continue;
        press(document.querySelector('.map-open'));
        walk();
        while (trail() !== before && !document.querySelector('.map-up').disabled) press(document.querySelector('.map-up'));
      }
    };
    for (const each of [0, 1]) {
      press(document.querySelectorAll('.map-compared button')[each]);
      walk();
    }
    return [...seen].sort();
  })()`);
  // Capitals sort before small letters, so Order stands ahead of bank. A machine and a group are
  // places like any path, while orders and old open nothing and so leave no trail.
  assert.deepEqual(walked, ['src', 'src › Order', 'src › bank', 'src › shop', 'src › web']);
  const answers = await person.read(
    `heard.filter(({ type }) => type === 'answers').map(({ reading }) => [reading.of, reading.answers.length])`,
  );
  // As a string, [0, 0] reads '0,0': both `of` and the number of answers have to be zero.
  assert.ok(Array.isArray(answers) && answers.every((answer) => String(answer) === '0,0'), String(answers));

  // Goes back to the comparison that has something to say about src, and then through the pill
  // into the machine Order.
  await inMap(`(() => {
    const press = (element) => element.dispatchEvent(new MouseEvent('click', { bubbles: true }));
    press(document.querySelectorAll('.map-compared button')[0]);
    press(document.querySelector('.map-pill'));
    press(document.querySelector('.map-open'));
  })()`);
  // The width of the window, and the most pixels allowed from the foot of the canvas to the foot
  // of the status.
  for (const [width, most] of [
    [1600, 80],
    [434, 100],
  ] as const) {
    await person.resize({ width, height: 1000 });
    // Asks for the frame's own width, which is less than the window's: 434 has to leave it 390 or
    // less before anything is measured.
    await untilInFrame('.map-drawing', width > 1000 ? 'innerWidth > 900' : 'innerWidth <= 390');
    const foot = await inMap(`[
      document.querySelector('.map-status').getBoundingClientRect().bottom - document.querySelector('.map-canvas').getBoundingClientRect().bottom,
      document.querySelector('.map-box').hidden, document.documentElement.scrollWidth > innerWidth]`);
    // More than 30 pixels means that the status really has room below the canvas.
    assert.ok(Array.isArray(foot) && foot[0] <= most && foot[0] > 30, `${foot} at ${width}`);
    assert.deepEqual(foot.slice(1), [true, false]);
    assert.match(String(await at()), /^src › Order,.*\d (added|removed|changed)/);
  }
});
