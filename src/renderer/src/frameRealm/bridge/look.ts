/*
 * Gives the document the styles for what the other modules mark with attributes and highlights,
 * and follows the theme and width that the window tells. The fixed rules and the window's colors
 * live in two sheets, so a new theme replaces the colors alone.
 */
import { hookAttribute, hookClass } from '../../../../shared/codeNames.ts';
import { hear } from './channel.ts';

/**
 * Set on the root as well as on the part that fills the window; the rule for filling leaves the
 * root out, which would otherwise be fixed in place too.
 */
const EXPANDED = hookAttribute('expanded');
/**
 * One attribute with two uses: on an image it hides it, on the tile its value is the text shown.
 * With three images folded, the tile reads "+3".
 */
const MORE = hookAttribute('pictures-more');
const NOTED = hookAttribute('noted');
/**
 * While pointing, only the innermost target under the pointer is lit, not those around it.
 */
const TARGET = `[${hookAttribute('target')}]`;
const POINTING = `:root[${hookAttribute('pointing')}]`;
const KEY = `a[${hookAttribute('task')}]`;

/** What the bridge adds to a document: lights on what was found, links of tasks' keys, and what notes are on. */
const ADDED = `
::highlight(${hookClass('find')}) { background-color: var(--accent-dim); }
::highlight(${hookClass('find-current')}) { background-color: var(--accent); color: var(--bg-0); }
${KEY} { color: var(--accent); text-decoration: none; white-space: nowrap; cursor: default; }
:is(li, dd, td) ${KEY} { color: inherit; font: inherit; text-decoration: underline; }
${KEY}:is([${hookAttribute('lit')}], :focus-visible) { color: var(--accent); text-decoration: underline; }
::highlight(${hookClass('note')}) { background-color: var(--captain-dim); text-decoration: underline var(--captain); }
::highlight(${hookClass('note-current')}) { background-color: var(--captain); color: var(--bg-0); }
[${NOTED}], ${POINTING} ${TARGET}:is(:hover:not(:has(${TARGET}:hover)), :focus) {
  --noted: var(--captain-dim);
  border-radius: 2px;
  outline: none;
  background-color: var(--noted);
  box-shadow: 0 0 0 5px var(--noted);
}
[${NOTED}="current"], ${POINTING} ${TARGET}:focus { --noted: color-mix(in srgb, var(--captain) 32%, transparent); }
${POINTING} :is(*, a, button) { cursor: crosshair !important; }
[${hookAttribute('picture')}] { cursor: zoom-in; }
img[${MORE}] { display: none; }
button[${MORE}] { align-self: stretch; flex: 0 1 72px; min-height: 48px; }
button[${MORE}]::before { content: attr(${MORE}); }
[${hookAttribute('expand-switch')}] { float: inline-end; margin-inline-start: 8px; padding: 2px 8px; line-height: 1.4; }
/* No text of its own: notes count the characters of a part. */
[${hookAttribute('expand-switch')}]::before { content: "\\2922"; }
:not(:root)[${EXPANDED}] {
  position: fixed;
  inset: 0;
  z-index: 2147483647;
  box-sizing: border-box;
  width: auto;
  max-width: none;
  margin: 0;
  padding: 24px;
  overflow: auto;
  background: var(--bg-1);
}
`;

const added = new CSSStyleSheet();
added.replaceSync(ADDED);
const colors = new CSSStyleSheet();
// Adopted sheets come after the document's own in the cascade, so they win where specificity is
// equal.
document.adoptedStyleSheets.push(added, colors);

// A theme told without colors empties the sheet, so none of the former theme's colors stay behind.
hear('theme', ({ theme, colors: rule = '' }) => {
  document.documentElement.dataset.theme = theme;
  document.body.dataset.theme = theme;
  colors.replaceSync(rule);
});

hear('width', ({ width }) => {
  document.documentElement.dataset.width = width;
});
