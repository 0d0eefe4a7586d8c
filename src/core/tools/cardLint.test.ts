/*
 * Runs tables of sample cards through the two lints and compares each answer with a fragment of
 * the expected refusal, or with undefined where the card may go up. The last two tests call the
 * question reader and the width chooser directly on written bodies. Everything here is built in
 * memory, with no files and no shared state that changes. A lint stops at its first refusal, so
 * many cases also fix the order in which the checks run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inLanguage } from '../../shared/i18n/language.ts';
import {
  ANYTHING_ELSE_TAKEN_WORDS,
  type CardLintContext,
  closedTaskChoiceRefusal,
  ESCAPED_BODY_REFUSAL,
  lintCrewmateCard,
  lintSteerwrightCard,
} from './cardLint.ts';
import { cardChoiceQuestions } from './cardQuestions.ts';
import { decidedCardWidth } from './cardWidth.ts';
import type { EmittedAction, EmittedCardInput } from './crewmateToolDelegate.ts';

/**
 * Carries no default, so a card with this action alone is refused for lacking one.
 */
const wait: EmittedAction = { id: 'wait', label: 'Wait' };
const go: EmittedAction = { id: 'go', label: 'Go', default: true };
/**
 * Inherits default true from go, so a card with merge alone already satisfies the rule of one
 * default. Cases about a missing default have to override it with undefined.
 */
const merge: EmittedAction = { ...go, id: 'merge-pr', effect: { kind: 'merge', after: 'close' } };

const card = (body: string, ...actions: readonly EmittedAction[]): EmittedCardInput => ({
  title: 'T',
  body,
  actions,
});
/**
 * The hidden paragraph gives a reason for having no picture, which satisfies the last check of a
 * merge card. Cases built on this therefore pass or fail by their headings, unless they alter that
 * paragraph.
 */
const outline = (...headings: readonly string[]) =>
  `${headings.map((heading) => `<h3>${heading}</h3><p>x</p>`).join('')}<p hidden data-amx-no-picture>Nothing to see.</p>`;
/**
 * Font size is in viewBox units, so the same 11 draws smaller as the viewBox widens: it is refused
 * at 1000 units, as 8.3 px, and passes at 750.
 */
const label = (size: number, width: number) =>
  `<svg viewBox="0 0 ${width} 100"><text font-size="${size}">a</text></svg>`;

/** A part of the refusal's words, or nothing for a card that may go up. */
type Cases = readonly (readonly [card: EmittedCardInput, refusal?: string])[];

/**
 * A case without a second entry must give exactly undefined. With one, a lint that says nothing
 * fails too, because the optional call then yields undefined.
 */
function holds(lint: (card: EmittedCardInput) => string | undefined, cases: Cases): void {
  for (const [given, refusal] of cases) {
    const said = lint(given);
    if (refusal === undefined) assert.equal(said, undefined, given.body);
    else assert.ok(said?.includes(refusal), `${given.body}: ${said}`);
  }
}

test('a card has real markup, one default where it asks something, and leaves the app its own names', () => {
  // Holds both the preview hook and a script that stages a name, since the check for a taken name
  // looks at scripts only where the body has a preview.
  const preview = (name: string) => `<div data-amx-preview><script>amx.stage('${name}', 1)</script></div>`;
  // Escaped tags are refused with or without actions, but pass beside a real element, and "3 < 4"
  // passes because no letter follows the sign. A control named anything_else is refused only on a
  // card with actions, as the last textarea case shows.
  holds(lintCrewmateCard, [
    [card('&lt;p&gt;Merge it.&lt;/p&gt;', wait), ESCAPED_BODY_REFUSAL],
    [card('&lt;p&gt;Merge it.&lt;/p&gt;'), ESCAPED_BODY_REFUSAL],
    [card('<p>Use &lt;details&gt; for the rest.</p>')],
    [card('Codex has 62% left; 3 &lt; 4.')],
    [card('<p>x</p>', wait, { ...go, default: undefined }), 'set default true on exactly one action'],
    [
      card('', { ...wait, default: true }, merge),
      'exactly one default, and this one marks 2 (wait, merge-pr)',
    ],
    [card('<textarea name="anything_else"></textarea>', go), ANYTHING_ELSE_TAKEN_WORDS],
    [card(preview('anything_else'), go), ANYTHING_ELSE_TAKEN_WORDS],
    [card(`${preview('size')}<textarea name="notes"></textarea>`, go)],
    [card('<textarea name="anything_else"></textarea>')],
    [card('<label data-amx-current><input type="radio"></label>'), 'never on its label'],
    [card('<script data-amx-part="nope"></script>'), 'no part named "nope"'],
    [card('Done!', wait, go)],
  ]);
});

test("a crewmate's figures can be read, and its offer of a merge tells the whole story", () => {
  // The first heading is lower case and wrapped in markup, and an extra one follows the outline,
  // so a pass shows that all three are tolerated.
  const story = outline('<em>why</em>', 'What changed', 'Before', 'After', 'More');
  // Headings are sought from just behind the last match. With Why, Before, What changed, After,
  // the search finds What changed at index 2, goes on from 3 and misses Before, which is the
  // heading named in the refusal.
  holds(lintCrewmateCard, [
    [card(label(11, 1_000)), 'figure text would draw at 8.3 px, under 11 px'],
    [card(label(11, 750))],
    [card('<svg viewBox="0 0 90 9"><g style="font-size: 1px"><text>a</text></g></svg>'), 'draw at 8.4 px'],
    [card('<svg viewBox="0 0 9000 9"><text class="own">a</text></svg>')],
    [card('<svg viewBox="0 0 1000 9"><style>text { font-size: 16px }</style><text>a</text></svg>')],
    [card(story, merge)],
    [card(story, { ...merge, default: undefined }), 'set default true'],
    [card(outline('Why', 'Before', 'What changed', 'After'), merge), '"Before" heading'],
    [card('<p>Why What changed Before After</p>', merge), '"Why" heading'],
    [card(`<template>${story}</template>`, merge), '"Why" heading'],
    [card(story.replace('Nothing to see.', ''), merge), 'shows no picture'],
    [card(story.replace(/<p hidden.*/, '<img src="a.png" alt="a">'), merge)],
  ]);
  // "Before and after" is no match for "Before", since whole headings are compared. With
  // tieredStory the same body gets past its three headings and stops at "Checked".
  const tiered = outline('Why', 'What changed', 'Before and after');
  assert.match(lintCrewmateCard(card(tiered, merge)) ?? '', /"Before" heading/);
  assert.match(lintCrewmateCard(card(tiered, merge), { tieredStory: true }) ?? '', /"Checked" heading/);
  // The English headings stay accepted when another language is active, beside that language's
  // own.
  assert.equal(
    inLanguage('ar-XB', () => lintCrewmateCard(card(story, merge))),
    undefined,
  );
});

test('a card of the steerwright names tasks that are there, and offers no choice on a closed one', () => {
  // Only "nope" is unknown and only "t9" is closed, so each case below can trip one of the two
  // lookups by its id.
  const context: CardLintContext = { taskExists: (id) => id !== 'nope', taskClosed: (id) => id === 't9' };
  const land: EmittedAction = { ...go, id: 'land', effect: { kind: 'settle', mode: 'land' } };
  const reviewed: EmittedAction = { ...merge, effect: { kind: 'request_merge', review: 'r1' } };
  // The card on t9 has an action without a default, yet gets the closed-task refusal, which shows
  // that the task is checked before the card's shape. Without the task, the same card is asked for
  // its default.
  holds(
    (given) => lintSteerwrightCard(given, context),
    [
      [card('', land), 'must pass task_id'],
      [card('', merge), 'must pass task_id'],
      [{ ...card('', reviewed), taskId: 't1' }, "only that crewmate's own card"],
      [{ ...card('', land), taskId: 't1' }],
      [{ ...card(''), taskId: 'nope' }, 'unknown task_id "nope"'],
      [{ ...card(''), relatedTaskIds: ['t1', 'nope'] }, 'unknown related task "nope"'],
      [{ ...card('', wait), taskId: 't9' }, closedTaskChoiceRefusal('t9')],
      [{ ...card(''), taskId: 't9' }],
      [card('', wait), 'set default true'],
    ],
  );
  // Without a context the lookups fall back to answers that refuse nothing, so even this id
  // passes.
  assert.equal(lintSteerwrightCard({ ...card(''), taskId: 'nope' }), undefined);
  assert.match(closedTaskChoiceRefusal('t9'), /create_task, with basis t9.*without task_id.*basis t9/);
});

test("a body's choices are its questions, but for those of a preview", () => {
  // Both radio inputs share a name and so make one question, though one is in a label and the
  // other has unquoted attributes. The text input offers no values, and the checkbox is inside the
  // preview, so neither is expected.
  const body = `<label><input type="radio" name="words" value="fix">Fix</label><input type=radio name=words value=keep>
    <select name="place"><optgroup><option value="top">Top</option></optgroup></select><input name="text">
    <div data-amx-preview><input type="checkbox" name="shadow"></div>`;
  assert.deepEqual(cardChoiceQuestions({ body }), [
    { name: 'words', values: ['fix', 'keep'] },
    { name: 'place', values: ['top'] },
  ]);
});

test('a card is as wide as its widest part needs, and never narrower for being asked', () => {
  // Each result is compared by its place in the list. Nine cells give full although wide was asked
  // for, and two pictures of 400 give wide only when they share a group.
  const row = (cells: number) => `<table><tr>${'<td>a</td>'.repeat(cells)}</tr></table>`;
  const picture = (width: number, group = 0) => ({ width, group });
  const widths = [
    decidedCardWidth('<p>Short.</p>'),
    decidedCardWidth(row(5)),
    decidedCardWidth(row(9), [], 'wide'),
    decidedCardWidth(`<pre>a\n${'b'.repeat(80)}</pre>`),
    decidedCardWidth('', [picture(400), picture(400)]),
    decidedCardWidth('', [picture(400), picture(400, 1)]),
    decidedCardWidth('', [picture(1_920)]),
    decidedCardWidth('', [], 'full'),
  ];
  assert.deepEqual(widths, ['regular', 'wide', 'full', 'wide', 'wide', 'regular', 'full', 'full']);
});
