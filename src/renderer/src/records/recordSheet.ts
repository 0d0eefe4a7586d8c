import { BODY_SHEET } from '../cards/body/bodySheet.ts';

/** How the body of a task's record looks, over what every card's body looks like. */
export const RECORD_SHEET = `${BODY_SHEET}
[hidden] { display: none !important; }
body { font-size: var(--text-sm); line-height: 1.5; }
dl { grid-template-columns: 66px minmax(0, 1fr); gap: 6px 10px; }
dl > div { display: contents; }
dt { color: var(--fg-3); }
dd { color: var(--fg-1); }
section > * + * { margin-top: var(--space-3); }
.lines { padding: 0; list-style: none; }
.lines > li { display: grid; grid-template-columns: 32px minmax(0, 1fr); gap: 10px; margin: 0; padding-block: 4px; }
.lines > li > * { margin: 0; }
.lines .lines { margin-top: 4px; color: var(--fg-2); }
time { color: var(--fg-3); font-family: var(--font-mono); font-size: var(--text-xs); line-height: 1.7; }
small { color: var(--fg-3); }
li > details > summary { width: auto; color: var(--fg-1); font-weight: inherit; }
li[data-open] small { color: var(--accent); }
.whole { color: var(--fg-1); white-space: pre-wrap; }
li .whole { padding-block: 4px; color: var(--fg-2); }
.none { color: var(--fg-3); }
.earlier { padding: 0; border: 0; background: none; color: var(--accent); font: inherit; }
.earlier:hover { text-decoration: underline; }
`;
