// A module that no entry of the product leads to is either dead or ahead of its time. One that stays says in its first
// line what it waits for:
//
//   // Waits for the phone's page.

import { type ImportGraph, reachedFrom } from './importGraph.ts';

/** What people start, and what publishes the contract for other programs. */
const ENTRIES = [
  'scripts/ambrovex.mjs',
  'scripts/contract.ts',
  'scripts/release.ts',
  // Root starts it, by a path in the package.
  'src/main/installed/installUpdate.ts',
];

/** For those who work on the app: the galleries of the design kit, the stage and panels, and what each change in the contract is held to. */
export const FOR_DEVELOPERS =
  /^src\/(?:renderer\/src\/(?:design\/gallery\.|stageGallery\/|panelGallery\/)|shared\/actions\/(?:exceptions|inventory)\.)/;

export const MODULE = /^src\/.*(?<!\.test|\.d)\.(?:tsx?|css)$/;
export const WAITS = /^\/[/*] Waits for \S.*\.(?: \*\/)?\n/;
const HOLDS_VALUES = /^export (?:default |async |abstract |const |function|class |\{|\*)/m;

/** One sentence for each module that is unreached without saying why, and for each that is reached and says it waits. */
export function falselyWaiting(graph: ImportGraph, textOf: (file: string) => string): readonly string[] {
  const follows = ({ target }: { readonly target: string }) => !FOR_DEVELOPERS.test(target);
  const named = reachedFrom(graph, ENTRIES, follows);
  const loaded = reachedFrom(graph, ENTRIES, (lead) => lead.kind !== 'type' && follows(lead));
  return [...graph.keys()]
    .filter((file) => MODULE.test(file) && !FOR_DEVELOPERS.test(file))
    .flatMap((file) => {
      const text = textOf(file);
      const isReached = loaded.has(file) || (named.has(file) && !HOLDS_VALUES.test(text));
      if (isReached !== WAITS.test(text)) return [];
      return isReached
        ? `${file} says that it waits, but the app uses it: take away its first line.`
        : `${file} is reached by nothing that people start: delete it, or begin it with "// Waits for …." and say what will use it.`;
    });
}
