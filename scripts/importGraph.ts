// Who leads to whom among the clone's own files. It serves the walls, the search for modules that nothing reaches, and
// the choice of the tests that a change can reach.
//
// An import, the address of a worker or of a child program, a page's entry, a style sheet: each is a path in quotes, so
// that is what this reads. It relies on the formatter, which writes every import in one way.

import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

export interface Lead {
  readonly target: string;
  readonly line: number;
  /** A `late` module is loaded when its turn comes; a `path` names a file that may be loaded some other way. */
  readonly kind: 'value' | 'type' | 'late' | 'path';
}

/** Each file by its path in the clone, with the files that it leads to. */
export type ImportGraph = ReadonlyMap<string, readonly Lead[]>;

type Finder = (file: string, path: string) => readonly string[];

const FOLDERS = ['src', 'scripts', 'test', 'resources'];
const CODE = /\.(?:tsx?|css|m?js)$/;

/** What is made instead of written, and what it is made from. */
const MADE: Readonly<Record<string, readonly string[]>> = {
  'out/pages': ['scripts/pages.ts'],
  'src/shared/i18n/generated': ['scripts/messages/makeCatalog.ts', 'src/shared/i18n/sources'],
  'src/shared/panels/ambrovexEnv.ts': ['scripts/panelContract.ts', 'src/shared/panels/contract.ts'],
  'src/shared/plugins/frameBridge.ts': ['scripts/frameBridge.ts'],
  'src/shared/plugins/mapPartScript.ts': ['scripts/frameBridge.ts'],
  'src/shared/plugins/recordScript.ts': ['scripts/frameBridge.ts'],
  'src/shared/plugins/stagePart.ts': ['scripts/frameBridge.ts'],
};

const IMPORT = /^(?:import|export)\s(?<type>type\s)?(?:[\w*{][^'"`;]*?\sfrom\s)?'(?<path>\.[^'\n]*)'/;
const LATE_IMPORT = /(?<typeOf>\btypeof\s+)?\bimport\(\s*'(?<late>\.[^'\n]*)'\s*\)(?<member>\.[A-Z])?/;
const QUOTED_PATH = /(?<quote>['"])(?<named>[\w.@/-]+\*?)\k<quote>/;
const LEAD = new RegExp([IMPORT, LATE_IMPORT, QUOTED_PATH].map(({ source }) => source).join('|'), 'gm');

/** The graph of the clone at `root`. Files that are `gone` still show who leads to them. */
export function readImportGraph(root: string, gone: readonly string[] = []): ImportGraph {
  const files = FOLDERS.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => relative(root, join(parentPath, name))),
  );
  return importGraph(
    new Map([
      ...gone.map((file) => [file, ''] as const),
      ...['package.json', ...files].map(
        (file) => [file, CODE.test(file) ? readFileSync(join(root, file), 'utf8') : ''] as const,
      ),
    ]),
  );
}

/** The graph of these files, given by their paths and texts. */
export function importGraph(sources: ReadonlyMap<string, string>): ImportGraph {
  const written = [...sources].filter(([file]) => madeOf(file) === undefined);
  const find = finderAmong(written.map(([file]) => file));
  return new Map([
    ...written.map(([file, source]) => [file, leadsOf(file, source, find)] as const),
    ...Object.entries(MADE).flatMap(([made, from]) => {
      const leads = from.flatMap((path) => find('', path));
      return leads.length ? [[made, leads.map(asPath)] as const] : [];
    }),
  ]);
}

function asPath(target: string): Lead {
  return { target, line: 1, kind: 'path' };
}

/** All that `entries` lead to, themselves included, along the leads that `follows` allows. */
export function reachedFrom(
  graph: ImportGraph,
  entries: Iterable<string>,
  follows: (lead: Lead) => boolean = () => true,
): ReadonlySet<string> {
  const reached = new Set(entries);
  for (const file of reached) {
    for (const lead of graph.get(file) ?? []) if (follows(lead)) reached.add(lead.target);
  }
  return reached;
}

/** Every way that leads back to its own beginning; of ways that share a part, one is enough. */
export function circles(next: ReadonlyMap<string, Iterable<string>>): readonly (readonly string[])[] {
  const found: string[][] = [];
  const way: string[] = [];
  const seen = new Set<string>();
  const walk = (from: string) => {
    seen.add(from);
    way.push(from);
    for (const to of next.get(from) ?? []) {
      if (way.includes(to)) found.push([...way.slice(way.indexOf(to)), to]);
      else if (!seen.has(to)) walk(to);
    }
    way.pop();
  };
  for (const from of next.keys()) if (!seen.has(from)) walk(from);
  return found;
}

function leadsOf(file: string, source: string, find: Finder): readonly Lead[] {
  const leads: Lead[] = [];
  for (const { index, groups = {} } of source.matchAll(LEAD)) {
    const { path, late, named = '', type, typeOf, member } = groups;
    const targets = find(file, path ?? late ?? named);
    if (targets.length === 0) continue;

    const kind = (type ?? typeOf ?? member) ? 'type' : path ? 'value' : late ? 'late' : 'path';
    const line = source.slice(0, index).split('\n').length;
    for (const target of targets) leads.push({ target, line, kind });
  }
  return leads;
}

/**
 * Finds what a path leads to, seen from a file or from the clone: a file, a folder of data, or with `/*` at its end each
 * file of a folder.
 */
function finderAmong(files: readonly string[]): Finder {
  const found = new Map<string, string[]>();
  const add = (path: string, file: string) => {
    const targets = found.get(path);
    if (targets) targets.push(file);
    else found.set(path, [file]);
  };
  const withCode = new Set(files.filter((file) => CODE.test(file)).flatMap(foldersOf));
  for (const file of files) {
    add(file, file);
    add(`${dirname(file)}/*`, file);
    for (const folder of foldersOf(file)) if (!withCode.has(folder)) add(folder, file);
  }
  return (from, path) => {
    const near = join(dirname(from), path);
    const made = madeOf(near);
    return made ? [made] : (found.get(near) ?? found.get(path) ?? found.get(path.replace('./', '')) ?? []);
  };
}

function madeOf(path: string): string | undefined {
  return Object.keys(MADE).find((made) => path === made || path.startsWith(`${made}/`));
}

function foldersOf(file: string): readonly string[] {
  const folder = dirname(file);
  return folder === '.' ? [] : [folder, ...foldersOf(folder)];
}
