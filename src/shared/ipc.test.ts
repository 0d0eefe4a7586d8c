/*
 * Checks the request contract from a caller's side: how channels are named and listed, which of
 * them a view may use, and which argument lists are admitted or refused. Requests are written as
 * tables of a channel with its positional arguments; a refused row adds the pattern that its error
 * text must match. Most sizes are built from the imported limits, so those rows move with the
 * limits. The last test covers the healthcheck schema, where an older and a newer side may meet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CARD_REPLY_MAX_CHARS, CONVERSE_TEXT_MAX_CHARS } from './cards/limits.ts';
import { healthcheckSchema } from './channels/shell.ts';
import {
  INVOKE_CHANNELS,
  type InvokeChannel,
  invokeContract,
  isViewInvokeChannel,
  parseInvokeRequest,
} from './ipc.ts';
import { PASTED_FILES_MAX, TURN_IMAGES_MAX } from './records/attachment.ts';

test('each request channel is answered on exactly one side, in the order of its declaration', () => {
  assert.deepEqual(INVOKE_CHANNELS, Object.keys(invokeContract));
  // Each part after amx is lower-case words joined by single hyphens, so
  // amx:settings:summary-point:set passes, while a capital, a digit or a trailing hyphen fails.
  assert.ok(INVOKE_CHANNELS.every((channel) => /^amx(:[a-z]+(-[a-z]+)*)+$/.test(channel)));
});

test('what is about this computer alone never reaches a view', () => {
  const own: InvokeChannel[] = [
    'amx:own-window:here',
    'amx:own-window:focused',
    'amx:own-window:answer',
    'amx:settings:keys:get',
    'amx:cards:save-file',
  ];
  // Comparing the filtered list with an empty one makes a failure print the very channels that got
  // through.
  assert.deepEqual(own.filter(isViewInvokeChannel), []);
  // Without these two, a check that answered false to everything would pass.
  assert.ok(isViewInvokeChannel('amx:cards:list') && isViewInvokeChannel('amx:feed:recent'));
});

const picture = { mimeType: 'image/png', data: 'AAAA' };
const paste = { text: 'a'.repeat(78_438) };
/**
 * Each place holds the same object, which is enough where only the length of the list matters.
 */
const many = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item);

test('requests that fit are admitted, and the rest refused whole', () => {
  // The emoji row is 200,000 UTF-16 units but 100,000 code points; its being admitted shows that
  // the limit doesn't count by string length.
  const admitted: [InvokeChannel, unknown[]][] = [
    ['amx:converse', ['a'.repeat(CONVERSE_TEXT_MAX_CHARS)]],
    ['amx:converse', ['🙂'.repeat(CONVERSE_TEXT_MAX_CHARS)]],
    ['amx:converse', [{ text: 'look', images: many(TURN_IMAGES_MAX, picture) }]],
    ['amx:converse', [{ files: many(PASTED_FILES_MAX, paste) }]],
    ['amx:cards:reply', ['card-1', { text: 'see', files: many(PASTED_FILES_MAX, paste) }]],
    ['amx:cards:act', ['card-1', 'land', 'chrome']],
    ['amx:cards:act', ['card-1', 'land', 'frame', { any: [1] }, null]],
    ['amx:cards:close', ['card-1']],
    ['amx:cards:note-done', ['card-1', null, { answers: [] }]],
    ['amx:cards:seen-update', ['card-1', 'opening', 'update']],
    ['amx:accounts:add', ['anthropic-claude', 'oauth']],
    ['amx:settings:summary-point:set', [200_000]],
    ['amx:feed:recent', []],
  ];
  // Admitted also means unchanged: a default filled in or a field dropped by the schema would fail
  // here.
  for (const [channel, args] of admitted) assert.deepEqual(parseInvokeRequest(channel, args), args);

  const refused: [InvokeChannel, unknown[], RegExp][] = [
    ['amx:converse', ['a'.repeat(CONVERSE_TEXT_MAX_CHARS + 1)], /: text is longer than 100000 characters$/],
    ['amx:converse', [{ text: 'a'.repeat(CONVERSE_TEXT_MAX_CHARS + 1) }], /: text is longer than/],
    ['amx:converse', [{ images: many(TURN_IMAGES_MAX + 1, picture) }], /: malformed request$/],
    ['amx:converse', [{ files: many(PASTED_FILES_MAX + 1, paste) }], /: malformed request$/],
    ['amx:converse', [{ files: [{ text: 'é'.repeat(600_000) }] }], /: malformed request$/],
    ['amx:converse', [{ text: 'hi', shout: true }], /: malformed request$/],
    ['amx:cards:reply', ['card-1', 'a'.repeat(CARD_REPLY_MAX_CHARS + 1)], /: text is longer than/],
    ['amx:cards:act', ['card-1'], /^Error: Rejected amx:cards:act: malformed request$/],
    ['amx:cards:act', ['card-1', 'land', 'tap'], /: malformed request$/],
    ['amx:cards:act', ['card-1', 'land', 'chrome', 1, 2, 3], /: malformed request$/],
    ['amx:cards:seen', ['card-1', 'offer', 'more'], /: malformed request$/],
    ['amx:settings:summary-point:set', [250_000], /: malformed request$/],
    ['amx:feed:recent', ['more'], /: malformed request$/],
  ];
  for (const [channel, args, words] of refused) {
    // The pattern is tested against the error as a string, hence the "Error: " in one row. The
    // label is cut to 80 characters because some arguments run to hundreds of thousands.
    assert.throws(
      () => parseInvokeRequest(channel, args),
      words,
      `${channel} ${JSON.stringify(args).slice(0, 80)}`,
    );
  }
});

test('a health check says its contract version, and keeps capabilities of a later version', () => {
  const health = { ok: true, version: '1.0.0', platform: 'linux', capabilities: ['connection', 'flight'] };
  // The fixture has no protocolVersion, and that alone makes it fail: the next parse adds it and
  // succeeds.
  assert.equal(healthcheckSchema.safeParse(health).success, false);
  const read = healthcheckSchema.parse({ ...health, protocolVersion: '16.0.0', weather: 'fine' });
  assert.deepEqual(read.capabilities, ['connection', 'flight']);
  // The input never mentions changes, so the empty list comes from the schema.
  assert.deepEqual(read.changes, []);
});
