import { hookAttributes, hookValue } from '../codeNames.ts';
import { elementsIn, type HtmlNode } from '../common/html.ts';
import { MAP_PART_SCRIPT } from './mapPartScript.ts';
import { MAP_PART_STYLE } from './mapPartStyle.ts';
import { STAGE_MARK_STYLE } from './stageMarkStyle.ts';
import { STAGE_PART_SCRIPT } from './stagePart.ts';

export interface AppPart {
  readonly style: string;
  readonly script: string;
}

/** What card bodies may have the app draw, by the name they ask for it. */
export const APP_PART_SOURCES: Readonly<Record<string, AppPart>> = {
  map: { style: MAP_PART_STYLE, script: MAP_PART_SCRIPT },
  stage: { style: STAGE_MARK_STYLE, script: STAGE_PART_SCRIPT },
};

/** The parts that only the app's own cards use. */
export const APP_ONLY_PARTS: readonly string[] = ['stage'];

const REFERENCE = new RegExp(
  `<script (?:${hookAttributes('part').join('|')})="([a-z][a-z0-9-]*)"></script>`,
  'g',
);

/** A card body with the app's parts in place of the references to them. A name that is no part's stays as written. */
export function withAppParts(
  markup: string,
  parts: Readonly<Record<string, AppPart>> = APP_PART_SOURCES,
): string {
  return markup.replace(REFERENCE, (reference, name: string) => {
    const part = Object.hasOwn(parts, name) ? parts[name] : undefined;
    return part ? `<style>${part.style}</style><script>${part.script}</script>` : reference;
  });
}

/** What is wrong with a body's references to the app's parts, in words for its author. */
export function appPartProblem(
  nodes: readonly HtmlNode[],
  parts: Readonly<Record<string, AppPart>> = APP_PART_SOURCES,
): string | undefined {
  const offered = Object.keys(parts).filter((name) => !APP_ONLY_PARTS.includes(name));
  const named = elementsIn(nodes).flatMap(({ attrs }) => hookValue(attrs, 'part') ?? []);
  const unknown = named.find((name) => !offered.includes(name));
  if (unknown === undefined) return undefined;
  const choice = offered.length === 0 ? 'it offers none now' : `it offers ${offered.join(', ')}`;
  return `the app draws no part named "${unknown}" in a card: ${choice}, so take the reference out`;
}
