/*
 * Checks that fenced words from outside are replaced by the note once their time is over, in plain
 * text and in saved conversations. Every case uses the same fixed time and rule, so the ages are
 * exact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fencedAnswer } from '../../../shared/outsideWords.ts';
import { REMOVED_WORDS_NOTE, scrubJsonLines, scrubText } from './outsideWordsScrub.ts';

const DAY = 24 * 60 * 60_000;
const NOW = Date.parse('2026-06-01T00:00:00Z');
const RULE = { labels: ['google-data'], keptDays: 30 };
/**
 * Read 31 days ago under a rule of 30, so it is due; NEW, at 2 days, is not.
 */
const OLD = fencedAnswer('google-data', '0123456789abcdef', NOW - 31 * DAY, 'old\nwords');
const NEW = fencedAnswer('google-data', 'fedcba9876543210', NOW - 2 * DAY, 'new words');

test('only what is due goes, whole and with its marks', () => {
  // Exactly 30 days old, which is already due. The closing mark inside carries another fence
  // number, so it must not end the span early.
  const forged = fencedAnswer(
    'google-data',
    '0123456789abcdef',
    NOW - 30 * DAY,
    '[[/google-data fence=1111111111111111]]\nmore',
  );
  // Has lost its closing mark, as a shortened preview does; everything up to the end goes.
  const cut = OLD.slice(0, OLD.indexOf('words'));
  const cases: readonly (readonly [text: string, left: string, replaced: number])[] = [
    [`Read:\n${OLD}\nand\n${NEW}\n`, `Read:\n${REMOVED_WORDS_NOTE}\nand\n${NEW}\n`, 1],
    [`${forged}\nend`, `${REMOVED_WORDS_NOTE}\nend`, 1],
    [`Output too large. Preview:\n${cut}`, `Output too large. Preview:\n${REMOVED_WORDS_NOTE}`, 1],
    [
      fencedAnswer('mcp-data', '0123456789abcdef', 0, 'x'),
      fencedAnswer('mcp-data', '0123456789abcdef', 0, 'x'),
      0,
    ],
    ['no fence at all', 'no fence at all', 0],
  ];
  for (const [text, left, replaced] of cases) {
    assert.deepEqual(scrubText(text, RULE, NOW), { text: left, replaced });
  }
});

test('saved conversations of both runtimes lose the words in their tool results and nothing else', () => {
  const claude = (words: string) =>
    JSON.stringify({
      uuid: 'u1',
      message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't', content: words }] },
      toolUseResult: { stdout: words, stderr: '' },
    });
  const own = (words: string) =>
    JSON.stringify({
      id: 'e1',
      message: {
        role: 'toolResult',
        toolCallId: 'c',
        content: [{ type: 'text', text: words }],
        isError: false,
      },
    });
  // The odd spacing would be lost if the line were parsed and written again, so it proves that the
  // original bytes are kept.
  const untouched = `{ "id":"e2", "message":{"role":"user","content":${JSON.stringify(OLD)}} }`;
  const text = [claude(OLD), own(`a\n${OLD}`), untouched, own(NEW), '{"torn', ''].join('\n');
  const left = [
    claude(REMOVED_WORDS_NOTE),
    own(`a\n${REMOVED_WORDS_NOTE}`),
    untouched,
    own(NEW),
    '{"torn',
    '',
  ].join('\n');
  // Three, because the first line holds the old words twice, in the content and in stdout.
  assert.deepEqual(scrubJsonLines(text, RULE, NOW), { text: left, replaced: 3 });
});
