/*
 * Builds small page trees by hand and pins, word for word, the outlines, windows, hidden values
 * and change lists that come of them. `read` sends a tree through a pair of eyes and then
 * `outlinePage`, both with one `RefBook`; the window tests mostly hand their nodes to
 * `outlinePage` directly. Refs are numbered in the order in which controls are read, so a control
 * added to a tree shifts the refs expected after it. A test passes its own book where refs or
 * typed words must outlast one reading.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserNode } from '../../../shared/browser/engine.ts';
import { BookCount, RefBook } from '../refBook.ts';
import { changesOf } from './changes.ts';
import { type CrewEyes, eyesFor } from './crewEyes.ts';
import { type OutlineLine, outlinePage } from './outline.ts';
import { linesHolding, WINDOW_LINES, windowOf, wordsFound } from './outlineWindow.ts';
import { passageOf } from './passage.ts';

/**
 * Ids and child ids are left out because `nodesOf` makes them up from the nesting in `in`.
 */
type Part = Partial<Omit<BrowserNode, 'id' | 'childIds'>> & {
  readonly role: string;
  readonly in?: readonly Part[];
};

/**
 * Even these eyes withhold the value of a field marked as a password.
 */
const OPEN = eyesFor({ wasHeld: false, pages: [] });
/**
 * For a page that was held: field values, keys and the queries of links are hidden, save for a
 * value that the book knows as typed.
 */
const CAREFUL = eyesFor({ wasHeld: true, pages: [] });
const PAGE = 'http://localhost:5173/signup?step=1';

function nodesOf(...parts: readonly Part[]): readonly BrowserNode[] {
  const nodes: BrowserNode[] = [];
  const add = ({ in: children = [], ...part }: Part): string => {
    const id = `n${nodes.length}`;
    // The node takes its place before its children are added, so parents come first and each id,
    // made from the length, is new. `id` and `childIds` stand last so that nothing in `part`
    // overrides them.
    const place = nodes.push({ name: '', ignored: false, properties: {}, ...part, id, childIds: [] }) - 1;
    const childIds = children.map(add);
    // The children's ids are known only now. A page with a single button ends as n0 with childIds
    // ['n1'], then n1.
    nodes[place] = { ...(nodes[place] as BrowserNode), childIds };
    return id;
  };
  // The root's role gets no line of its own, so the parts given here stand at depth 0.
  add({ role: 'RootWebArea', name: 'A page', in: parts });
  return nodes;
}

/**
 * A count of its own lets each new book start at g1:e1, whatever ran before.
 */
const book = () => new RefBook(new BookCount());

/**
 * Eyes and outline must share `refs`: the eyes look there for what was typed, and the outline
 * takes its refs from it.
 */
function read(nodes: readonly BrowserNode[], eyes: CrewEyes = OPEN, refs: RefBook = book()) {
  const { lines } = outlinePage(eyes.page(nodes, refs).nodes, refs, eyes.address(PAGE));
  return lines.map(({ text, depth }) => '  '.repeat(depth) + text);
}

const text = (name: string): Part => ({ role: 'StaticText', name });

test('a page reads as a line for each element that matters', () => {
  const nodes = nodesOf(
    {
      role: 'navigation',
      in: [
        {
          ...{ role: 'link', name: 'Next page', target: 1 },
          ...{ properties: { url: 'http://localhost:5173/next' }, in: [text('Next page')] },
        },
      ],
    },
    { role: 'heading', name: 'Sign up', properties: { level: 1 }, in: [text('Sign up')] },
    {
      role: 'LabelText',
      in: [text('Name'), { role: 'textbox', name: 'Name', target: 2, value: 'Ann', in: [text('Ann')] }],
    },
    { role: 'textbox', name: 'Password', target: 3, value: '••••', properties: { password: true } },
    {
      ...{ role: 'combobox', name: 'Seat', target: 4, value: 'Aisle' },
      ...{ options: ['Aisle', 'Window'], properties: { expanded: false } },
    },
    { role: 'checkbox', name: 'Remember me', target: 5, properties: { checked: 'false' } },
    { role: 'button', name: 'Send', target: 6 },
    { role: 'button', name: 'Pay', target: 7, properties: { disabled: true } },
    { role: 'generic', in: [text('nothing yet')] },
    { role: 'image', name: 'Logo' },
    {
      ...{ role: 'generic', target: 20, properties: { clickable: true } },
      in: [
        { role: 'generic', target: 21, properties: { clickable: true }, in: [text('Add to '), text('cart')] },
      ],
    },
    { role: 'none', ignored: true, in: [text('and the rest')] },
    {
      ...{ role: 'time', in: [text('2 hours ago')] },
      properties: { datetime: '2026-10-08T21:52:52Z', title: 'Oct 8, 2026, 2:52 PM PDT' },
    },
    { role: 'link', name: 'Help', target: 8, properties: { url: 'https://help.example/a?b=1#c' } },
  );
  // Words that a link, heading or label already says get no second line, and nested clickables
  // share one. A `time` has no line either, but passes its marks on to its single text. The
  // disabled button still takes a ref, e7.
  assert.deepEqual(read(nodes), [
    'navigation',
    '  link "Next page" [g1:e1] → /next',
    'heading "Sign up" (level 1)',
    'textbox "Name" [g1:e2]: "Ann"',
    'textbox "Password" [g1:e3] (value hidden)',
    'combobox "Seat" [g1:e4]: "Aisle" (options: Aisle, Window) (collapsed)',
    'checkbox "Remember me" [g1:e5] (not checked)',
    'button "Send" [g1:e6]',
    'button "Pay" [g1:e7] (disabled)',
    'text "nothing yet"',
    'image "Logo"',
    'clickable "Add to cart" [g1:e8]',
    'text "and the rest"',
    'text "2 hours ago" (time: 2026-10-08T21:52:52Z) (title: "Oct 8, 2026, 2:52 PM PDT")',
    'link "Help" [g1:e9] → https://help.example/a?b=1#c',
  ]);
  // The same link loses its query and fragment under careful eyes.
  assert.equal(read(nodes, CAREFUL).at(-1), 'link "Help" [g1:e9] → https://help.example/a');
});

test('a ref names one element of one document', () => {
  const count = new BookCount();
  const [first, second] = [new RefBook(count), new RefBook(count)];
  read(nodesOf(text('only words')), OPEN, first);
  assert.equal(first.number, undefined, 'a page without controls takes no number');
  const [send, pay]: Part[] = [
    { role: 'button', name: 'Send', target: 6 },
    { role: 'button', name: 'Pay', target: 7 },
  ];
  assert(send && pay);
  assert.deepEqual(read(nodesOf(send), OPEN, second), ['button "Send" [g1:e1]']);
  // Refs follow the target, not the place: Send keeps e1 though Pay, new as e2, now stands before
  // it.
  assert.deepEqual(read(nodesOf(pay, send), OPEN, second), ['button "Pay" [g1:e2]', 'button "Send" [g1:e1]']);
  assert.equal(second.resolve('G1:E2')?.target, 7);
  // In turn: no book number, an element never given out, another book's number, trailing letters,
  // and nothing at all.
  for (const ref of ['e2', 'g1:e9', 'g2:e1', 'g1:e2x', '']) assert.equal(second.resolve(ref), undefined, ref);
});

test('what the captain put into a page stays theirs, wherever the page says it again', () => {
  const card = '4111 1111 1111 1111';
  // The card number comes back further down with other separators, to show that matching doesn't
  // hang on its spacing.
  const payment = nodesOf(
    { role: 'textbox', name: 'Name on card', target: 1, value: 'Ann Smith' },
    { role: 'textbox', name: 'Card number', target: 2, value: card, in: [text(card)] },
    { role: 'textbox', name: 'Voucher', target: 3, value: 'SPRING' },
    { role: 'combobox', name: 'Country', target: 4, value: 'Peru', options: ['Chile', 'Peru'] },
    { role: 'generic', target: 5, properties: { editable: 'richtext' }, in: [text('leave it at the door')] },
    { role: 'generic', target: 6, in: [text('Paying with 4111-111111111111')] },
    {
      role: 'checkbox',
      name: 'Remind Ann Smith by mail',
      target: 7,
      in: [{ role: 'textbox', name: 'Who', target: 8, value: 'Ann Smith' }],
    },
    { role: 'textbox', name: 'Company', target: 9, value: '' },
  );
  // Open eyes do read the rich text, so its absence below is the work of the careful ones.
  assert(read(payment).join('\n').includes('leave it at the door'));
  const refs = book();
  // The field now holds more than these four digits, so its value stays hidden; the voucher equals
  // what was typed and is shown.
  refs.noteTyped(2, '4111');
  refs.noteTyped(3, 'SPRING');
  const seen = CAREFUL.page(payment, refs);
  assert.deepEqual(read(payment, CAREFUL, refs), [
    'textbox "Name on card" [g1:e1] (value hidden)',
    'textbox "Card number" [g1:e2] (value hidden)',
    'textbox "Voucher" [g1:e3]: "SPRING"',
    'combobox "Country" [g1:e4] (value hidden) (options: Chile, Peru)',
    'textbox [g1:e5] (value hidden)',
    'text "Paying with [value hidden]"',
    'checkbox "Remind [value hidden] by mail" [g1:e6]',
    '  textbox "Who" [g1:e7] (value hidden)',
    'textbox "Company" [g1:e8]',
  ]);
  // Targets of the withheld fields, and 6, whose text repeats the card number. The typed voucher,
  // 3, and the empty field, 9, are not among them.
  assert.deepEqual(seen.covered, [1, 2, 4, 5, 6, 8]);
  assert.equal(seen.showsKey, false);
  const [number] = seen.nodes.filter(({ target }) => target === 2);
  assert(number && passageOf(number) === undefined);
});

test('a key is hidden wherever a held page shows it', () => {
  const key = 'sk-live-aB3dE5fG7h';
  // Neither piece looks like a key alone: after `sk-` the first has five characters where six are
  // needed, and the second is a plain run of ten. Only the joined text matches.
  const nodes = nodesOf(
    { role: 'paragraph', in: [text('Yours: sk-live-'), text('aB3dE5fG7h')] },
    { role: 'button', name: `Copy ${key}`, target: 1, properties: { description: `copies ${key}` } },
    { role: 'link', name: 'Open', target: 2, properties: { url: `https://${key}.example.com/a?b=${key}#c` } },
    { role: 'link', name: 'Own', target: 3, properties: { url: `http://localhost:5173/keys/${key}?b=1` } },
    { role: 'combobox', name: 'Key', target: 4, options: [key, 'none'] },
  );
  assert(read(nodes).join().includes(key));
  assert.deepEqual(read(nodes, CAREFUL), [
    'text "Yours: [key hidden]"',
    'button "Copy [key hidden]" [g1:e1] (description: "copies [key hidden]")',
    'link "Open" [g1:e2] → https://[key hidden].example.com/a',
    'link "Own" [g1:e3] → /keys/[key hidden]',
    'combobox "Key" [g1:e4] (options: [key hidden], none)',
  ]);
  assert.equal(CAREFUL.page(nodes, book()).showsKey, true);
});

/**
 * 93 characters with its last space. Five of them, trimmed, make 464: past the 300 that a line
 * shows and the 80 from which a repeat is folded.
 */
const LONG = 'All of this paragraph stands on the page more than once, and it takes quite some room there. ';

/**
 * Goes past the eyes, so neighbouring texts aren't joined and each name keeps its own line.
 */
function linesOf(...names: readonly string[]): readonly OutlineLine[] {
  return outlinePage(nodesOf(...names.map(text)), book(), PAGE).lines;
}

test('a window shows a part of the outline, and says how to read on', () => {
  const rows = Array.from({ length: 400 }, (_, row) => `Row ${row + 1}`);
  const lines = linesOf(...rows);
  // Rows this short stay far below the character limit, so the limit on lines ends the window.
  const top = windowOf(lines, { kind: 'top' });
  assert.deepEqual(top.lines.slice(0, 2), [`outline: lines 1-${WINDOW_LINES} of 400`, 'text "Row 1"']);
  assert.deepEqual(top.next, [
    `\`ambrovex-browser-axi snapshot --from ${WINDOW_LINES + 1}\` reads on from line ${WINDOW_LINES + 1}`,
  ]);
  assert.equal(windowOf(lines, { kind: 'from', line: 390 }).lines[0], 'outline: lines 390-400 of 400');
  assert.deepEqual(windowOf(lines, { kind: 'from', line: 5000 }), {
    lines: ["outline: line 5000 is past the page's end; it has 400 lines."],
    next: [],
  });
  const found = linesHolding(lines, 'row 399');
  assert.equal(wordsFound('row 399', found), 'Found "row 399" on line 399.');
  // The header is at 0. The row lies at depth 0 with no region around it, so the window begins at
  // the row itself.
  assert.equal(windowOf(lines, { kind: 'find', words: 'row 399' }).lines[1], 'text "Row 399"');
  assert.equal(wordsFound('sea', linesHolding(lines, 'sea')), 'No line holds "sea".');
});

test('found words come with the region that holds them', () => {
  const list = {
    role: 'list',
    in: ['one', 'two', 'three'].map((name) => ({ role: 'listitem', in: [text(name)] })),
  };
  const { lines } = outlinePage(nodesOf(text('before'), list, text('after')), book(), PAGE);
  // "two" is at depth 2. The climb passes its listitem at depth 1, which is no region, and stops
  // at the list.
  assert.equal(windowOf(lines, { kind: 'find', words: 'two' }).lines[1], 'list');
});

test('a long passage is cut short once, folded after that, and read in full by its ref', () => {
  const long = LONG.repeat(5).trim();
  const lines = linesOf('first', long, 'between', long);
  const { lines: shown, next } = windowOf(lines, { kind: 'top' });
  assert.match(shown[2] ?? '', /^text "All of .*…" \[g1:e1\] \(cut short\)$/);
  assert.equal(shown[4], `text (same as line 2, ${long.length} characters)`);
  // Both long lines have a ref, but the folded one isn't marked as cut short, so just the first is
  // offered.
  assert.deepEqual(next, ["`ambrovex-browser-axi snapshot @g1:e1` reads line 2's passage in full"]);
  assert.deepEqual(linesHolding(lines, long.slice(-50)), [1, 3], 'a search reads past the cut');
  // `slice(1)` drops the root. A passage is read up to 20,000 characters, which leaves 25.
  const [node] = OPEN.page(nodesOf(text('a'.repeat(20_025))), book()).nodes.slice(1);
  assert(node);
  assert.equal(passageOf(node)?.omitted, 25);
});

test('what isn’t on screen is skipped after a scroll, frames and all that the engine couldn’t place included', () => {
  const row = (name: string, onScreen: boolean): Part => ({ role: 'listitem', onScreen, in: [text(name)] });
  const nodes = nodesOf(row('a', false), row('b', true), row('c', false), row('d', true), row('e', false));
  const { lines } = outlinePage(nodes, book(), PAGE);
  assert.equal(lines[1]?.onScreen, false);
  assert.deepEqual(windowOf(lines, { kind: 'screen' }).lines, [
    'outline: lines 3-8 of 10, those on screen',
    ...['listitem', '  text "b"', '… lines 5-6 are not on screen', 'listitem', '  text "d"'],
  ]);
});

test('changes name what came by its new line and what went by its old one', () => {
  const before = [
    'heading "Sign up"',
    'textbox "Name" [g1:e1]',
    'text "nothing yet"',
    'button "Send" [g1:e2]',
  ];
  assert.deepEqual(changesOf(before, before), ['changed: nothing changed in the outline.']);
  const typed = before.with(1, 'textbox "Name" [g1:e1]: "Ann"');
  // A control whose value changed is named once, by its new line, without a "-" for the old one.
  assert.deepEqual(changesOf(before, typed), ['changed:', '+ line 2: textbox "Name" [g1:e1]: "Ann"']);
  assert.deepEqual(changesOf(before, ['text "new"', ...typed.toSpliced(2, 1)]), [
    ...['changed:', '+ line 1: text "new"', '- line 3: text "nothing yet"'],
    '+ line 3: textbox "Name" [g1:e1]: "Ann"',
  ]);
  const [old, now] = ['old', 'now'].map((word) =>
    Array.from({ length: 20_000 }, (_, row) => `${word} ${row}`),
  );
  const all = changesOf(old ?? [], now ?? []);
  // 20,000 lines went and 20,000 came. Of these 40,000 changes 150 are shown, between a heading
  // and a closing line, which leaves 39,850.
  assert.equal(all.length, WINDOW_LINES + 2);
  assert.match(all.at(-1) ?? '', /^… and 39850 more;/);
});
