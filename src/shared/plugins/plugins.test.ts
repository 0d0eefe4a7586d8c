/*
 * Checks the documents that cards and panels are framed in, by building them and reading them back
 * with an HTML parser instead of comparing markup. One sample card is the base that the document
 * tests vary, and a flat list of elements lets them assert order, attributes and text. The
 * remaining tests compare exact strings: the panel policy, the filling in of app parts and the
 * rewritten font addresses.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { parse } from 'parse5';
import { childrenOf, type HtmlElement, type HtmlNode, isElement, textOf } from '../common/html.ts';
import { withAppParts } from './appParts.ts';
import { FRAME_BRIDGE_SCRIPT, FRAME_BRIDGE_SHA256 } from './frameBridge.ts';
import {
  buildFrameDocument,
  buildPanelDocument,
  type FrameDocumentParts,
  PANEL_CONFIG_ID,
  PANEL_ROOT_ID,
  panelFrameCsp,
} from './frameDocument.ts';
import { frameFontFaces } from './frameFontFaces.ts';

/**
 * Arabic makes the expected direction rtl, and the raw > and & in the style and the markup show
 * whether either is altered on its way into the document.
 */
const CARD: FrameDocumentParts = {
  theme: 'dark',
  language: 'ar',
  held: false,
  csp: "default-src 'none'",
  style: 'p > b { color: red }',
  html: '<p>A <b>choice</b> & more</p>',
};

/** The elements of a document in their order, as a browser would read them. */
function elementsOf(markup: string): readonly HtmlElement[] {
  // A node comes before its children, which gives document order. Nodes that are no elements add
  // nothing themselves, but their children are still walked, as the document node at the root
  // requires.
  const walk = (node: HtmlNode): HtmlElement[] => [
    ...(isElement(node) ? [node] : []),
    ...childrenOf(node).flatMap(walk),
  ];
  return walk(parse(markup));
}

const attribute = (element: HtmlElement | undefined, name: string) =>
  element?.attrs.find((each) => each.name === name)?.value;
const words = (element: HtmlElement | undefined) => (element ? childrenOf(element).map(textOf).join('') : '');

test('a card document puts its policy first and the bridge before every other script', () => {
  const markup = buildFrameDocument({ ...CARD, script: 'go()' });
  const elements = elementsOf(markup);
  // The first meta has to be the policy, since a policy in a meta element governs only what
  // follows it.
  assert.deepEqual(
    elements.map(({ tagName }) => tagName),
    ['html', 'head', 'meta', 'meta', 'style', 'script', 'body', 'p', 'b', 'script'],
  );
  assert.equal(attribute(elements[0], 'dir'), 'rtl');
  assert.equal(attribute(elements[2], 'content'), CARD.csp);
  assert.deepEqual(elements.filter(({ tagName }) => tagName === 'script').map(words), [
    FRAME_BRIDGE_SCRIPT,
    'go()',
  ]);
  assert.ok(markup.includes(CARD.html) && markup.includes(CARD.style));
  const held = (card: FrameDocumentParts) =>
    attribute(elementsOf(buildFrameDocument(card))[0], 'data-amx-held');
  // A bare attribute reads as an empty string and a missing one as undefined, so the two states
  // stay apart.
  assert.deepEqual([held(CARD), held({ ...CARD, held: true })], [undefined, '']);
});

test('what a document is told about itself can not break out of its place', () => {
  const title = '"><script>bad()</script>';
  const elements = elementsOf(buildFrameDocument({ ...CARD, title, csp: '"><script>bad()</script>' }));
  // The card has no script of its own here, so the bridge is the only one allowed; a second would
  // have come out of the title or the policy.
  assert.equal(elements.filter(({ tagName }) => tagName === 'script').length, 1);
  assert.equal(words(elements.find(({ tagName }) => tagName === 'title')), title);

  const config = { id: '</script><script>bad()</script><!--', module: '', reads: [], sql: [] };
  const panel = elementsOf(
    buildPanelDocument({
      ...CARD,
      title: 'Tasks',
      importMap: '{"imports":{}}',
      config,
      libHost: 'lib',
      bootIntegrity: 'sha256-boot',
    }),
  );
  const scripts = panel.filter(({ tagName }) => tagName === 'script');
  assert.deepEqual(
    scripts.map((script) => attribute(script, 'type')),
    [undefined, 'importmap', 'application/json', 'module'],
  );
  assert.equal(attribute(scripts[2], 'id'), PANEL_CONFIG_ID);
  // The id would end the script element early if written as it is. Parsing must give back the same
  // object, so whatever escaping is used has to be one that JSON undoes.
  assert.deepEqual(JSON.parse(words(scripts[2])), config);
  assert.equal(attribute(scripts[3], 'src'), 'app-frame://lib/boot.mjs');
  assert.equal(attribute(scripts[3], 'integrity'), 'sha256-boot');
  const body = panel.findIndex(({ tagName }) => tagName === 'body');
  assert.deepEqual(
    panel.slice(body + 1).map((element) => attribute(element, 'id')),
    [PANEL_ROOT_ID],
  );
});

test("a panel's policy names the bridge, its own scripts and the two places they come from", () => {
  assert.equal(
    panelFrameCsp(['sha256-a', 'sha256-b'], 'panel-1'),
    `default-src 'none'; style-src 'unsafe-inline'; font-src app-frame:; img-src data:; script-src '${FRAME_BRIDGE_SHA256}' 'sha256-a' 'sha256-b' app-frame://panel-1 app-frame://lib`,
  );
  // A browser runs an inline script only if the hash of its exact text is in the policy, so the
  // constant must follow each edit of the bridge.
  const digest = createHash('sha256').update(FRAME_BRIDGE_SCRIPT).digest('base64');
  assert.equal(FRAME_BRIDGE_SHA256, `sha256-${digest}`);
});

test("the app's parts take the place of their exact references", () => {
  const parts = { map: { style: 'svg{}', script: "draw('$&')" } };
  // An undefined second entry means that the markup comes back unchanged. The name constructor
  // must not find what objects inherit, and $& must arrive as written, though a replacement string
  // would put the match there.
  const cases = [
    ['a<script data-amx-part="map"></script>b', "a<style>svg{}</style><script>draw('$&')</script>b"],
    ['<script data-amx-part="nope"></script>', undefined],
    ['<script data-amx-part="constructor"></script>', undefined],
    ['<script data-amx-part="map">x</script>', undefined],
    ['<p>map</p>', undefined],
  ] as const;
  for (const [markup, filled = markup] of cases) assert.equal(withAppParts(markup, parts), filled);
});

test('frames load the typefaces from the frame scheme', () => {
  // Spaces and quotes around the address are accepted and dropped, while other.woff2 stays because
  // it is not in the fonts folder.
  const sheet = 'src: url( "../assets/fonts/spacegrotesk-latin.woff2" ), url(other.woff2)';
  assert.equal(
    frameFontFaces(sheet),
    'src: url(app-frame://fonts/spacegrotesk-latin.woff2), url(other.woff2)',
  );
  assert.ok(!frameFontFaces().includes('../assets'));
});
