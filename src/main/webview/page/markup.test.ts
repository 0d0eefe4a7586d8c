/*
 * Compares whole strings of markup before and after `servedMarkup`, so a lost or moved character
 * fails as surely as a wrong address. The table covers what is translated and what must stay to
 * the letter; a separate test follows the callback that reports changed import maps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { servedMarkup } from './markup.ts';

/**
 * In the policy row `content` stands before `http-equiv`, so a tag's attributes must be gathered
 * before a value is translated. The strings at the end serve as both input and expected output:
 * the apostrophe inside the unquoted `it's` must not open a quoted value that swallows the `>`,
 * `a<b` in a script must not start a tag, and a script without an end tag runs to the end of the
 * markup.
 */
const cases: readonly (readonly [what: string, own: string, served: string])[] = [
  [
    'attributes that load',
    `<img alt="app-frame://images/a.png" src=app-frame://images/a.png><a href='app-frame://lib/x'>x</a>`,
    `<img alt="app-frame://images/a.png" src=https://images.app-frame.invalid/a.png><a href='https://lib.app-frame.invalid/x'>x</a>`,
  ],
  [
    'a policy, wherever its attribute stands',
    `<meta content="frame-src app-frame:" http-equiv="Content-Security-Policy"><meta name="d" content="app-frame: app-frame://a">`,
    `<meta content="frame-src https://*.app-frame.invalid" http-equiv="Content-Security-Policy"><meta name="d" content="app-frame: app-frame://a">`,
  ],
  [
    'style sheets and JSON',
    `<STYLE>a{src:url(app-frame://fonts/a)}</STYLE><script type="application/json" id=c>{"module":"app-frame://lib/p.mjs"}</script>`,
    `<STYLE>a{src:url(https://fonts.app-frame.invalid/a)}</STYLE><script type="application/json" id=c>{"module":"https://lib.app-frame.invalid/p.mjs"}</script>`,
  ],
  ...[
    '<p>Boot from app-frame://lib/boot.mjs, as <code>src="app-frame://lib/"</code> says</p>',
    '<script>const a = \'<img src="app-frame://images/a">\';</script>',
    '<!-- <img src="app-frame://images/a"> --><textarea><img src="app-frame://images/a"></textarea>',
    `<p title=it's>don't</p><script>f('<img src="app-frame://x/">')</script>`,
    '<script>if (a<b) "app-frame://x/"',
  ].map((same) => ['words, scripts and comments stay', same, same] as const),
];

test('a document is translated where it loads from and nowhere else', () => {
  for (const [what, own, served] of cases) assert.equal(servedMarkup(own), served, what);
});

test('the text of a changed import map is told, since its policy names its hash', () => {
  const told: string[][] = [];
  // The second map holds no own address, so its text comes out equal and the callback stays
  // silent: two maps go in, one pair is told.
  servedMarkup(
    '<script type="importmap">{"imports":{"react":"app-frame://lib/react.mjs"}}</script>' +
      '<script type="importmap">{"imports":{}}</script>',
    (before, after) => told.push([before, after]),
  );
  assert.deepEqual(told, [
    [
      '{"imports":{"react":"app-frame://lib/react.mjs"}}',
      '{"imports":{"react":"https://lib.app-frame.invalid/react.mjs"}}',
    ],
  ]);
});
