/** The characters of each subset that the published web fonts come in. */
const RANGES = {
  'cyrillic-ext': 'U+0460-052F, U+1C80-1C8A, U+20B4, U+2DE0-2DFF, U+A640-A69F, U+FE2E-FE2F',
  cyrillic: 'U+0301, U+0400-045F, U+0490-0491, U+04B0-04B1, U+2116',
  greek: 'U+0370-0377, U+037A-037F, U+0384-038A, U+038C, U+038E-03A1, U+03A3-03FF',
  vietnamese:
    'U+0102-0103, U+0110-0111, U+0128-0129, U+0168-0169, U+01A0-01A1, U+01AF-01B0, U+0300-0301, U+0303-0304, U+0308-0309, U+0323, U+0329, U+1EA0-1EF9, U+20AB',
  'latin-ext':
    'U+0100-02BA, U+02BD-02C5, U+02C7-02CC, U+02CE-02D7, U+02DD-02FF, U+0304, U+0308, U+0329, U+1D00-1DBF, U+1E00-1E9F, U+1EF2-1EFF, U+2020, U+20A0-20AB, U+20AD-20C0, U+2113, U+2C60-2C7F, U+A720-A7FF',
  latin:
    'U+0000-00FF, U+0131, U+0152-0153, U+02BB-02BC, U+02C6, U+02DA, U+02DC, U+0304, U+0308, U+0329, U+2000-206F, U+20AC, U+2122, U+2191, U+2193, U+2212, U+2215, U+FEFF, U+FFFD',
} as const;
/**
 * Taken from the keys of the ranges, so a subset can't be named without characters to go with it.
 */
export type FontSubset = keyof typeof RANGES;

export interface TypefaceFile {
  /** As the app serves it. */
  readonly file: string;
  /**
   * Must match the face names in the typography sheet's font stacks, or the browser passes over
   * these files.
   */
  readonly family: 'Space Grotesk' | 'JetBrains Mono';
  readonly style: 'normal' | 'italic';
  readonly subset: FontSubset;
  /**
   * Written out as `unicode-range`: a browser fetches the file only once a page uses one of these
   * characters.
   */
  readonly range: string;
}

/** Every font file that the app carries. */
export const TYPEFACE_FILES: readonly TypefaceFile[] = [
  ...facesOf('Space Grotesk', 'normal', ['vietnamese', 'latin-ext', 'latin']),
  ...(['normal', 'italic'] as const).flatMap((style) =>
    facesOf('JetBrains Mono', style, [
      'cyrillic-ext',
      'cyrillic',
      'greek',
      'vietnamese',
      'latin-ext',
      'latin',
    ]),
  ),
];

/** The app's own typefaces. Their files lie in the fonts folder beside the style sheets' own. */
export const TYPEFACES_SHEET: string = TYPEFACE_FILES.map(
  ({ file, family, style, range }) => `@font-face {
  font-family: "${family}";
  font-style: ${style};
  font-weight: 300 700;
  font-display: swap;
  src: url(../assets/fonts/${file}) format("woff2");
  unicode-range: ${range};
}`,
).join('\n');

/**
 * Runs while the module loads, to fill the list above, so the ranges must be defined before that
 * list.
 */
function facesOf(
  family: TypefaceFile['family'],
  style: TypefaceFile['style'],
  subsets: readonly FontSubset[],
): readonly TypefaceFile[] {
  // "JetBrains Mono" in italic gives "jetbrainsmono-italic", and with the subset "latin" the file
  // "jetbrainsmono-italic-latin.woff2". Upright files carry no style in their name. `replace` with
  // a string takes out the first space only, so a family name of three words would keep one.
  const name = family.replace(' ', '').toLowerCase() + (style === 'italic' ? '-italic' : '');
  return subsets.map((subset) => ({
    file: `${name}-${subset}.woff2`,
    family,
    style,
    subset,
    range: RANGES[subset],
  }));
}
