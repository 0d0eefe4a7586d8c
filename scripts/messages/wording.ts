/** A text cut at its fills: what stands as written, and the names of what is filled in. */
export type Template = readonly (string | { readonly fill: string })[];

/** The forms of a message in one language, by plural category; one whose words depend on no count has just `other`. */
export interface Wording {
  readonly other: Template;
  readonly byCategory: ReadonlyMap<string, Template>;
}

const FILL = /\{([a-z][A-Za-z0-9]*)\}/;

/** Cuts "Merged {change}" at its fills; nothing when a brace is left over that belongs to none. */
export function parseTemplate(text: string): Template | undefined {
  // Splitting by one group puts the names at the odd places.
  const pieces = text.split(FILL);
  if (pieces.some((piece, index) => index % 2 === 0 && /[{}]/.test(piece))) return undefined;
  return pieces
    .map((piece, index) => (index % 2 === 0 ? piece : { fill: piece }))
    .filter((run) => run !== '');
}

/** Fills that nobody hands over: they name the steerwright's computer, which depends on who reads. */
export const HERE_FILLS: readonly string[] = ['here', 'hereFirst'];

export function fillsOf(wording: Wording): ReadonlySet<string> {
  const templates = [wording.other, ...wording.byCategory.values()];
  const fills = templates.flat().flatMap((run) => (typeof run === 'string' ? [] : [run.fill]));
  return new Set(fills.filter((fill) => !HERE_FILLS.includes(fill)));
}

export function mapWording(wording: Wording, change: (template: Template) => Template): Wording {
  return {
    other: change(wording.other),
    byCategory: new Map([...wording.byCategory].map(([category, template]) => [category, change(template)])),
  };
}
