/*
 * Checks how answers are read, and how they shrink to one line. The first test runs a table of
 * texts through readAnswer and compares the trees as strings made by drawn. The second follows one
 * text through plainLine, and the third bounds the work that long runs of unfinished marks may
 * cost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { plainLine } from './plainLine.ts';
import { type AnswerPart, readAnswer } from './readAnswer.ts';

/** What was read, as one line: `<…>` for each part with a meaning of its own, with what is to know of it. */
function drawn(parts: readonly AnswerPart[]): string {
  return parts
    .map((part) => {
      if (typeof part === 'string') return part;
      // Whatever an element holds besides tag and parts is printed after the tag, so an unexpected
      // attribute fails the comparison too. A list with start 3 begins `<ol 3: `.
      const { tag, parts: inner, ...facts } = part;
      return `<${[tag, ...Object.values(facts)].join(' ')}: ${drawn(inner)}>`;
    })
    .join('');
}

/**
 * Line breaks inside the expected strings count: a soft break stays in its paragraph, while a
 * fence loses just its final one.
 */
const cases: readonly (readonly [text: string, drawn: string])[] = [
  ['One line\nand the next.\n\nAnother.', '<p: One line\nand the next.><p: Another.>'],
  ['So:\n```ts\nconst a = `b`;\n\n\tgo();\n```', '<p: So:><pre: const a = `b`;\n\n\tgo();>'],
  ['```\nstill being wri', '<pre: still being wri>'],
  ['- one\n  - inner\n\nAfter', '<ul: <li: <p: one><ul: <li: <p: inner>>>>><p: After>'],
  ['3. three\n4. four', '<ol 3: <li: <p: three>><li: <p: four>>>'],
  ['# Head\n> said\n---', '<h1: Head><blockquote: <p: said>><hr: >'],
  ['Words\n---\nSo:\n-', '<p: Words><hr: ><p: So:\n->'],
  [
    '| a | b |\n|---|--:|\n| `x` | 1 |',
    '<table: <thead: <tr: <th: a><th right: b>>><tbody: <tr: <td: <code: x>><td right: 1>>>>',
  ],
  [
    '**Bold**, *slanted*, ~~gone~~, snake_case_name',
    '<p: <strong: Bold>, <em: slanted>, <s: gone>, snake_case_name>',
  ],
  [
    'See **https://a.example/x_(z)**, or (http://localhost:80).',
    '<p: See <strong: <a https://a.example/x_(z): https://a.example/x_(z)>>, or (<a http://localhost:80: http://localhost:80>).>',
  ],
  ['[the *docs*](https://a.example "T")', '<p: <a https://a.example: the <em: docs>>>'],
  // Nothing but what the app opens is a link, however it is written.
  ...[
    '[a](javascript:alert(1)) [b](file:///etc/passwd) [c](/etc) [d](//a.example) ![e](data:image/gif;base64,R0lGODlh)',
    'http://a.example //a.example ftp://a.example mailto:a@a.example a@a.example a.example',
    '<img src=x onerror=alert(1)>',
  ].map((text) => [text, `<p: ${text}>`] as const),
  ['![pixel](https://a.example/p.png)', '<p: <a https://a.example/p.png: pixel>>'],
  ['[![badge](https://a.example/b.svg)](https://b.example)', '<p: <a https://b.example: badge>>'],
];

test('an answer is read as markdown, in which nothing loads, and only what the app opens is a link', () => {
  // The text is passed as the message, so a failure shows which case broke.
  for (const [text, expected] of cases) assert.equal(drawn(readAnswer(text)), expected, text);
});

test('the line above the message holds the words alone', () => {
  const words =
    '# Done\nHere is **the loop**:\n```ts\nfor (const a of [1]) go();\n```\n| a | b |\n|-|-|\n| 1 | 2 |\n\nThen [read](https://a.example).';
  // Blocks and table cells each leave a space behind them, and plainLine folds runs of white space
  // into one. The link keeps its words and loses its address.
  assert.equal(plainLine(words), 'Done Here is the loop: for (const a of [1]) go(); a b 1 2 Then read.');
});

test('what nobody would write is read in no time either', () => {
  // Processor time instead of the clock, so waiting for other programs doesn't count.
  const { user: before } = process.cpuUsage();
  for (const part of [
    '*a ',
    'a* ',
    '_a*',
    '`',
    '`a``b',
    '[',
    '[a](https://',
    '- ',
    '  - a\n',
    '```\n',
    '<https://',
    '1. ',
    '> ',
    '| a ',
    'a@b.',
    '&',
  ])
    readAnswer(part.repeat(20_000));
  // cpuUsage counts in microseconds. The limit covers all sixteen patterns together, each repeated
  // 20,000 times.
  assert.ok(process.cpuUsage().user - before < 10_000_000, 'ten seconds of work');
});
