// Everything that can be told about the code without running it. Prints only what is wrong.

import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { FoundRight, fileStates, INSTALLED } from './foundRight.ts';

const ROOT = join(import.meta.dirname, '..');
const TOOLS = join(ROOT, 'node_modules');
const OUT = join(ROOT, 'out/check');
const PROJECTS = [
  'tsconfig.shared.json',
  'tsconfig.core.json',
  'tsconfig.page.json',
  'tsconfig.page-tests.json',
];
const COLOURED = process.stderr.isTTY === true;
const NO_FILES_YET = 'TS18003';

const BIOME = 'biome.json';
const CHECKED_BY_COMPILER = /\.(?:tsx?|m?js)$/;

const states = fileStates(ROOT);
const faults = (
  await Promise.all([
    ...PROJECTS.map(compilerFaults),
    unlessUnchanged('biome', biomeFaults),
    unlessUnchanged('imports', graphFaults),
  ])
).flat();
const found = [...new Set(faults.flatMap(eachFault))].filter((text) => text !== '');
if (found.length > 0) {
  console.error(found.join('\n'));
  process.exitCode = 1;
}

/** The compiler's faults one by one: several projects name the same one. */
function eachFault(text: string): readonly string[] {
  return text.split(/\n(?=\S+\(\d+,\d+\): )/);
}

/** What hasn't changed since a check found it right isn't checked again. */
async function unlessUnchanged(
  name: string,
  faultsOf: (right: FoundRight) => Promise<readonly string[]>,
): Promise<readonly string[]> {
  const right = new FoundRight(join(OUT, `${name}.right.json`), states);
  if (right.changed().length === 0) return [];
  const faults = await faultsOf(right);
  if (faults.length === 0) right.keep();
  return faults;
}

function compilerFaults(project: string): Promise<readonly string[]> {
  const buildInfo = join(OUT, project);
  return unlessUnchanged(project, async (right) => {
    const read = filesOfProject(buildInfo);
    const isRead = (file: string) =>
      read?.has(file) || file === INSTALLED || file.startsWith('tsconfig.') || file === 'package.json';
    // A new file can belong to any project.
    const isForProject = (file: string) =>
      isRead(file) || (right.isNew(file) && CHECKED_BY_COMPILER.test(file));
    if (read && !right.changed().some(isForProject)) return [];
    const text = await faultsFrom(join(TOOLS, 'typescript/bin/tsc'), [
      '-p',
      project,
      '--pretty',
      String(COLOURED),
      '--incremental',
      '--tsBuildInfoFile',
      buildInfo,
    ]);
    return text === '' || text.includes(NO_FILES_YET) ? [] : [text];
  });
}

/** The files that the compiler read for a project when it last did. */
function filesOfProject(buildInfo: string): ReadonlySet<string> | undefined {
  if (!existsSync(buildInfo)) return undefined;
  const { fileNames = [] }: { fileNames?: readonly string[] } = JSON.parse(readFileSync(buildInfo, 'utf8'));
  return new Set(fileNames.map((file) => relative(ROOT, join(OUT, file))));
}

async function biomeFaults(right: FoundRight): Promise<readonly string[]> {
  const changed = right.changed();
  const isAnew = changed.includes(BIOME) || changed.includes(INSTALLED);
  const text = await faultsFrom(join(TOOLS, '@biomejs/biome/bin/biome'), [
    'check',
    '--error-on-warnings',
    '--diagnostic-level=warn',
    `--colors=${COLOURED ? 'force' : 'off'}`,
    ...(isAnew ? [] : ['--no-errors-on-unmatched', ...changed.filter((file) => states.has(file))]),
  ]);
  return text === '' ? [] : [text];
}

async function graphFaults(): Promise<readonly string[]> {
  const [{ readImportGraph }, { falselyWaiting }, { falselyUncalled }, { breaches }] = await Promise.all([
    import('./importGraph.ts'),
    import('./unreached.ts'),
    import('./uncalled.ts'),
    import('./walls.ts'),
  ]);
  const graph = readImportGraph(ROOT);
  const textOf = (file: string) => readFileSync(join(ROOT, file), 'utf8');
  return [...breaches(graph), ...falselyWaiting(graph, textOf), ...falselyUncalled(graph.keys(), textOf)];
}

/** What a tool prints when it fails, or nothing. */
function faultsFrom(tool: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve) => {
    execFile(
      process.execPath,
      [tool, ...args],
      { cwd: ROOT, maxBuffer: Infinity },
      (error, stdout, stderr) => {
        const text = `${stdout}${stderr}`.trim();
        resolve(error ? text || error.message : '');
      },
    );
  });
}
