import { PANEL_NAME_PATTERN } from './panelId.ts';

/** The files that make a folder a panel: its page, and the module that runs for it in a process of its own. */
export const PERSONAL_ENTRY_FILES = { panel: 'panel.tsx', server: 'server.ts' } as const;
export type PersonalModuleKind = keyof typeof PERSONAL_ENTRY_FILES;

const CARD_VIEW = /^cards\/([^/]+)\.tsx$/;

/** The file in a panel's folder that draws one view of its cards. */
export function panelCardViewSource(view: string): string {
  return `cards/${view}.tsx`;
}

/** The view of its cards that a file of a panel draws, if it draws one. */
export function panelCardViewOf(path: string): string | undefined {
  const view = CARD_VIEW.exec(path)?.[1];
  return view !== undefined && PANEL_NAME_PATTERN.test(view) ? view : undefined;
}

/** A module that puts a style sheet into the document which loads it. */
export function adoptedSheet(css: string): string {
  return `const sheet = new CSSStyleSheet();
sheet.replaceSync(${JSON.stringify(css)});
document.adoptedStyleSheets.push(sheet);`;
}
