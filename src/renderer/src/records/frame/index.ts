/*
 * Draws a task's record in the frame's document from one RecordBody at a time. The first body is
 * parsed from text already in the document, later ones arrive as `state` over the channel, and
 * both pass the same check on their way to `draw`. The elements are built once as the module loads
 * and updated in place afterwards, so what a person has opened stays open. Between draws the
 * module keeps the last body and whether the older lines were asked for.
 */
import { hear, hearWindow } from '../../frameRealm/bridge/channel.ts';
import { element, say } from './elements.ts';
import { keyedRows } from './keyedRows.ts';
import { lineRow } from './lineRow.ts';
import {
  type BodyCard,
  type BodyFact,
  type BodyLine,
  RECORD_BODY_ID,
  RECORD_ROOT_ID,
  type RecordBody,
} from './recordBody.ts';

const facts = element('dl');
const resultLabel = element('summary');
const resultText = element('div', { class: 'whole', dir: 'auto' });
const result = element('details', { 'data-record-section': 'result' }, resultLabel, resultText);
const lines = element('ol', { class: 'lines' });
const earlier = element('button', { type: 'button', class: 'earlier' });
const noLines = element('p', { class: 'none' });
const cards = element('ul', { class: 'lines' });
const noCards = element('p', { class: 'none' });
/**
 * The names must match the values of `view` in RecordBody: `draw` hides each section whose name
 * differs from it.
 */
const views = {
  info: element('section', {}, facts, result),
  activity: element('section', {}, lines, earlier, noLines),
  cards: element('section', {}, cards, noCards),
};

const drawFacts = keyedRows<BodyFact>(facts, ({ key }) => {
  const [label, value] = [element('dt'), element('dd', { dir: 'auto' })];
  return {
    element: element('div', { 'data-record-fact': key }, label, value),
    update: (fact) => {
      say(label, fact.label);
      say(value, fact.value);
    },
  };
});
const drawLines = keyedRows<BodyLine>(lines, lineRow);
const drawCards = keyedRows<BodyCard>(cards, () => {
  const [age, title, state] = [element('time'), element('span', { dir: 'auto' }), element('small')];
  const row = element('li', {}, age, element('div', {}, title, document.createTextNode(' '), state));
  return {
    element: row,
    update: (card) => {
      say(age, card.age);
      say(title, card.title);
      say(state, card.state);
      row.toggleAttribute('data-open', card.isOpen);
    },
  };
});

let shown: RecordBody | undefined;
let isWhole = false;
earlier.addEventListener('click', () => {
  isWhole = true;
  if (shown) draw(shown);
});

function draw(body: RecordBody): void {
  // The body decides whether the result is open at the first draw alone; after that the person's
  // own choice stands. This has to come before `shown` is set, which marks the first draw as done.
  if (!shown) result.open = body.result?.isOpen === true;
  shown = body;
  for (const [view, section] of Object.entries(views)) section.hidden = view !== body.view;
  drawFacts(body.facts);
  facts.hidden = body.facts.length === 0;
  result.hidden = body.result === null;
  say(resultLabel, body.result?.label ?? '');
  say(resultText, body.result?.text ?? '');
  // With 12 lines and a `first` of 8, the newest 8 are drawn and the button shows. One press draws
  // all 12, and later bodies come whole too.
  drawLines(isWhole ? body.lines : body.lines.slice(0, body.first));
  earlier.hidden = isWhole || body.lines.length <= body.first;
  say(earlier, body.earlier);
  noLines.hidden = body.lines.length > 0;
  say(noLines, body.noLines);
  drawCards(body.cards);
  noCards.hidden = body.cards.length > 0;
  say(noCards, body.noCards);
}

function take(body: unknown): void {
  if (isRecordBody(body)) draw(body);
}

/** Only the app's own window speaks to this document, in the form of its own version. */
function isRecordBody(body: unknown): body is RecordBody {
  return typeof body === 'object' && body !== null && 'view' in body;
}

document.getElementById(RECORD_ROOT_ID)?.append(...Object.values(views));
// Without that element the text is 'null', which fails the check, so nothing is drawn until a
// state arrives.
take(JSON.parse(document.getElementById(RECORD_BODY_ID)?.textContent ?? 'null'));
hear('state', ({ state }) => take(state));
hearWindow();
