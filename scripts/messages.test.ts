/*
 * Runs the catalog maker end to end on throwaway source folders and checks the words that the
 * written JavaScript speaks, the faults that bad sources raise, and when the files are rewritten.
 * A test takes its folder from `sourceFolder` and runs `makeCatalog` on it; where words matter,
 * `speaker` then imports the result. That import has to follow the last write, because Node caches
 * a module by its URL and would keep answering with the old words.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { makeCatalog } from './messages/makeCatalog.ts';
import { missingTranslations } from './messages/missingTranslations.ts';
import { readMessages } from './messages/sources.ts';

const I18N = join(import.meta.dirname, '../src/shared/i18n');

test('messages speak each language, and English where a translation is missing', async (t) => {
  const { sources, output } = sourceFolder(t, {
    'shop/en.json': {
      shopSkipped: 'Skipped',
      shopOdd: `A \`tick\`, \${fill} \\ "two"\nlines */`,
      shopItems: { one: '{count} item in {place}', other: '{count} items in {place}', note: 'A shelf.' },
      shopOpen: '{name} is open',
    },
    'shop/ar.json': {
      shopItems: {
        two: 'عنصران في {place}',
        few: '{count} عناصر في {place}',
        other: '{count} عنصر في {place}',
      },
    },
    'shop/ja.json': { shopItems: '{place}に{count}件' },
  });
  makeCatalog(sources, output);
  const words = await speaker(output);

  // Backticks, backslash, quotes and newline must survive the template literal they are written
  // into. Just `{fill}` is cut out as a fill, so the dollar sign before it stays and gives `$x`.
  assert.equal(words('en', 'shopOdd', { fill: 'x' }), 'A `tick`, $x \\ "two"\nlines */');
  assert.equal(words('en-XA', 'shopSkipped'), '[Šķîþþéð ~~~]');
  // The marks of direction wrap the text runs alone, so the fill stands outside them.
  assert.equal(words('ar-XB', 'shopOpen', { name: 'Ada' }), 'Ada\u202e is open\u202c');
  assert.equal(words('ar', 'shopOpen', { name: 'Ada' }), '\u2066Ada is open\u2069');
  // Arabic says 2 in a form without the number and 3 in `few`, while 100 falls under `other`.
  // Japanese has one plain text whatever the count. French and `tlh` have no source file here, so
  // the English forms answer.
  const cases: readonly (readonly [string, number, string])[] = [
    ['en', 1, '1 item in A'],
    ['en', 1200, '1,200 items in A'],
    ['fr', 1, '1 item in A'],
    ['ja', 1, 'Aに1件'],
    ['ar', 2, 'عنصران في A'],
    ['ar', 3, `${arabic(3)} عناصر في A`],
    ['ar', 100, `${arabic(100)} عنصر في A`],
    ['en-XA', 1, '[1 îţéɱ îñ A ~~~]'],
    ['tlh', 2, '2 items in A'],
  ];
  for (const [language, count, expected] of cases) {
    assert.equal(words(language, 'shopItems', { count, place: 'A' }), expected, `${count} in ${language}`);
  }
  assert.match(
    missingTranslations(readMessages(sources)),
    /^Japanese \(ja\): 3 of 4 missing\n {2}shop: shopOdd/m,
  );
});

test('plain mistakes are refused, each with its file', (t) => {
  // A doubled key and broken JSON have to be given as text, since an object can hold neither.
  const { sources, output } = sourceFolder(t, {
    'shop/en.json':
      '{ "shopOne": "One", "shopOne": "Other", "shopTwo": "{two}", "shopItems": { "one": "1", "other": "{count}" } }',
    'shop/de.json': { shopTwo: '{zwei}', shopGone: 'Weg', shopItems: { few: '{count}', other: '{count}' } },
    'shop/tlh.json': {},
    'shopTwo/en.json': {
      shopTwo: 'Again',
      shopTwoBrace: 'a { b',
      shopTwoForms: { one: 'One' },
      other: 'Other',
    },
    'broken/en.json': '{ "brokenOne": ',
  });
  assert.throws(
    () => makeCatalog(sources, output),
    (error: Error) => {
      for (const fault of [
        'shop/en.json: "shopOne" stands there twice',
        'shop/de.json: "shopTwo" must have the fills of the English: two',
        'shop/de.json: "shopGone" has no English in shop/en.json',
        'shop/de.json: "shopItems" has "few" where one, other can stand',
        'shop/tlh.json: "tlh" is no language that messages are written in',
        'shopTwo/en.json: "shopTwo" is already a message of shop/en.json',
        'shopTwo/en.json: "shopTwoBrace" is not a text in which each pair of braces holds the name of a fill',
        'shopTwo/en.json: "shopTwoForms" lacks its plural form "other"',
        'shopTwo/en.json: "other" is not a name of two or more words in lower camel case',
        'broken/en.json: ',
      ]) {
        assert.ok(error.message.includes(fault), `${fault}\n\nis missing in\n\n${error.message}`);
      }
      // Ten faults, ten lines: an eleventh would mean that one mistake is reported twice or a
      // sound entry is refused.
      return error.message.split('\n').length === 10;
    },
  );
});

test('the catalog is written only when its words changed, and whole when several write it', async (t) => {
  const { sources, output } = sourceFolder(t, { 'shop/en.json': { shopOpen: 'Open' } });
  assert.equal(makeCatalog(sources, output), true);
  const before = statSync(join(output, 'catalog.js')).mtimeMs;
  assert.equal(makeCatalog(sources, output), false);
  assert.equal(statSync(join(output, 'catalog.js')).mtimeMs, before);

  const many = Array.from({ length: 2_000 }, (_, index) => [`shopItem${index}`, `Item ${index}`]);
  writeFileSync(join(sources, 'shop/en.json'), JSON.stringify(Object.fromEntries(many)));
  const maker = pathToFileURL(join(import.meta.dirname, 'messages/makeCatalog.ts')).href;
  const call = `(await import(${JSON.stringify(maker)})).makeCatalog(...process.argv.slice(1))`;
  // Separate processes are needed for the writes to overlap, as `makeCatalog` is synchronous and
  // calls within one process would run one after the other. With `-e` there is no script path in
  // `process.argv`, so the arguments begin at 1.
  const make = () =>
    promisify(execFile)(process.execPath, ['--input-type=module', '-e', call, sources, output]);
  await Promise.all([make(), make(), make(), make()]);
  assert.equal((await speaker(output))('en', 'shopItem1999'), 'Item 1999');
  assert.equal(makeCatalog(sources, output), false);
  assert.deepEqual(
    readdirSync(output).filter((name) => !/\.(?:js|d\.ts)$/.test(name)),
    [],
    'no draft is left',
  );
});

/** A folder of sources, given as objects or as the file's very text, beside a copy of the language runtime. */
function sourceFolder(t: TestContext, files: Readonly<Record<string, string | object>>) {
  const folder = mkdtempSync(join(tmpdir(), 'messages-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const sources = join(folder, 'i18n/sources');
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(sources, path)), { recursive: true });
    writeFileSync(join(sources, path), typeof content === 'string' ? content : JSON.stringify(content));
  }
  // Makes Node read the generated `.js` files as ES modules.
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }');
  // The generated files import `../formats.ts`, `../here.ts` and `../translated.ts`, so the copies
  // must lie one level above them, with `common` beside `i18n` as in the source tree.
  for (const module of readdirSync(I18N).filter((name) => name.endsWith('.ts'))) {
    cpSync(join(I18N, module), join(folder, 'i18n', module));
  }
  cpSync(join(I18N, '../common'), join(folder, 'common'), { recursive: true });
  return { sources, output: join(folder, 'i18n/generated') };
}

async function speaker(output: string) {
  const catalog: Record<string, (fills?: object) => string> = await import(join(output, 'catalog.js'));
  // Imported from the copied folder, not the source tree, so that this is the same module instance
  // that the catalog's relative imports reach.
  const { inLanguage }: typeof import('../src/shared/i18n/language.ts') = await import(
    join(output, '../language.ts')
  );
  const { loadLanguage }: typeof import('../src/shared/i18n/speakLanguage.ts') = await import(
    join(output, '../speakLanguage.ts')
  );
  // Message functions answer at once, but a language's module comes by dynamic import, so it has
  // to be loaded before the first question. English isn't listed: its words are in `catalog.js`
  // itself.
  await Promise.all(['ar', 'ar-XB', 'en-XA', 'fr', 'ja', 'tlh'].map(loadLanguage));
  return (language: string, message: string, fills?: object) =>
    inLanguage(language, () => catalog[message]?.(fills));
}

/**
 * Leaves the choice of digits to `Intl`, as it depends on the runtime's locale data.
 */
function arabic(count: number): string {
  return new Intl.NumberFormat('ar').format(count);
}
