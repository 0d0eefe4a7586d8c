// Bundles what runs in pages into out/pages, when a source has changed since:
//
//   preload.js        the page script of every window
//   window/           the window's page: index.html, main.js, main.css
//   gallery/          with --gallery, every control of the design kit in every state

import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { makeCatalog } from './messages/makeCatalog.ts';

const ROOT = join(import.meta.dirname, '..');
const OUTPUT = join(ROOT, 'out/pages');

interface Bundle {
  readonly name: string;
  readonly options: BuildOptions;
  /** Files that are served as they are, by their names in the output. */
  readonly copies?: Readonly<Record<string, string>>;
}

/** What a bundle was made from, so that the next start can tell whether it still holds. */
interface Origin {
  readonly inputs: Readonly<Record<string, number>>;
}

const PAGE: BuildOptions = {
  format: 'esm',
  inject: [join(ROOT, 'src/renderer/src/withoutCodeGeneration.ts')],
};

const BUNDLES: readonly Bundle[] = [
  {
    name: 'window',
    options: { ...PAGE, entryPoints: { 'window/main': 'src/renderer/src/main.tsx' } },
    copies: { 'window/index.html': 'src/renderer/index.html' },
  },
  { name: 'preload', options: { format: 'iife', entryPoints: { preload: 'src/preload/index.ts' } } },
];

/** Answers the folder that holds the pages, made anew where a source is newer. */
export async function makePages(): Promise<string> {
  makeCatalog();
  await Promise.all(
    BUNDLES.filter(({ name }) => name !== 'preload' || existsSync(join(ROOT, 'src/preload/index.ts'))).map(
      makeBundle,
    ),
  );
  return OUTPUT;
}

async function makeBundle({ name, options, copies = {} }: Bundle): Promise<void> {
  const record = join(OUTPUT, `${name}.json`);
  if (stillHolds(record)) return;
  const { outputFiles = [], metafile } = await build({
    ...options,
    absWorkingDir: ROOT,
    bundle: true,
    write: false,
    metafile: true,
    outdir: OUTPUT,
    target: 'chrome130',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    // Names stay whole: a fault in a page is logged with them.
    minifySyntax: true,
    minifyWhitespace: true,
    legalComments: 'none',
    logLevel: 'warning',
  });
  for (const { path, contents } of outputFiles) putInPlace(path, contents);
  for (const [output, source] of Object.entries(copies)) {
    putInPlace(join(OUTPUT, output), readFileSync(join(ROOT, source)));
  }
  const sources = [
    ...Object.keys(metafile.inputs),
    ...Object.values(copies),
    relative(ROOT, import.meta.filename),
  ];
  const inputs = Object.fromEntries(sources.map((path) => [path, changedAt(path)]));
  putInPlace(record, JSON.stringify({ inputs } satisfies Origin));
}

function stillHolds(record: string): boolean {
  if (!existsSync(record)) return false;
  const { inputs }: Origin = JSON.parse(readFileSync(record, 'utf8'));
  return Object.entries(inputs).every(([path, at]) => changedAt(path) === at);
}

function changedAt(path: string): number {
  return statSync(join(ROOT, path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** Several starts may make the pages at once: each file is put in place whole. */
function putInPlace(path: string, content: string | Uint8Array): void {
  const draft = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    writeFileSync(draft, content);
    renameSync(draft, path);
  } finally {
    rmSync(draft, { force: true });
  }
}

if (import.meta.main) await makePages();
