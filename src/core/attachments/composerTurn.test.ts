/*
 * Checks how a captain's message is prepared and how long texts are moved into overflow files. The
 * first test follows pasted files into the message's words and onto the disk; the second uses the
 * overflow functions directly, for shortening a text, appending to a file and naming it.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { prepareComposerTurn } from './composerTurn.ts';
import { initOverflowDir } from './overflow.ts';

test('pasted files are folded into the words, and the typed ones stay apart', (t) => {
  const overflow = initOverflowDir(join(testFolder(t), 'overflow'));
  // A bare string counts as a message with only a text, and a message without text or files still
  // gets empty values for both.
  assert.deepEqual(prepareComposerTurn('hello', overflow), prepareComposerTurn({ text: 'hello' }, overflow));
  assert.deepEqual(prepareComposerTurn({ taskId: 't1' }, overflow), {
    taskId: 't1',
    text: '',
    captainText: '',
    messageFiles: [],
  });

  // The CRLF line ends show that the file keeps the text unchanged, and 2,000 characters are well
  // over the preview's 500.
  const log = `first\r\nsecond\r\n${'x'.repeat(2_000)}`;
  const turn = prepareComposerTurn(
    { text: ' see ', files: [{ name: 'log.txt', text: log }, { text: 'ü' }] },
    overflow,
  );
  // Only `captainText` is trimmed; `text` keeps the typed spaces, as the pattern below expects.
  assert.equal(turn.captainText, 'see');
  const [first, second, ...more] = turn.messageFiles;
  assert.deepEqual([first?.name, more], ['log.txt', []]);
  assert.equal(readFileSync(first?.path ?? '', 'utf8'), log);
  assert.equal(statSync(first?.path ?? '').mode & 0o777, 0o600);
  assert.match(
    turn.text,
    /^ see \n\n\[attached file: log\.txt\]\nfirst\r\nsecond\r\nx{100,500}…\n\[full text: .+\.txt\]\n\n\[attached file: .+\]\nü\n\[full text: .+\.txt\]$/,
  );
  assert.ok(turn.text.includes(`[full text: ${second?.path}]`));
});

test('a long text leaves its beginning and the place of the whole', (t) => {
  const overflow = initOverflowDir(join(testFolder(t), 'overflow'));
  const { overflowFilePath, appendOverflow, capWithOverflow } = overflow;
  // A text of exactly the limit's length, here 5, is returned as it is, without a pointer.
  assert.equal(capWithOverflow('short', 'report', { limit: 5 }), 'short');
  const [, kept, path] =
    /^(.*)\n\[full text: (.+\.txt)\]$/.exec(capWithOverflow('too long', 'report', { limit: 3 })) ?? [];
  assert.deepEqual([kept, readFileSync(path ?? '', 'utf8')], ['too', 'too long']);
  // With `force` and a limit of 0 no beginning is left, only the pointer.
  assert.match(capWithOverflow('short', 'report', { limit: 0, force: true }), /^\[full text: .+\]$/);

  // The same kind and name give the same path again, so both appends land in one file.
  const job = overflowFilePath('job-output', 'job-1');
  appendOverflow(job, 'one ');
  appendOverflow(overflowFilePath('job-output', 'job-1'), 'two');
  assert.equal(readFileSync(job, 'utf8'), 'one two');
  // Names with path characters must neither fall together into one file nor leave the folder that
  // `job-1` lies in.
  assert.notEqual(overflowFilePath('job-output', '../job'), overflowFilePath('job-output', '/job'));
  assert.equal(join(overflowFilePath('job-output', '../../x'), '..'), join(job, '..'));
});
