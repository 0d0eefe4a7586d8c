/*
 * These tests fix both ends of the browser command line without a socket or a browser. The first
 * two call the entries of the command table directly and compare the request that each builds, or
 * the error that it throws. The last hands made-up replies to the renderer and checks the printed
 * text and the exit code. Nothing is shared between the tests but the small helper that looks up a
 * command and runs its parser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decode } from '@toon-format/toon';
import { BROWSER_KEYS } from '../shared/browser/browserKeys.ts';
import { BROWSER_COMMANDS } from './browserAsk.ts';
import { renderReply } from './browserReply.ts';
import { InvalidUseError } from './commandLine.ts';

/**
 * Returns the operation and its input as a pair, so that one deepEqual against a row of the table
 * checks both. The assert names a command that isn't in the table, instead of letting the call on
 * undefined fail without saying which.
 */
function ask(command: string, ...words: readonly string[]) {
  const found = BROWSER_COMMANDS[command];
  assert(found, command);
  const { op, input } = found.ask(words);
  return [op, input];
}

test('each command line becomes one request', () => {
  // Exactly the most fields that fillform takes, with refs from g1:e0 to g1:e49; the next test
  // passes 51 and expects a refusal, so together they hold the limit from both sides.
  const fields = Array.from({ length: 50 }, (_, place) => `@g1:e${place}=a`);
  // Each row is the command, its words as the shell would hand them over, the operation and the
  // whole input. As deepEqual is strict here, an option that wasn't given must be absent from the
  // input, not present as undefined.
  const cases: readonly (readonly [string, readonly string[], string, object])[] = [
    ['open', ['http://localhost:1/'], 'navigate', { url: 'http://localhost:1/' }],
    [
      ...(['open', ['a', '--start', 'npm run dev', '--within', '45'], 'navigate'] as const),
      { url: 'a', start: { command: 'npm run dev', withinSeconds: 45 } },
    ],
    ['snapshot', [], 'inspect', {}],
    ['snapshot', ['--from', '3'], 'inspect', { from: 3 }],
    ['snapshot', ['@g3:e2'], 'inspect', { ref: 'g3:e2' }],
    ['wait', ['Booking', 'confirmed'], 'inspect', { waitFor: 'Booking confirmed' }],
    ['fill', ['@g3:e2', 'two', '--words'], 'act', { action: 'set', ref: 'g3:e2', text: 'two --words' }],
    ['fill', ['@g3:e2', ''], 'act', { action: 'set', ref: 'g3:e2', text: '' }],
    [
      ...(['fillform', ['@g1:e1=a=b', '@g1:e2='], 'act'] as const),
      {
        action: 'fill',
        fields: [
          { ref: 'g1:e1', text: 'a=b' },
          { ref: 'g1:e2', text: '' },
        ],
      },
    ],
    ['drag', ['@g1:e1', '@g1:e2'], 'act', { action: 'drag', ref: 'g1:e1', to: 'g1:e2' }],
    ['press', ['enter', '@g1:e2'], 'act', { action: 'press', key: 'Enter', ref: 'g1:e2' }],
    ['scroll', ['down', '@g1:e2'], 'act', { action: 'scroll', ref: 'g1:e2' }],
    ['scroll', ['down'], 'act', { action: 'scroll', direction: 'down' }],
    ['screenshot', ['a', '--full-page'], 'capture', { name: 'a', fullPage: true }],
    ['screenshot', ['--uid', '@g1:e2', '--reason', 'b'], 'capture', { ref: 'g1:e2', reason: 'b' }],
    ['reload', [], 'navigate', { go: 'reload' }],
    ['selectpage', ['2'], 'navigate', { page: 2 }],
    ['closepage', ['2'], 'close', { page: 2 }],
    ['stop', [], 'close', {}],
    ['network', [], 'inspect', { show: 'network' }],
  ];
  for (const [command, words, op, input] of cases) assert.deepEqual(ask(command, ...words), [op, input]);
  assert.equal((ask('fillform', ...fields)[1] as { fields: object[] }).fields.length, 50);
  // A command that is added or dropped fails here until this count is changed with it.
  assert.equal(Object.keys(BROWSER_COMMANDS).length, 22);
});

test('what can never work is refused before anything is sent', () => {
  // The pattern is matched against the error's message. Where it is /./, any message will do and
  // just the refusal counts.
  const cases: readonly (readonly [string, readonly string[], RegExp])[] = [
    ['click', ['g3:e2'], /is not a ref/],
    ['drag', ['@g1:e1'], /^drag needs two refs$/],
    ['fill', ['@g1:e1'], /^fill needs the text to put in; "" clears the field$/],
    ['fillform', [], /^fillform needs between 1 and 50 fields, each @ref=<text>$/],
    ['fillform', Array(51).fill('@g1:e1=a'), /between 1 and 50/],
    ['fillform', ['@g1:e1'], /^"@g1:e1" is not @ref=<text>$/],
    ['upload', [], /^upload needs the path of a file in your working copy$/],
    ['press', [], /^press needs a key$/],
    ['press', ['F5'], /^"F5" is not a key this browser presses$/],
    ['press', ['Tab', '@g1:e1', 'x'], /./],
    ['scroll', ['left'], /^"left" is not a direction or a ref$/],
    ['scroll', ['up', 'down'], /^"down" is not a direction or a ref$/],
    ['scroll', [], /^scroll needs a direction or a ref$/],
    ['screenshot', ['a', 'b'], /^screenshot takes at most one name$/],
    ['screenshot', ['--uid', '@g1:e1', '--full-page'], /^Give --uid or --full-page, not both$/],
    ['selectpage', [], /^selectpage needs one page$/],
    ['selectpage', ['1.5'], /whole numbers/],
    ['stop', ['2'], /./],
  ];
  for (const [command, words, message] of cases) {
    // The object form of assert.throws compares the name exactly and the message by pattern; the
    // last argument says which row failed.
    assert.throws(() => ask(command, ...words), { name: 'InvalidUseError', message }, `${command} ${words}`);
  }
  // The known keys travel in the error's notes, not in its message, so they need a check of their
  // own.
  assert.throws(
    () => ask('press', 'x'),
    (error) => error instanceof InvalidUseError && error.notes[0] === `Keys: ${BROWSER_KEYS.join(', ')}`,
  );
  // Names that must not become commands. hasOwn looks at the table's own entries alone.
  const refused = [
    'eval',
    'run',
    'emulate',
    'lighthouse',
    'perf-start',
    'heap',
    'dialog',
    'update',
    'setup',
    'newpage',
    'type',
  ];
  assert(refused.every((name) => !Object.hasOwn(BROWSER_COMMANDS, name)));
});

test('a reply prints the page’s figures, then the browser’s own words, then how to read on', () => {
  const page = { title: 'Sign up', url: 'http://localhost:1/', refs: 'g3', controls: 2, errors: 1 };
  const next = ['`ambrovex-browser-axi snapshot --from 3` reads on from line 3'];
  // Spans several lines and holds quotes and brackets, so any encoding or escaping of the body
  // would show in the split below.
  const body = 'The page logged errors:\n- a\noutline: lines 1-2 of 2\nheading "A"\n  link "B" [g3:e1] → /';
  const answer = { text: 'all of it', page, did: 'Clicked a.', body, next };
  const { text, exitCode } = renderReply({ kind: 'answer', answer }, 'click');
  // Splitting at the untouched body leaves the encoded head before it and the help after it. If
  // the body were changed or missing, the split would give one piece and both checks below would
  // fail.
  const [head = '', ...rest] = text.split(`\n${body}\n`);
  // The reply's text, "all of it", must not turn up here: the head has just the page and what was
  // done.
  assert.deepEqual(decode(head), { page, did: 'Clicked a.' });
  assert.equal(rest.join(), `help[1]: ${next}\n`);
  assert.equal(exitCode, 0);

  const picture = { path: '/a/page-1.png', width: 1, height: 1, what: 'the visible page' };
  const image = { data: 'bytes', mimeType: 'image/png' as const };
  const shot = renderReply({ kind: 'answer', answer: { text: '', picture, image } }, 'screenshot').text;
  assert.match(shot, /^picture: \/a\/page-1\.png\n[\s\S]*Open the picture with your read tool to see it/);
  // The image data stays out of the print; the reader gets the path of the picture and a hint to
  // open it.
  assert(!shot.includes('bytes'));

  // Each row is a reply, the exit code it must end with, and words that the print must hold.
  const cases = [
    [{ kind: 'answer', answer: { text: 'no', refused: 'refused' } }, 1, /error: no\ncode: REFUSED/],
    [{ kind: 'answer', answer: { text: 'no', refused: 'invalid' } }, 2, /error: no/],
    [{ kind: 'running', command: 'click' }, 0, /running: click\n[\s\S]*Never run click again for it/],
    [
      { kind: 'earlier', command: 'click', answer },
      0,
      /Your earlier click finished, so this wait was not run;[\s\S]*did: Clicked/,
    ],
    [{ kind: 'busy', command: 'click' }, 1, /code: BUSY/],
    [{ kind: 'failed', text: 'late', code: 'FAILED' }, 1, /code: FAILED/],
  ] as const;
  for (const [reply, code, words] of cases) {
    // The command asked now is "wait" while the replies speak of "click", so a message that mixed
    // the two up would fail its pattern.
    const printed = renderReply(reply, 'wait');
    assert.equal(printed.exitCode, code);
    assert.match(printed.text, words);
  }
});
