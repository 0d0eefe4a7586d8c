import { hookAttribute, hookClass } from '../../../../shared/codeNames.ts';
import { hear } from './channel.ts';

const KEY = `a[${hookAttribute('task')}]`;

/** What the bridge adds to a document: lights on what was found, and links of tasks' keys. */
const ADDED = `
::highlight(${hookClass('find')}) { background-color: var(--accent-dim); }
::highlight(${hookClass('find-current')}) { background-color: var(--accent); color: var(--bg-0); }
${KEY} { color: var(--accent); text-decoration: none; white-space: nowrap; cursor: default; }
:is(li, dd, td) ${KEY} { color: inherit; font: inherit; text-decoration: underline; }
${KEY}:is([${hookAttribute('lit')}], :focus-visible) { color: var(--accent); text-decoration: underline; }
`;

const added = new CSSStyleSheet();
added.replaceSync(ADDED);
const colors = new CSSStyleSheet();
document.adoptedStyleSheets.push(added, colors);

hear('theme', ({ theme, colors: rule = '' }) => {
  document.documentElement.dataset.theme = theme;
  document.body.dataset.theme = theme;
  colors.replaceSync(rule);
});

hear('width', ({ width }) => {
  document.documentElement.dataset.width = width;
});
