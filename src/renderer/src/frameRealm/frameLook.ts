import { themeOf, themeRule } from '../../../shared/looks/themes.ts';
import type { FrameTheme } from '../../../shared/plugins/frameDocument.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';

/** How the documents of frames look, so that they look like the window. */
export interface FrameLook {
  readonly theme: FrameTheme;
  /** The window's colour theme and typefaces as style rules; none for the base's own. */
  readonly colors: string;
}

const looks = new WeakMap<Appearance, FrameLook>();

export function frameLook(appearance: Appearance): FrameLook {
  const known = looks.get(appearance);
  if (known) return known;
  const { theme, colorTheme, ownColorThemes, fonts = {} } = appearance;
  const worn = themeOf(colorTheme, ownColorThemes);
  const faces = Object.entries({
    '--font-ui-face': fonts.app,
    '--font-mono-face': fonts.code,
    '--font-text-face': fonts.reading,
  }).flatMap(([name, face]) => (face ? [`${name}: ${quoted(face)};`] : []));
  const look = {
    theme,
    colors: [
      worn?.base === theme ? themeRule(worn.tokens) : '',
      faces.length > 0 ? `:root { ${faces.join(' ')} }` : '',
    ].join(''),
  };
  looks.set(appearance, look);
  return look;
}

/** A name as a style sheet holds it inside a document, where it must not end the sheet either. */
function quoted(name: string): string {
  return `"${name.replace(/["\\\n<]/g, (character) => `\\${character.charCodeAt(0).toString(16)} `)}"`;
}
