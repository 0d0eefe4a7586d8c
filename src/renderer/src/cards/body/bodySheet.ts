/*
 * Builds the CSS text that a card's body is drawn with. BODY_SHEET is put together once, when the
 * module loads, from the shared look sheets, the font faces and BODY_RULES, and is the same for
 * each card. changedPartsStyle is worked out per body, from the starts of its new parts. styleOf
 * in bodyDocument.ts joins the two with the window's colours between them, so where two rules
 * weigh the same the later text wins. Rules inside :where weigh nothing, while some on the app's
 * own attributes, such as the play button's, keep their weight and hold against a plain element
 * rule of the author's.
 */
import { hookAttribute, hookClass, hookSelector } from '../../../../shared/codeNames.ts';
import {
  COLORS_SHEET,
  EFFECTS_SHEET,
  REVEALS_SHEET,
  SPACING_SHEET,
  TYPOGRAPHY_SHEET,
} from '../../../../shared/looks/styleSheets.ts';
import { frameFontFaces } from '../../../../shared/plugins/frameFontFaces.ts';
import { TRADEOFF_RULES } from './tradeoffSheet.ts';

/** What a body keeps free at each side, so that rings around its controls aren't cut. */
export const BODY_PADDING_PX = 24;

/**
 * Has to stay one compound selector, with its comma inside :is(), because the rules glue text to
 * both ends of it: "label:has(> " before, ":checked" or "::before" after. Written as a bare list
 * of two inputs, ":checked" would attach to the last of them alone. Within :where it adds no
 * weight. The rule that takes the box-shadow off a focused input inside a label stands outside
 * :where, so there it does count: the label draws the ring through :has(), and the input must not
 * draw a second one.
 */
const PICK = 'input:is([type="radio"], [type="checkbox"])';
/**
 * Unlike PICK this is a list of three selectors, so a rule that adds something before or after it
 * must wrap it in :is() first. Without that, "label > " would bind to the input alone, and the
 * rule would also reach each select and textarea that stands outside a label. Inputs are chosen by
 * what they are not: one with no type attribute counts as a field, and so does type="date". Radios
 * and checkboxes are left to PICK, and a range has its own rule, since a border and padding would
 * box in its track.
 */
const FIELD =
  'input:not([type="radio"], [type="checkbox"], [type="range"], [type="color"]), select, textarea';

/**
 * Draws the markup of a card's author with the app's own looks. Every rule is weak (`:where`), so that a style of the
 * author's always wins.
 */
const BODY_RULES = `
/* The frame is as tall as its document: a bar for scrolling would only take width from it. */
html { background: none; overflow: hidden; }
body {
  display: flow-root;
  margin: 0;
  padding: 2px ${BODY_PADDING_PX}px;
  background: none;
  font-family: var(--font-text);
  overflow-wrap: anywhere;
  overflow-x: auto;
}
:where(p, ul, ol, dl, table, pre, figure, blockquote, fieldset, details, hr, h1, h2, h3, h4, h5, h6) {
  margin: 0;
}
:where(* + :is(p, ul, ol, dl, table, pre, figure, blockquote, details, hr)) { margin-top: var(--space-3); }
:where(:is(p, ul, ol, dl, table, pre, figure, blockquote) + :is(img, svg, canvas, video)) { margin-top: var(--space-3); }
:where(* + fieldset) { margin-top: var(--space-5); }
:where(p, li, td, h1, h2, h3, h4, blockquote) { text-wrap: pretty; }
:where(h1, h2, h3, h4, h5, h6) {
  font-family: var(--font-ui);
  font-weight: var(--weight-semibold);
  line-height: 1.35;
}
:where(* + :is(h1, h2, h3, h4, h5, h6)) { margin-top: var(--space-5); }
:where(h1, h2) { font-size: var(--text-md); }
:where(h3) { font-size: var(--text-base); }
:where(h4, h5, h6) { color: var(--fg-2); font-size: var(--text-sm); }
:where(:is(h1, h2, h3, h4, h5, h6) + *) { margin-top: var(--space-2); }
:where(b, strong) { font-weight: var(--weight-semibold); }
:where(small, .${hookClass('muted')}) { color: var(--fg-2); font-size: var(--text-sm); }
:where(a) { text-decoration: underline; text-decoration-color: color-mix(in srgb, currentColor 35%, transparent); text-underline-offset: 3px; }
:where(a:hover) { text-decoration-color: currentColor; }
:where(mark) { border-radius: 3px; background: var(--hot-dim); color: inherit; }
:where(ul, ol) { padding-inline-start: 20px; }
:where(li + li) { margin-top: 4px; }
:where(li > :is(ul, ol)) { margin-top: 4px; }
:where(.${hookClass('check-outside')}) { margin-top: 2px; color: var(--fg-2); font-size: var(--text-sm); }
:where(li)::marker { color: var(--fg-3); }
:where(dl) { display: grid; grid-template-columns: fit-content(40%) 1fr; gap: 6px var(--space-4); }
:where(dt) { color: var(--fg-2); }
:where(dd) { margin: 0; }
:where(.${hookClass('ask-input')} dd) { white-space: pre-wrap; }
:where(code, kbd, samp, .${hookClass('mono')}) { font-family: var(--font-mono); font-size: 0.92em; }
:where(code, kbd) { padding: 1px 5px; border-radius: 5px; background: var(--bg-3); }
:where(kbd) { border: 1px solid var(--line-1); }
:where(pre) {
  padding: var(--space-3) var(--space-4);
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--bg-1);
  font-family: var(--font-mono);
  font-size: var(--text-sm);
  line-height: 1.6;
  overflow-x: auto;
  overflow-wrap: normal;
  tab-size: 2;
}
:where(pre code) { padding: 0; background: none; font-size: inherit; }
:where(blockquote) { padding-inline-start: var(--space-4); border-inline-start: 2px solid var(--line-2); color: var(--fg-2); }
:where(hr) { border: 0; border-top: 1px solid var(--line-1); }
:where(table) { width: 100%; border-collapse: collapse; font-variant-numeric: tabular-nums; }
:where(caption) { padding-bottom: var(--space-2); color: var(--fg-2); font-size: var(--text-sm); text-align: start; }
:where(th, td) { padding: 8px 12px; border-top: 1px solid var(--line-1); vertical-align: top; }
:where(th) { color: var(--fg-2); font-size: var(--text-sm); font-weight: var(--weight-medium); text-align: start; }
:where(:is(th, td):first-child) { padding-inline-start: 0; }
:where(:is(th, td):last-child) { padding-inline-end: 0; }
:where(table > :first-child > tr:first-child > *, table > caption + * > tr:first-child > *) { border-top: 0; }
:where(img, svg, video, canvas) { max-width: 100%; }
:where(img, video) { height: auto; border-radius: var(--radius-m); }
:where(img) { outline: 1px solid var(--line-1); outline-offset: -1px; }
:where(svg text) { fill: currentColor; font-family: var(--font-ui); }
:where(figcaption) { margin-top: var(--space-2); color: var(--fg-2); font-size: var(--text-sm); }
:where(.${hookClass('pictures')}) { display: flex; flex-wrap: wrap; align-items: start; gap: var(--space-2); }
:where(.${hookClass('pictures')} > *) { flex: 1 1 180px; min-width: 0; margin-top: 0; }
:where(.${hookClass('pictures')} > figcaption) { flex-basis: 100%; }
:where(.${hookClass('pictures')} > :not(img) img) { width: 100%; }
:where(summary) { width: fit-content; border-radius: 4px; color: var(--fg-2); font-weight: var(--weight-medium); cursor: default; }
:where(summary:hover) { color: var(--fg-1); }
:where(summary)::marker { color: var(--fg-3); }
:where(details[open] > summary) { margin-bottom: var(--space-2); }

:where(fieldset) { min-width: 0; padding: 0; border: 0; }
:where(legend) { margin-bottom: var(--space-2); padding: 0; font-weight: var(--weight-semibold); }
:where(label:has(> ${PICK})) {
  position: relative;
  display: block;
  padding: 9px 14px;
  padding-inline-start: 38px;
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--bg-1);
  transition: background-color var(--dur-fast) var(--ease-out), border-color var(--dur-fast) var(--ease-out);
}
:where(label:has(> ${PICK}) + label:has(> ${PICK})) { margin-top: 6px; }
:where(label:has(> ${PICK}):hover) { border-color: var(--line-2); background: var(--bg-3); }
:where(label:has(> ${PICK}:checked)) { border-color: color-mix(in srgb, var(--accent) 60%, transparent); background: var(--accent-dim); }
:where(label:has(> ${PICK}:focus-visible)) { border-color: var(--accent); box-shadow: var(--focus-ring); }
:where(label:has(> ${PICK}:disabled)) { opacity: 0.55; }
:where(label > small) { display: block; }
:where(${PICK}) {
  appearance: none;
  display: inline-grid;
  place-items: center;
  width: 16px;
  height: 16px;
  margin: 0;
  border: 1.5px solid var(--fg-3);
  border-radius: 50%;
  background: none;
  vertical-align: -3px;
}
:where(input[type="checkbox"]) { border-radius: 5px; }
:where(label > ${PICK}) { position: absolute; top: 12px; inset-inline-start: 13px; }
:where(${PICK}:checked) { border-color: var(--accent); background: var(--accent); }
:where(${PICK})::before { content: ""; width: 6px; height: 6px; border-radius: 50%; }
:where(${PICK}:checked)::before { background: var(--on-accent); }
:where(input[type="checkbox"])::before {
  width: 9px;
  height: 9px;
  border-radius: 0;
  clip-path: polygon(13% 47%, 38% 71%, 87% 13%, 100% 26%, 39% 96%, 0 60%);
}
label > ${PICK}:focus-visible { box-shadow: none; }
:where(${FIELD}) {
  box-sizing: border-box;
  width: 100%;
  padding: 8px 12px;
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--surface-input);
  color: var(--fg-1);
  font: inherit;
}
:where(:is(${FIELD})::placeholder) { color: var(--fg-3); opacity: 1; }
:where(:is(${FIELD}):focus) { border-color: color-mix(in srgb, var(--accent) 55%, transparent); outline: none; }
:where(textarea) { min-height: 4.5em; resize: vertical; field-sizing: content; }
:where(label > :is(${FIELD})) { display: block; margin-top: 6px; }
:where(input[type="range"]) { width: 100%; accent-color: var(--accent); }
:where(button) {
  padding: 6px 14px;
  border: 1px solid var(--line-1);
  border-radius: var(--radius-m);
  background: var(--bg-3);
  color: var(--fg-1);
  font: inherit;
  font-size: var(--text-sm);
  font-weight: var(--weight-medium);
  cursor: default;
}
:where(button:hover) { border-color: var(--accent); }

:where(${hookSelector('merge-held')}) {
  padding: 8px 12px;
  border-inline-start: 3px solid var(--warn);
  border-radius: 4px;
  background: color-mix(in srgb, var(--warn) 12%, transparent);
  color: var(--fg-1);
}

[${hookAttribute('play')}] { position: relative; display: block; width: fit-content; max-width: 100%; padding: 0; border: 0; background: none; }
[${hookAttribute('play')}] > img { display: block; }
[${hookAttribute('play')}] > span {
  position: absolute;
  inset-block-end: 10px;
  inset-inline-start: 10px;
  padding: 4px 10px;
  border-radius: var(--radius-pill);
  background: var(--accent);
  color: var(--on-accent);
}

:where(.${hookClass('facts')}) { display: flex; flex-wrap: wrap; gap: 4px var(--space-4); color: var(--fg-2); font-size: var(--text-sm); }
:where(.${hookClass('facts')} > *) { margin: 0; }
:where(.${hookClass('foot-state')}) { display: inline-flex; align-items: center; gap: 6px; }
:where(.${hookClass('foot-state')} > svg) { flex: none; }
:where(.${hookClass('foot-k')}) { color: var(--fg-3); }
:where(.${hookClass('foot-rest')}) { display: none; }

${TRADEOFF_RULES}
[${hookAttribute('standing')}="ok"]::after { content: ' ✓' / ''; color: var(--ok); }
[${hookAttribute('standing')}="warn"]::after { content: ' ✗' / ''; color: var(--danger); }
[${hookAttribute('retired')}]::after { content: ' ' attr(${hookAttribute('retired')}) / ''; color: var(--fg-3); }
[${hookAttribute('lit')}]:not([${hookAttribute('task')}]) { animation: part-lit 1600ms var(--ease-out); }
@keyframes part-lit {
  from { background: var(--accent-dim); box-shadow: 0 0 0 6px var(--accent-dim); }
}
:root${hookSelector('held')} *, :root${hookSelector('held')} *::before, :root${hookSelector('held')} *::after {
  animation-play-state: paused !important;
}
`;

/** Every style of a card's body but the window's own colours. */
export const BODY_SHEET: string = [
  COLORS_SHEET,
  SPACING_SHEET,
  TYPOGRAPHY_SHEET,
  EFFECTS_SHEET,
  REVEALS_SHEET,
  frameFontFaces(),
  BODY_RULES,
].join('\n');

/** The style that shows which parts are new since the person last looked. */
export function changedPartsStyle(starts: readonly number[]): string {
  // A body without new parts gets no rule at all, rather than one with an empty :is(). That is the
  // case for a card without changes, and also when none of its marks falls on the start of a drawn
  // part, because cardBodyMarkup filters those out. styleOf still joins the empty text, which
  // leaves only a line break at the end of the sheet.
  if (starts.length === 0) return '';
  // The numbers have to be starts in the body as it is drawn, after the app's words were put in,
  // since withTargets writes those same numbers into the markup. A start in the body as it was
  // written could miss, or light up another part, once a word before it has changed length. With
  // starts of 0 and 120 the list holds two selectors, one for each value. A part made of loose
  // words carries no mark, so its selector matches nothing and the other parts are still shown.
  // The starts are plain digits, so they need no escaping inside the selector.
  const parts = starts.map((start) => hookSelector('target', String(start))).join(', ');
  // One rule serves all the new parts. :is() takes the weight of its strongest selector, so unlike
  // the :where rules this one beats the backgrounds that the sheet gives to pre, code or a label,
  // wherever it stands. The shadow has no offset and no blur, only a spread of 5px in the colour
  // of the background, so the tint reaches past the part without moving anything around it. That
  // spread must stay below BODY_PADDING_PX, now 24, or the tint of a part that fills the width
  // would be cut at the sides.
  return `:is(${parts}) {
  border-radius: 4px;
  background: var(--accent-dim);
  box-shadow: 0 0 0 5px var(--accent-dim);
}`;
}
