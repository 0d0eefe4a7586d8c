// Everything that can be told about the code without running it. Prints only what is wrong.

import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readImportGraph } from './importGraph.ts';
import { falselyWaiting } from './unreached.ts';
import { breaches } from './walls.ts';

const ROOT = join(import.meta.dirname, '..');
const TOOLS = join(ROOT, 'node_modules');
const PROJECTS = [
  'tsconfig.shared.json',
  'tsconfig.core.json',
  'tsconfig.page.json',
  'tsconfig.page-tests.json',
];
const COLOURED = process.stderr.isTTY === true;
const NO_FILES_YET = 'TS18003';

const faults = await Promise.all([
  ...PROJECTS.map(async (project) => {
    const text = await faultsFrom(join(TOOLS, 'typescript/bin/tsc'), [
      '-p',
      project,
      '--pretty',
      String(COLOURED),
      // What hasn't changed since the last check isn't checked again.
      '--incremental',
      '--tsBuildInfoFile',
      `out/check/${project}`,
    ]);
    return text.includes(NO_FILES_YET) ? '' : text;
  }),
  faultsFrom(join(TOOLS, '@biomejs/biome/bin/biome'), [
    'check',
    '--error-on-warnings',
    '--diagnostic-level=warn',
    `--colors=${COLOURED ? 'force' : 'off'}`,
  ]),
  ...graphFaults(),
]);
const found = [...new Set(faults.flatMap(eachFault))].filter((text) => text !== '');
if (found.length > 0) {
  console.error(found.join('\n'));
  process.exitCode = 1;
}

/** The compiler's faults one by one: several projects name the same one. */
function eachFault(text: string): readonly string[] {
  return text.split(/\n(?=\S+\(\d+,\d+\): )/);
}

function graphFaults(): readonly string[] {
  const graph = readImportGraph(ROOT);
  return [...breaches(graph), ...falselyWaiting(graph, (file) => readFileSync(join(ROOT, file), 'utf8'))];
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
