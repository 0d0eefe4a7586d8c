/*
 * Checks how dropped and picked files reach a field. `giveFiles` and `pickFiles` run against a
 * destination that writes down each call in order, so a test compares one list. Where a file lies
 * and what the picker brings are passed in as functions, so no window is needed. The store of
 * pending files is shared by the whole module, and a finished run must leave no pending file in
 * it. The last test checks the typed paths alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ATTACHMENT_MAX_BYTES, type DroppedPath } from '../../../shared/records/attachment.ts';
import type { FileDestination } from './fileDestination.ts';
import { cancelPending, useIntakeStore } from './intakeStore.ts';
import { pathInsertion } from './pathInsertion.ts';
import { readChosenFile } from './readFile.ts';
import { giveFiles, pickFiles } from './takeFiles.ts';

/**
 * Enough for a file to count as a picture by its first bytes.
 */
const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
/**
 * The byte 0xff never occurs in UTF-8, so strict decoding fails and this is neither picture nor
 * text.
 */
const PDF = Uint8Array.of(0x25, 0x50, 0x44, 0x46, 0x00, 0xff);
const NOTHING = { kind: 'no-path' } as const;

/** A field that writes down what it is given. */
function field(instead: Partial<FileDestination> = {}) {
  const given: unknown[][] = [];
  const destination: FileDestination = {
    key: 'main',
    accepts: true,
    takesPaths: true,
    // One entry for each picture, without its id and data.
    applyImages: (pictures) =>
      given.push(...pictures.map(({ name, mimeType }) => ['picture', name, mimeType])),
    applyText: ({ name, text }) => given.push(['text', name, text]),
    notice: (kind) => given.push(['notice', kind]),
    // One entry for each call, which shows which paths were typed together.
    insertPaths: (paths) => given.push(['paths', ...paths]),
    ...instead,
  };
  return { destination, given };
}

function pictureOf(size: number): File {
  // `size` has to be at least the length of `PNG`, or `set` throws. The name and the type claim a
  // text on purpose: only the bytes may decide.
  const bytes = new Uint8Array(size);
  bytes.set(PNG);
  return new File([bytes], 'shot.txt', { type: 'text/plain' });
}

/** What the browser gives for a dropped folder: a file that can't be read. */
function unreadableFile(name: string): File {
  const file = new File([], name);
  const fail = () => Promise.reject(new Error('It is a folder.'));
  // `slice` is replaced because reading starts with a slice of the file, so it fails at the first
  // step.
  return Object.defineProperty(file, 'slice', { value: () => ({ arrayBuffer: fail }) });
}

test('a dropped file is what its bytes say', async () => {
  const here: DroppedPath = { kind: 'regular', path: '/home/ada/план 1.pdf' };
  const folder: DroppedPath = { kind: 'folder', path: '/home/ada/app' };
  // Each row has the file, its place, what the field does differently, and the one entry expected.
  // A picture of exactly the limit is taken, and one byte more is refused. The "é" takes two
  // bytes, so that text is twice the limit although its count of characters equals it.
  const cases: readonly (readonly [File, DroppedPath, Partial<FileDestination>, unknown[]])[] = [
    [pictureOf(ATTACHMENT_MAX_BYTES), NOTHING, {}, ['picture', 'shot.txt', 'image/png']],
    [pictureOf(ATTACHMENT_MAX_BYTES + 1), NOTHING, {}, ['notice', 'picture-too-big']],
    [new File(['héllo\r\n'], 'a.png', { type: 'image/png' }), NOTHING, {}, ['text', 'a.png', 'héllo\r\n']],
    [new File(['é'.repeat(ATTACHMENT_MAX_BYTES)], 'a.txt'), NOTHING, {}, ['notice', 'file-too-big']],
    [new File([PDF], 'a.pdf'), NOTHING, {}, ['notice', 'file-not-local']],
    [new File([PDF], 'a.pdf'), here, {}, ['paths', '/home/ada/план 1.pdf']],
    [new File([PDF], 'a.pdf'), here, { takesPaths: false }, ['notice', 'file-other-mac']],
    [new File([PDF], 'a.pdf'), { kind: 'shortcut' }, {}, ['notice', 'file-shortcut']],
    [unreadableFile('app'), folder, {}, ['notice', 'file-folder']],
    [unreadableFile('locked.txt'), here, {}, ['notice', 'file-unreadable']],
  ];
  for (const [file, place, instead, expected] of cases) {
    const { destination, given } = field(instead);
    await giveFiles(destination, [file], { placeOf: async () => place });
    // Wrapped in a list, so a second call to the field would fail too.
    assert.deepEqual(given, [expected], expected.join(' '));
  }
  const offered: string[] = [];
  // The same folder gave a notice above. With `offerFolder` its path is offered instead.
  const { destination } = field({ offerFolder: (path) => offered.push(path) });
  await giveFiles(destination, [unreadableFile('app')], { placeOf: async () => folder });
  assert.deepEqual(offered, ['/home/ada/app']);
});

test('files come in their order, paths together, and one that is cancelled meanwhile stays out', async () => {
  const { destination, given } = field();
  // Left open, so that the files are still being prepared while one is cancelled.
  const place = Promise.withResolvers<DroppedPath>();
  const files = [
    new File([PDF], 'one.pdf'),
    new File(['2'], '2.txt'),
    new File(['3'], '3.txt'),
    new File([PDF], '4.pdf'),
  ];
  const done = giveFiles(destination, files, { placeOf: () => place.promise });
  // Read without waiting, so all four files have to be listed before `giveFiles` first pauses.
  const pending = useIntakeStore.getState().pending.main ?? [];
  assert.deepEqual(
    pending.map(({ name }) => name),
    ['one.pdf', '2.txt', '3.txt', '4.pdf'],
  );
  // Takes out "2.txt", which must then never reach the field.
  cancelPending('main', pending[1]?.id ?? '');
  place.resolve({ kind: 'regular', path: '/one' });
  await done;
  // The paths come after the text and in one call, although "one.pdf" was first. Both are "/one"
  // because the same promise answers for both files.
  assert.deepEqual(given, [
    ['text', '3.txt', '3'],
    ['paths', '/one', '/one'],
  ]);
  // The entry for "main" is gone and not left as an empty list.
  assert.deepEqual(useIntakeStore.getState(), { pending: {}, status: { main: '3.txt ready' } });
});

test('the picker brings back what it could read', async () => {
  const { destination, given } = field();
  const name = 'a';
  const text = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64');
  await pickFiles(destination, {
    choose: async () => [
      { kind: 'image', name, mimeType: 'image/png', data: text(PNG) },
      { kind: 'unsupported', name, path: '/a b' },
      { kind: 'text', name, data: text(Buffer.from('ü')) },
      { kind: 'too-big', name, image: true },
      { kind: 'too-big', name, image: false },
      { kind: 'folder', name },
      { kind: 'shortcut', name },
      { kind: 'unsupported', name, path: '/c' },
    ],
  });
  // The two paths were second and last among the chosen files, but are typed together at the end.
  // The others keep their order.
  assert.deepEqual(given, [
    ['picture', 'a', 'image/png'],
    ['text', 'a', 'ü'],
    ['notice', 'picture-too-big'],
    ['notice', 'file-too-big'],
    ['notice', 'file-folder'],
    ['notice', 'file-shortcut'],
    ['paths', '/a b', '/c'],
  ]);
  // 0xff can't be decoded as UTF-8, so a file that was chosen as a text ends as a notice.
  assert.deepEqual(readChosenFile({ kind: 'text', name, data: text(Uint8Array.of(0xff)) }), {
    kind: 'notice',
    notice: 'file-unreadable',
  });
  await pickFiles(destination, { choose: async () => null });
  // A field that takes nothing now must not even open the picker.
  await pickFiles({ ...destination, accepts: false }, { choose: () => assert.fail('It takes none now.') });
  // Still the seven entries from before, so neither of the last two calls added one.
  assert.equal(given.length, 7);
});

test('each path stands on a line of its own', () => {
  // Each row has the words, the start and end of the selection, the paths, and what is typed. In
  // "see this now" from 4 to 8, "this" is replaced: "see " and " now" bring no line break, so one
  // is added on each side. In "see\nnow" at 3 the words after already begin with one, so only the
  // one before is added.
  const cases = [
    ['', 0, 0, ['/a', '/b c'], '/a\n/b c'],
    ['see', 3, 3, ['/a'], '\n/a'],
    ['see\n', 4, 4, ['/a'], '/a'],
    ['see this', 4, 4, ['/a'], '\n/a\n'],
    ['see this now', 4, 8, ['/a'], '\n/a\n'],
    ['see\nnow', 3, 3, ['/a'], '\n/a'],
    ['see', 3, 3, [], ''],
  ] as const;
  for (const [words, start, end, paths, typed] of cases) {
    assert.equal(pathInsertion(words, start, end, paths), typed, `${words} ${start}`);
  }
});
