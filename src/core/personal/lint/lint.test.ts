/*
 * Checks the panel lint from source text to finding. One panel full of near misses has to stay
 * without findings, then short snippets each break a rule and are compared by severity, line and
 * rule. The last two tests cover the printed report: how a long one is cut short, and how the
 * findings of several panels are ordered. `MANIFEST` is shared, so changing what it declares
 * changes what the integration cases mean.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatPanelLint, lintPanelSources, panelLintOf } from './lintPanelSources.ts';

/**
 * Declares one action and one event of `mail`. The cases below rely on `chat` and the event
 * `deleted` being absent.
 */
const MANIFEST = JSON.stringify({ integrations: { mail: { actions: ['search'], events: ['arrived'] } } });

/**
 * Much of this looks like a broken rule and isn't: `#186` is text, `#98a4bd` is a fallback inside
 * `var()`, `url(#fade)` is a reference, ✓ isn't counted as an emoji, and `HOME` is only linked to.
 */
const CLEAN = `import { Empty, Label } from '@ambrovex/ui';
import { type PanelProps, useStored } from '@ambrovex/contracts';

const TABS = ['Open', 'Merged'];
const HOME = 'https://example.com';

export default function Reviews({ store, integrations }: PanelProps) {
  const [rows = []] = useStored<{ title: string; tone: string }[]>(store, 'rows');
  return (
    <section style={{ display: 'grid', gap: 'var(--space-2)', borderRadius: 10, color: 'var(--fg-2, #98a4bd)' }}>
      <style>{\`.row { font-size: var(--text-sm); box-shadow: var(--shadow-1); fill: url(#fade); }\`}</style>
      <Label count={rows.length}>Reviews</Label>
      {TABS.map((tab) => <b key={tab}>{tab}</b>)}
      {rows.length === 0 && <Empty>Nothing waits for a review.</Empty>}
      {rows.map(({ title, tone }) => (
        <button key={title} data-tone={tone} onClick={() => integrations.call('mail', 'search', { title })}>
          {title} <span style={{ color: tone === 'red' ? 'var(--danger)' : 'inherit' }}>#186</span> ✓
        </button>
      ))}
      <a href={HOME}>More</a>
    </section>
  );
}`;
/**
 * Here `#186` is a string in stored data, which must not pass for a colour either.
 */
const SERVER = `export default {
  actions: { keep: async (input, { db }) => { await db.set('rows', [{ trailing: '#186' }]); } },
};`;

// The last file can't be parsed. It must neither throw nor add a finding.
test('a panel that keeps the rules gives no finding', () => {
  const files = [
    { path: 'panel.tsx', text: CLEAN },
    { path: 'server.ts', text: SERVER },
    { path: 'manifest.json', text: MANIFEST },
    { path: 'cards/broken.tsx', text: 'export default <' },
  ];
  assert.equal(formatPanelLint(lintPanelSources(files)), '');
});

test('each broken rule is found in its line', () => {
  const cases: readonly (readonly [line: string, findings: string])[] = [
    ['const a = <p>Done 🎉</p>;', 'refuse 1 emoji'],
    ['const a = <p>\n  ❤️</p>;', 'refuse 2 emoji'],
    ["const a = { color: hot ? '#80ddff' : 'var(--fg-1)' };", 'warn 1 raw-color'],
    ['const a = <path fill="rgba(1, 2, 3, 0.4)" />;', 'warn 1 raw-color'],
    [
      'const a = `\n.row { font-size: 13px;\n border: 1px solid white }`;',
      'warn 2 raw-font-size,warn 3 raw-color',
    ],
    ['const a = { fontSize: 13, borderRadius: 9 };', 'warn 1 radius-scale,warn 1 raw-font-size'],
    ["const a = { boxShadow: '0 1px 4px rgba(0, 0, 0, 0.4)' };", 'warn 1 raw-shadow'],
    ["const a = { color: 'var(--accent)' };\nconst b = { color: 'var(--hot)' };", 'warn 2 two-accents'],
    ['const a = rows.map((row) => <p>{row}</p>);', 'warn 1 list-without-empty'],
    ['const a = rows?.map((row) => { return row && <p>{row}</p>; });', 'warn 1 list-without-empty'],
    ["const URL = 'https://example.com';\nfetch(URL + '/x');", 'refuse 2 external-address'],
    ['const a = <img src="https://example.com/a.png" />;', 'refuse 1 external-address'],
    ["import x from 'https://example.com/x.js';", 'refuse 1 external-address'],
    ['window.ambrovex.tasks.list();', 'refuse 1 host-bridge'],
    ['const { ambrovex } = window.parent;', 'refuse 1 host-bridge'],
    ["integrations.call('chat', 'post');", 'refuse 1 undeclared-integration'],
    ["props.integrations.on('mail', 'deleted', () => {});", 'refuse 1 undeclared-integration'],
  ];
  for (const [text, expected] of cases) {
    const findings = lintPanelSources([
      { path: 'panel.tsx', text },
      { path: 'manifest.json', text: MANIFEST },
    ]);
    // The snippet is passed as the message, so a failure shows which case it was.
    assert.equal(
      findings.map(({ severity, line, rule }) => `${severity} ${line} ${rule}`).join(),
      expected,
      text,
    );
  }
});

test('a large source is read like any other', () => {
  // About 2.1 million characters on a single line, naming the same accent throughout, which is no
  // finding.
  const text = 'var(--accent) '.repeat(150_000);
  assert.equal(panelLintOf([{ path: 'panel.css', text }]), '');
  const raw = panelLintOf([{ path: 'panel.css', text: 'p { color: red }\n'.repeat(2_000) }]).split('\n');
  // Each of the 2000 lines gives one finding. The report shows 50 and closes with a line for the
  // other 1950, which makes 51.
  assert.deepEqual([raw.length, raw.at(-1)], [51, 'And 1950 more like these.']);
});

test('several panels are read together, each by its own manifest, refusals first', () => {
  const text = formatPanelLint(
    lintPanelSources([
      { path: 'raw-color/panel.tsx', text: "export const look = { color: '#80ddff' };" },
      { path: 'raw-color/server.ts', text: "await fetch('https://example.com');" },
      { path: 'mail/manifest.json', text: MANIFEST },
      { path: 'mail/panel.tsx', text: "integrations.show('mail');\nfetch('https://example.com');" },
      { path: 'emoji/panel.tsx', text: "\nexport const title = '✅';" },
    ]),
  );
  // Each line is cut after the `]`, which leaves the wording of the messages free to change.
  // Within the refusals the paths are in alphabetical order, not in the order given, and the
  // warning comes last though its file came first.
  assert.deepEqual(
    text.split('\n').map((line) => line.slice(0, line.indexOf(']') + 1)),
    [
      'refuse: emoji/panel.tsx:2 [emoji]',
      'refuse: mail/panel.tsx:2 [external-address]',
      'refuse: raw-color/server.ts:1 [external-address]',
      'warn: raw-color/panel.tsx:1 [raw-color]',
    ],
  );
});
