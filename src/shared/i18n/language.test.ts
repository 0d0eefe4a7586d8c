/*
 * Checks how a language is picked from saved choices and the computer's preferences, how words,
 * numbers, lists and dates are then formatted, and how a language is named to models, macOS and
 * documents. The current language and the computer's locale are state that the tests share, so
 * each test changes them freely and relies on the reset after it. The tests of choice pass their
 * inputs as arguments and don't touch that state.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { COMPLETE_LANGUAGES } from './generated/translations.js';
import {
  CATALOG_LANGUAGES,
  choosableLanguages,
  chosenLanguage,
  computerLanguage,
  currentLanguage,
  formatDate,
  formatList,
  formatNumber,
  formatTime,
  inLanguage,
  languageAttributes,
  languageForModels,
  languageOverride,
  likelySubtags,
  macLanguageFolders,
  onLanguageChange,
  setComputerLocale,
  setCurrentLanguage,
} from './language.ts';

afterEach(() => {
  setCurrentLanguage('en');
  setComputerLocale(null);
});

test('the computer’s languages give the nearest one of the catalog', () => {
  // Matching goes by language and script after `maximize()`: "zh-HK" fills up to Hant and so finds
  // "zh-Hant", while "zh-Hans-TW" keeps the script it names. "en-XA" differs from "en" only in
  // region, so the first of the two in the catalog wins. "C", "en_US.UTF-8" and "" make
  // `Intl.Locale` throw and are passed over.
  const cases: readonly (readonly [readonly string[], string])[] = [
    [['de-AT', 'fr'], 'de'],
    [['nl-NL', 'sv', 'ja-JP'], 'ja'],
    [['pt-PT'], 'pt-BR'],
    [['zh'], 'zh-Hans'],
    [['zh-HK'], 'zh-Hant'],
    [['zh-Hans-TW'], 'zh-Hans'],
    [['en-XA'], 'en'],
    [['C', 'en_US.UTF-8', ''], 'en'],
    [[], 'en'],
  ];
  for (const [preferred, language] of cases) {
    // The whole catalog is offered here, so the results don't hang on which translations are
    // complete.
    assert.equal(computerLanguage(preferred, CATALOG_LANGUAGES), language, preferred.join());
  }
});

test('a saved choice wins over the computer, unless this build lacks it', () => {
  assert.equal(chosenLanguage('ja', ['de']), 'ja');
  assert.equal(chosenLanguage(null, ['en-GB']), 'en');
  assert.equal(chosenLanguage('tlh', ['en-GB']), 'en');
});

test('a language that lacks words is neither offered nor followed, and stays where it was chosen', () => {
  const lacking = CATALOG_LANGUAGES.filter((tag) => !COMPLETE_LANGUAGES.includes(tag));
  for (const tag of lacking) {
    assert.ok(!choosableLanguages().includes(tag), tag);
    // Following the computer goes through `choosableLanguages()`, whereas a saved choice needs
    // only to be in the catalog.
    assert.equal(chosenLanguage(undefined, [tag]), 'en');
    assert.equal(chosenLanguage(tag, []), tag);
  }
});

test('a run from source can be asked for any language of the catalog', () => {
  const environment = { AMBROVEX_LANGUAGE: 'en-XA' };
  // The override takes the place of a saved choice, which is how a pseudo-language gets through
  // although nobody can pick it.
  assert.equal(chosenLanguage(languageOverride(environment, false), ['fr-CA']), 'en-XA');
  assert.equal(chosenLanguage(languageOverride(environment, true), ['fr-CA']), 'en');
});

test('each change of language is told, until the listener is taken away', () => {
  const heard: string[] = [];
  const stop = onLanguageChange(() => heard.push(currentLanguage()));
  setCurrentLanguage('de');
  // Setting the language that is already current tells nobody, and neither does the passing change
  // by `inLanguage`.
  setCurrentLanguage('de');
  inLanguage('fr', () => undefined);
  setCurrentLanguage('ja');
  stop();
  setCurrentLanguage('en');
  assert.deepEqual(heard, ['de', 'ja']);
});

test('a wording in another language puts the language back, also when it fails', () => {
  setCurrentLanguage('ja');
  assert.equal(inLanguage('de', currentLanguage), 'de');
  // `assert.fail()` throws inside the callback, so "ja" comes back below only if the language is
  // restored on failure too.
  assert.throws(() => inLanguage('de', () => assert.fail()));
  assert.equal(currentLanguage(), 'ja');
});

test('lists are joined as the language joins them', () => {
  const colours = ['red', 'green', 'blue'];
  assert.equal(formatList(colours), 'red, green and blue');
  assert.equal(formatList(colours, 'or'), 'red, green or blue');
  assert.equal(formatList(['red']), 'red');
  assert.equal(formatList([]), '');
  // Only the joining word is translated; the items stay as given.
  assert.equal(
    inLanguage('de', () => formatList(colours, 'or')),
    'red, green oder blue',
  );
});

test('numbers follow the language; times and dates in English follow the computer', () => {
  // Months count from 0, so 9 is October. The date is built in local time, which makes it 18:05 in
  // whatever zone the test runs.
  const evening = new Date(2026, 9, 5, 18, 5).getTime();
  const day = { day: 'numeric', month: 'short' } as const;
  assert.equal(formatNumber(12_345), '12,345');
  assert.equal(formatTime(evening), '6:05 PM');
  assert.equal(formatDate(evening, day), 'Oct 5');
  setComputerLocale('en-GB');
  assert.equal(formatTime(evening), '18:05');
  assert.equal(formatDate(evening, day), '5 Oct');
  // A POSIX locale name is no language tag, and times read as they did with no locale set.
  setComputerLocale('en_US.UTF-8');
  assert.equal(formatTime(evening), '6:05 PM');
  // The locale from above is still set here, but German takes its own formats and ignores it.
  setCurrentLanguage('de');
  assert.equal(formatNumber(12_345), '12.345');
  assert.equal(formatTime(evening), '18:05');
});

test('times follow a computer that changes its time zone', () => {
  const zone = process.env.TZ;
  // Noon UTC in July is 14:00 in Berlin, on summer time, and 13:00 in Lagos. A formatter kept from
  // the first call would still say 2:00 PM at the second.
  const noon = Date.UTC(2026, 6, 1, 12);
  try {
    process.env.TZ = 'Europe/Berlin';
    assert.equal(formatTime(noon), '2:00 PM');
    process.env.TZ = 'Africa/Lagos';
    assert.equal(formatTime(noon), '1:00 PM');
  } finally {
    // Assigning undefined to an environment variable would store the text "undefined", so an unset
    // zone has to be deleted.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});

test('a tag is filled up with what most of its readers use', () => {
  assert.deepEqual(likelySubtags('zh-TW'), {
    language: 'zh',
    script: 'Hant',
    region: 'TW',
    namedRegion: 'TW',
  });
  // `maximize()` fills in a region for "ja", but `namedRegion` is read from the tag as written and
  // stays empty.
  assert.equal(likelySubtags('ja')?.namedRegion, undefined);
  assert.equal(likelySubtags('not a tag'), undefined);
});

test('a language is named for models, for macOS and for documents', () => {
  assert.equal(languageForModels('zh-Hans'), 'Simplified Chinese (zh-Hans)');
  assert.equal(languageForModels('ar-XB'), 'English (en)');
  // Chinese folders go by region instead of script, and pseudo-languages such as "en-XA" get none.
  assert.deepEqual([...macLanguageFolders()].sort(), [
    'ar',
    'de',
    'en',
    'es',
    'fr',
    'ja',
    'ko',
    'pt_BR',
    'zh_CN',
    'zh_TW',
  ]);
  // The locale is passed on beside the document's language, so an Arabic page can carry a German
  // one.
  setComputerLocale('de-DE');
  assert.equal(languageAttributes('ar'), 'lang="ar" dir="rtl" data-locale="de-DE"');
});
