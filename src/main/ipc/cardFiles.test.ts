import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { homeThat } from '../../../test/standins/homeThat.ts';
import { RecordingWebView } from '../../../test/standins/recordingWebView.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { cardFileHandlers } from './cardFileHandlers.ts';
import { quarantineWords } from './downloadMark.ts';
import { downloadsFolder } from './downloads.ts';
import { SavedCardFileStore } from './savedCardFiles.ts';

/**
 * In bytes, and small enough that even short texts take several requests.
 */
const PIECE = 4;

/** Saves from a home that hands over these files, into a downloads folder of the test's own. */
async function downloads(t: TestContext, files: Readonly<Record<string, { name: string; text: string }>>) {
  const folder = testFolder(t);
  const opened: string[] = [];
  const saved = new SavedCardFileStore(join(folder, 'saved'));
  const handlers = cardFileHandlers({
    shell: homeThat((channel, [, fileId, offset]) => {
      if (channel === 'amx:cards:picture') return { contentType: 'image/png', data: 'cGl4ZWxz' };
      // An id that no test listed gives an empty name and no bytes.
      const { name, text } = files[String(fileId)] ?? { name: '', text: '' };
      const piece = Buffer.from(text).subarray(Number(offset), Number(offset) + PIECE);
      // A text that ends in `…` never reports its last piece. `torn…` has 7 bytes: 4 come at
      // offset 0, 3 at offset 4, and none at 7, which the reader must take as incomplete rather
      // than ask on for ever.
      const last = Number(offset) + PIECE >= text.length && !text.endsWith('…');
      return { name, data: piece.toString('base64'), last };
    }),
    saved,
    system: {
      // `open` and `show` are told apart in the record, since a file that could run may only be
      // shown in its folder.
      openPath: async (path) => void opened.push(`open ${path}`),
      showItemInFolder: async (path) => void opened.push(`show ${path}`),
    },
    downloads: async () => join(folder, 'Downloads'),
  });
  const window = await new RecordingWebView().openWindow({ address: 'app-page://window/', title: 'x' });
  // Sorted, as the order in which a folder is read is not fixed.
  const listed = (...inside: readonly string[]) =>
    readdirSync(join(folder, 'Downloads', ...inside)).toSorted();
  return { folder, handlers, window, opened, saved, listed };
}

test('what cards carry is saved whole, under a name that stays in the downloads', async (t) => {
  const { folder, handlers, window, listed, saved } = await downloads(t, {
    a: { name: 'report.txt', text: 'a longer text' },
    up: { name: '../../.bashrc', text: 'x' },
    dots: { name: '..', text: 'x' },
    torn: { name: 'torn.txt', text: 'torn…' },
    long: { name: `${'é'.repeat(200)}.txt`, text: 'x' },
    ending: { name: `a.${'b'.repeat(999)}`, text: 'x' },
  });
  const save = handlers['amx:cards:save-file'];
  const first = await save(window, 'card-1', 'a');
  assert.deepEqual(first, { id: 'a', path: join(folder, 'Downloads/report.txt'), savedAs: 'report.txt' });
  assert.equal(readFileSync(first.path, 'utf8'), 'a longer text');
  // The earlier file is not overwritten: the new one gets a number before its ending.
  assert.equal((await save(window, 'card-1', 'a')).savedAs, 'report (2).txt');
  // Slashes become hyphens, so the name can't climb out of the folder.
  assert.equal((await save(window, 'card-1', 'up')).savedAs, '..-..-.bashrc');
  await assert.rejects(async () => save(window, 'card-1', 'dots'), /no name that it could be saved under/);
  await assert.rejects(async () => save(window, 'card-1', 'torn'), /could not be read whole/);
  // The refused name and the torn file have left nothing behind, not even the pieces that did
  // arrive.
  assert.deepEqual(listed(), ['..-..-.bashrc', 'report (2).txt', 'report.txt']);
  // One entry for each file id: the second save of `a` took the place of the first, though both
  // files are still on disk.
  assert.deepEqual(
    saved.read('card-1').files.map(({ savedAs }) => savedAs),
    ['report (2).txt', '..-..-.bashrc'],
  );

  // Both long names are cut to 240 bytes, and not to a number of characters. `é` takes two bytes
  // in UTF-8, so 118 of them and `.txt` make 236 + 4; below, `a.` and 238 letters make 2 + 238. A
  // character is never cut in half.
  assert.equal((await save(window, 'card-2', 'long')).savedAs, `${'é'.repeat(118)}.txt`);
  assert.equal((await save(window, 'card-2', 'ending')).savedAs, `a.${'b'.repeat(238)}`);

  // For a served picture the ending comes from this name, not from the content type that the home
  // answers.
  const picture = { kind: 'served', name: `task-1-${'0'.repeat(32)}.png` } as const;
  assert.equal(
    (await handlers['amx:cards:save-picture'](window, 'a\\b/c:d', picture)).savedAs,
    'a-b-c-d.png',
  );
});

test('the files of a card are saved into one folder, or none of them', async (t) => {
  const { handlers, window, listed, saved } = await downloads(t, {
    a: { name: 'same.txt', text: 'one' },
    b: { name: 'same.txt', text: 'two' },
    torn: { name: 'torn.txt', text: 'torn…' },
  });
  const saveAll = handlers['amx:cards:save-files'];
  // Both files are called `same.txt`, so the second has to get a number within the new folder too.
  assert.deepEqual((await saveAll(window, 'card-1', ['a', 'b'], 'Plan: A/B')).ids, ['a', 'b']);
  assert.deepEqual([listed(), listed('Plan- A-B')], [['Plan- A-B'], ['same (2).txt', 'same.txt']]);
  const before = saved.read('card-1');
  assert.deepEqual([before.batch?.savedAs, before.files[1]?.folder], ['Plan- A-B', 'Plan- A-B']);
  // `a` is saved before `torn` fails, so this shows that a file already finished is taken away
  // again, and that the record still holds the earlier batch.
  await assert.rejects(async () => saveAll(window, 'card-1', ['a', 'torn'], 'Plan: A/B'));
  assert.deepEqual([listed(), saved.read('card-1')], [['Plan- A-B'], before]);
  await assert.rejects(async () => saveAll(window, 'card-1', ['a'], '..'), /no name/);
});

test('a saved file opens, unless it would run, or something else has taken its place', async (t) => {
  const { folder, handlers, window, opened } = await downloads(t, {
    text: { name: 'notes.txt', text: 'x' },
    program: { name: 'setup.sh', text: 'x' },
  });
  for (const id of ['text', 'program']) await handlers['amx:cards:save-file'](window, 'card-1', id);
  // The same file once more for another card, this time inside a folder, so that the folder itself
  // can be swapped below.
  await handlers['amx:cards:save-files'](window, 'card-2', ['text'], 'all');
  const open = async (cardId: string, fileId: string) =>
    (await handlers['amx:cards:open-saved-file'](window, cardId, fileId)).outcome;
  assert.deepEqual([await open('card-1', 'text'), await open('card-1', 'program')], ['opened', 'shown']);
  const place = join(folder, 'Downloads');
  // `splice` empties the record too, so the check at the end sees only what was opened after this.
  assert.deepEqual(opened.splice(0), [`open ${place}/notes.txt`, `show ${place}/setup.sh`]);

  mkdirSync(join(folder, 'elsewhere'));
  writeFileSync(join(folder, 'elsewhere/notes.txt'), 'other');
  rmSync(join(place, 'notes.txt'));
  // Card 1 now finds a link where its file was. For card 2 the folder is the link, and a real
  // `notes.txt` lies behind it, so looking at the last part of the path alone would not notice.
  // Card 3 never saved anything.
  symlinkSync(join(folder, 'elsewhere/notes.txt'), join(place, 'notes.txt'));
  rmSync(join(place, 'all'), { recursive: true });
  symlinkSync(join(folder, 'elsewhere'), join(place, 'all'));
  assert.deepEqual(
    [await open('card-1', 'text'), await open('card-2', 'text'), await open('card-3', 'text')],
    ['missing', 'missing', 'missing'],
  );
  assert.deepEqual(opened, []);
});

test('downloads go where the desktop keeps them, with the mark that a Mac reads', async (t) => {
  const home = testFolder(t);
  mkdirSync(join(home, '.config'));
  // Writes the settings file anew each time, with another entry before the line in question, so
  // the right one has to be picked out.
  const chosen = async (line: string) => {
    writeFileSync(join(home, '.config/user-dirs.dirs'), `XDG_DESKTOP_DIR="$HOME/Tisch"\n${line}\n`);
    return downloadsFolder(home, {});
  };
  assert.equal(await chosen('XDG_DOWNLOAD_DIR="$HOME/Téléchargements"'), join(home, 'Téléchargements'));
  assert.equal(await chosen('XDG_DOWNLOAD_DIR="/data/in"'), '/data/in');
  // Without an entry for downloads, the usual folder in the home is taken.
  assert.equal(await chosen(''), join(home, 'Downloads'));
  // The time is in whole seconds and hexadecimal: 1700000000999 ms become 1700000000 s, the rest
  // is dropped, and that is `6553f100`.
  assert.deepEqual(quarantineWords('/a b', 1_700_000_000_999), [
    '-w',
    'com.apple.quarantine',
    '0081;6553f100;Ambrovex;',
    '/a b',
  ]);
});
