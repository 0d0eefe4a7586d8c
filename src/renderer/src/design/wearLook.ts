import { themeOf, themeRule } from '../../../shared/looks/themes.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';

const colors = new WeakMap<Document, CSSStyleSheet>();
const followers = new Set<() => void>();

/** Draws a document in a saved look: its base, colour theme, fonts, size and wash. */
export function wearLook(root: HTMLElement, look: Appearance): void {
  root.dataset.theme = look.theme;
  wearSize(root, look.size ?? 100);
  wearColors(root.ownerDocument, look);
  const { app, code, reading } = look.fonts ?? {};
  const properties: Readonly<Record<string, string | undefined>> = {
    '--font-ui-face': app && quoted(app),
    '--font-mono-face': code && quoted(code),
    '--font-text-face': reading && quoted(reading),
    '--wash-strength': look.washStrength === undefined ? undefined : `${look.washStrength}%`,
  };
  for (const [name, value] of Object.entries(properties)) {
    if (value === undefined) root.style.removeProperty(name);
    else root.style.setProperty(name, value);
  }
  for (const follow of followers) follow();
}

/** Calls after each change of the look, for what is drawn with colours that it has read. Answers what ends that. */
export function followLook(follow: () => void): () => void {
  followers.add(follow);
  return () => followers.delete(follow);
}

/** Draws everything larger or smaller, in percent. Measures in `vw` and `vh` must go through the window's tokens. */
export function wearSize(root: HTMLElement, percent: number): void {
  root.style.setProperty('zoom', String(percent / 100));
  root.style.setProperty('--window-zoom', String(percent / 100));
}

/** A theme's colours go over the base's own, which the page's style sheet holds. */
function wearColors(page: Document, { theme, colorTheme, ownColorThemes }: Appearance): void {
  const known = colors.get(page);
  const sheet = known ?? new CSSStyleSheet();
  if (!known) {
    colors.set(page, sheet);
    page.adoptedStyleSheets.push(sheet);
  }
  const worn = themeOf(colorTheme, ownColorThemes);
  sheet.replaceSync(worn?.base === theme ? themeRule(worn.tokens) : '');
}

function quoted(font: string): string {
  return `"${font.replace(/["\\\n]/g, '\\$&')}"`;
}
