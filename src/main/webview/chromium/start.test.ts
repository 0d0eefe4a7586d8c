/*
 * Checks what is settled before a browser runs: which program is chosen, what its profile holds,
 * which environment and switches it gets, and the address that its window begins with. The profile
 * test works on a real temporary folder, since `prepareProfile` reads and writes files, whereas
 * the search for a browser asks a function passed in, so none has to be installed. Window places
 * tie two parts together: `placeOf` applied to a `blankAddress` gives the key under which the
 * profile keeps a window's size and place.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readingAnyFileName } from './fileNames.ts';
import { findBrowser } from './find.ts';
import { blankAddress } from './launchBrowser.ts';
import { placeOf, prepareProfile } from './profile.ts';
import { browserSwitches, DARK_SWITCH, disableChromiumFeatures } from './switches.ts';

test('the named browser counts, else the first of an installed family', () => {
  const chrome = 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe';
  // Each row holds the platform, the environment, the files that exist and the expected program. A
  // named browser that is missing gives null, not another one, and a snap gives way to another
  // browser even if its folder comes first in `PATH`.
  const cases: readonly (readonly [NodeJS.Platform, NodeJS.ProcessEnv, string[], string | null])[] = [
    ['linux', { PATH: '/a:/b' }, ['/b/chromium', '/a/google-chrome'], '/b/chromium'],
    ['linux', { PATH: '' }, ['/usr/bin/microsoft-edge'], '/usr/bin/microsoft-edge'],
    ['linux', { PATH: '/snap/bin:/a' }, ['/snap/bin/chromium', '/a/google-chrome'], '/a/google-chrome'],
    ['linux', { PATH: '/a' }, ['/snap/bin/chromium'], '/snap/bin/chromium'],
    ['linux', { PATH: '/a', AMBROVEX_BROWSER: '/own' }, ['/own', '/a/chromium'], '/own'],
    ['linux', { PATH: '/a', AMBROVEX_BROWSER: '/gone' }, ['/a/chromium'], null],
    [
      'darwin',
      { HOME: '/Users/kim' },
      ['/Users/kim/Applications/Chromium.app/Contents/MacOS/Chromium'],
      '/Users/kim/Applications/Chromium.app/Contents/MacOS/Chromium',
    ],
    ['win32', { ProgramFiles: 'C:\\Program Files' }, [chrome], chrome],
    ['linux', { PATH: '/a' }, [], null],
  ];
  for (const [platform, env, installed, found] of cases) {
    assert.equal(
      findBrowser(env, platform, (path) => installed.includes(path)),
      found,
    );
  }
});

test('a profile loses old locks, keeps what is saved in it and offers nothing of its own', () => {
  const profile = mkdtempSync(join(tmpdir(), 'ambrovex-profile-'));
  try {
    assert.deepEqual(prepareProfile(profile), new Set());
    const path = join(profile, 'Default/Preferences');
    const window = placeOf(blankAddress('a_b', 'window'));
    // Three older forms of key: `a_b_` loses only its last underscore and gives the title `a_b`,
    // `_//older` gives `older`, and `newer_` gives `newer`, which has a place under the present
    // key already, so 4 wins over 3.
    const placed = { a_b_: { left: 1 }, '_//older': { left: 2 }, newer_: { left: 3 } };
    const since = { [placeOf(blankAddress('newer', 'window'))]: { left: 4 } };
    const saved = { browser: { app_window_placement: { ...since, ...placed } }, profile: { name: 'kept' } };
    writeFileSync(path, JSON.stringify(saved));
    symlinkSync('other-host-1', join(profile, 'SingletonLock'));
    const known = prepareProfile(profile);
    assert.ok(known.has(window));
    const now = JSON.parse(readFileSync(path, 'utf8'));
    const places = now.browser.app_window_placement;
    const lefts = ['a_b', 'older', 'newer'].map(
      (title) => places[placeOf(blankAddress(title, 'window'))].left,
    );
    assert.deepEqual(lefts, [1, 2, 4], 'windows of earlier versions keep their place');
    assert.equal(now.profile.name, 'kept');
    assert.equal(now.credentials_enable_service, false);
    assert.equal(now.translate.enabled, false);
    assert.throws(() => readFileSync(join(profile, 'SingletonLock')), { code: 'ENOENT' });
    // Preferences that don't parse count as empty, so the app's own are written anew.
    writeFileSync(path, 'torn{');
    prepareProfile(profile);
    assert.equal(JSON.parse(readFileSync(path, 'utf8')).translate.enabled, false);
  } finally {
    rmSync(profile, { recursive: true });
  }
});

test("programs read any file name on a server without a language, and keep the person's own elsewhere", () => {
  // The given environment, then the expected one. `LC_ALL` overrides the other two variables, so
  // where it is `C` it must itself change: an `LC_CTYPE` beside it would have no effect.
  const cases: readonly (readonly [NodeJS.ProcessEnv, NodeJS.ProcessEnv])[] = [
    [{}, { LC_CTYPE: 'C.UTF-8' }],
    [{ LANG: 'POSIX' }, { LANG: 'POSIX', LC_CTYPE: 'C.UTF-8' }],
    [
      { LANG: 'de_DE.UTF-8', LC_ALL: 'C' },
      { LANG: 'de_DE.UTF-8', LC_ALL: 'C.UTF-8' },
    ],
    [{ LANG: 'de_DE.UTF-8' }, { LANG: 'de_DE.UTF-8' }],
  ];
  for (const [env, given] of cases) assert.deepEqual(readingAnyFileName(env), given);
});

test('a window without a page has its name, the ground of its theme, and one place in every theme', () => {
  const [dark, light] = [[DARK_SWITCH], []].map((switches) => blankAddress('Ambrovex', 'window', switches));
  assert.match(decodeURIComponent(dark ?? ''), /<title>Ambrovex<\/title>.*<body bgcolor=#05070d>$/);
  assert.notEqual(dark, light);
  // `placeOf` cuts the address at the `?`, and the colour stands behind that, so the two differ
  // only in the part that is cut.
  assert.equal(placeOf(dark ?? ''), placeOf(light ?? ''));
});

test('the bounce-tracking store is switched off beside what was switched off before', () => {
  for (const [before, after] of [
    ['', 'DIPS'],
    ['PaintHolding,Translate', 'PaintHolding,Translate,DIPS'],
  ] as const) {
    // Exactly one switch may be appended, with old and new names joined, since a later switch of
    // the same name replaces the earlier.
    const appended: string[][] = [];
    disableChromiumFeatures({
      getSwitchValue: () => before,
      appendSwitch: (name, value) => appended.push([name, value]),
    });
    assert.deepEqual(appended, [['disable-features', after]]);
  }
});

test("the person's own switches are kept, and the sandbox is off only for root", () => {
  const extra = ['--disable-features=A', '--js-flags=--expose-gc', '--ozone-platform=x11'];
  const options = { profile: '/p', headless: false, extra };
  const switches = browserSwitches({ ...options, asRoot: false });
  for (const whole of [
    '--disable-features=A,DIPS',
    '--js-flags=--expose-gc --no-enable-lazy-source-positions',
  ]) {
    // Only the first `=` ends the name: the value of `--js-flags` begins with a switch itself.
    const name = whole.slice(0, whole.indexOf('=') + 1);
    // The person's switch is still in the list, ahead of the joined one, so the last match is the
    // one that counts.
    assert.equal(
      switches.findLast((each) => each.startsWith(name)),
      whole,
    );
  }
  assert(switches.includes('--ozone-platform=x11'));
  assert(!switches.includes('--no-sandbox'));
  assert(switches.includes('--test-type'), 'the browser warns of its switches in the window');
  assert(browserSwitches({ ...options, asRoot: true }).includes('--no-sandbox'));
});
