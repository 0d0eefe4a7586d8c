import assert from 'node:assert/strict';
import { test } from 'node:test';
import { plainLine } from './plainLine.ts';
import { type Block, readAnswer } from './readAnswer.ts';
import type { Span } from './readSpans.ts';

/** What was read, as one line: `<…>` for each part with a meaning of its own. */
const drawn = (blocks: readonly Block[]): string => blocks.map(drawnBlock).join(' ¶ ');

function drawnBlock(block: Block): string {
  if (block.kind === 'words') return drawnSpans(block.spans);
  if (block.kind === 'code') return `<pre ${JSON.stringify(block.text)}>`;
  return `<${block.start ?? 'list'}: ${block.items.map(drawn).join(' | ')}>`;
}

function drawnSpans(spans: readonly Span[]): string {
  return spans
    .map((span) => {
      if (span.kind === 'text') return span.text;
      if (span.kind === 'code') return `<code ${span.text}>`;
      if (span.kind === 'link') return `<${span.text} → ${span.href}>`;
      return `<${span.kind} ${drawnSpans(span.spans)}>`;
    })
    .join('');
}

const cases: readonly (readonly [text: string, drawn: string])[] = [
  ['One line\nand the next.\n\nAnother.', 'One line\nand the next. ¶ Another.'],
  ['Run `npm test`, or ``a ` b``.', 'Run <code npm test>, or <code a ` b>.'],
  ['So:\n```ts\nconst a = `b`;\n\n\tgo();\n```\nDone', 'So: ¶ <pre "const a = `b`;\\n\\n\\tgo();"> ¶ Done'],
  ['~~~\n```\n~~~', '<pre "```">'],
  ['```\nstill being wri', '<pre "still being wri">'],
  ['- one\n- two\n  more\n  - inner\n\nAfter', '<list: one | two\nmore ¶ <list: inner>> ¶ After'],
  ['3. three\n\n   ```\n   code\n   ```\n4. four', '<3: three ¶ <pre "code"> | four>'],
  ['1. a\n  - b\n2. c', '<1: a ¶ <list: b> | c>'],
  ['-\ta\n\t- b', '<list: a ¶ <list: b>>'],
  ['It was in\n2026. A year', 'It was in\n2026. A year'],
  ['---\n\n* * *', '--- ¶ * * *'],
  ['**Bold**, *slanted* and ***both***', '<strong Bold>, <emphasis slanted> and <emphasis <strong both>>'],
  ['**a `b*` c** __d__ _e_', '<strong a <code b*> c> <strong d> <emphasis e>'],
  ['snake_case_name, 2 * 3 * 4, **open, \\*not\\*', 'snake_case_name, 2 * 3 * 4, **open, *not*'],
  [
    'See https://a.example/x_y_(z), or (http://localhost:80).',
    'See <https://a.example/x_y_(z) → https://a.example/x_y_(z)>, or (<http://localhost:80 → http://localhost:80>).',
  ],
  [
    '[the *docs*](https://a.example/b_(c) "T") <https://d.example>',
    '<the docs → https://a.example/b_(c)> <https://d.example → https://d.example>',
  ],
  ['**https://a.example**', '<strong <https://a.example → https://a.example>>'],
  [
    '[a](javascript:alert(1)) [b](file:///etc/passwd) http://a.example',
    '[a](javascript:alert(1)) [b](file:///etc/passwd) http://a.example',
  ],
  ['![pixel](https://a.example/p.png)', '![pixel](<https://a.example/p.png → https://a.example/p.png>)'],
  [
    '<img src=x onerror=alert(1)>\n# Head\n> said\n| a | b |',
    '<img src=x onerror=alert(1)>\n# Head\n> said\n| a | b |',
  ],
];

test('an answer is read as the markdown that models write, and all else stays as it is written', () => {
  for (const [text, expected] of cases) assert.equal(drawn(readAnswer(text)), expected, text);
});

test('the line above the message holds the words alone', () => {
  const words =
    'Here is **the loop**:\n\n```ts\nfor (const a of [1]) go();\n```\nThen [read](https://a.example).';
  assert.equal(plainLine(words), 'Here is the loop: for (const a of [1]) go(); Then read.');
});

test('what nobody would write is read in no time either', () => {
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
  ])
    readAnswer(part.repeat(20_000));
  assert.ok(process.cpuUsage().user - before < 10_000_000, 'ten seconds of work');
});
