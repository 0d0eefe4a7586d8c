import { existsSync, globSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import type { BuildFailure, BuildOptions, Message } from 'esbuild';
import { PANEL_CARD_VIEWS_MAX } from '../../../shared/panels/manifest.ts';
import {
  PERSONAL_ENTRY_FILES,
  type PersonalModuleKind,
  panelCardViewOf,
  panelCardViewSource,
} from '../../../shared/panels/panelFiles.ts';
import { digestOf } from '../../common/digest.ts';
import { pathSegment } from '../../common/pathSegment.ts';
import { keepBuild } from './keepBuild.ts';
import { panelModules } from './panelModules.ts';
import { PersonalCompileError } from './personalCompileError.ts';
import { runCompiler } from './runCompiler.ts';
import { noteStamp, type SourceStamps, stillStand } from './sourceStamps.ts';

export interface CompileRequest {
  readonly extensionId: string;
  /** The panel's folder. Nothing outside it is read. */
  readonly extensionDir: string;
  readonly kind: PersonalModuleKind;
  /** Where compiled panels are kept. */
  readonly cacheRoot: string;
  /** The version of the app, whose modules the compiled code imports. */
  readonly builtFor: string;
}

export interface CompiledModule {
  /** The digest of the sources that were read. */
  readonly hash: string;
  /** A folder for this hash alone. What lies there never changes. */
  readonly outputDir: string;
  /** For a page `panel.mjs`, with its cards in `cards/<view>.mjs`; otherwise `server.mjs`. */
  readonly entryPath: string;
  readonly cardViews: readonly string[];
}

/** The most mistakes that a refusal names. */
const FAULTS_TOLD = 5;

/** How each kind is compiled. The code stays readable, for the places that errors name. */
const USUAL: BuildOptions = {
  bundle: true,
  write: false,
  format: 'esm',
  outExtension: { '.js': '.mjs' },
  charset: 'utf8',
  jsx: 'automatic',
  define: { 'process.env.NODE_ENV': '"production"' },
  // Otherwise a `tsconfig.json` would be read, and through it files outside the panel.
  tsconfigRaw: {},
  logLevel: 'silent',
};
const KINDS: Readonly<Record<PersonalModuleKind, BuildOptions>> = {
  panel: { platform: 'browser', target: 'chrome130' },
  server: { platform: 'node', target: 'esnext' },
};

/** What was compiled last of each panel. A change of one compiles none of the others anew. */
const latest = new Map<string, { readonly module: CompiledModule; readonly stamps: SourceStamps }>();

/**
 * Compiles a panel's page with the views of its cards, or its server module. The same sources give the same folder, which
 * is there whole or not at all. Rejects with a PersonalCompileError where the sources are at fault.
 */
export async function compilePersonalModule(request: CompileRequest): Promise<CompiledModule> {
  const { extensionId, extensionDir, kind, cacheRoot, builtFor } = request;
  const key = JSON.stringify([extensionId, extensionDir, kind, cacheRoot, builtFor]);
  const last = latest.get(key);
  if (last && existsSync(last.module.entryPath) && (await stillStand(last.stamps))) return last.module;
  const stamps: SourceStamps = new Map();
  const module = await compile(request, stamps);
  latest.set(key, { module, stamps });
  return module;
}

async function compile(request: CompileRequest, stamps: SourceStamps): Promise<CompiledModule> {
  const { extensionId, kind, cacheRoot, builtFor } = request;
  const extensionDir = await realpath(request.extensionDir);
  for (const folder of [extensionDir, dirname(join(extensionDir, panelCardViewSource('')))]) {
    await noteStamp(stamps, folder);
  }
  const cardViews = kind === 'panel' ? cardViewsIn(extensionDir) : [];
  const sources = new Map<string, string>();
  const built = await runCompiler({
    ...USUAL,
    ...KINDS[kind],
    absWorkingDir: extensionDir,
    entryPoints: {
      [kind]: `./${PERSONAL_ENTRY_FILES[kind]}`,
      ...Object.fromEntries(cardViews.map((view) => [`cards/${view}`, `./${panelCardViewSource(view)}`])),
    },
    outdir: extensionDir,
    plugins: [panelModules({ extensionId, extensionDir, kind, sources, stamps })],
  }).catch((error: unknown) => {
    throw isBuildFailure(error) ? compileError(extensionId, kind, error.errors) : error;
  });
  const files = new Map(
    built.outputFiles?.map(({ path, contents }) => [relative(extensionDir, path), contents]),
  );
  const hash = digestOf({
    builtFor,
    sources: Object.fromEntries(sources),
    // What is made of the same sources changes with the compiler.
    made: Object.fromEntries(
      built.outputFiles?.map((file) => [relative(extensionDir, file.path), file.hash]) ?? [],
    ),
  });
  const outputDir = join(cacheRoot, pathSegment(extensionId), hash);
  await keepBuild(outputDir, files);
  return { hash, outputDir, entryPath: join(outputDir, `${kind}.mjs`), cardViews };
}

function cardViewsIn(extensionDir: string): readonly string[] {
  return globSync(panelCardViewSource('*'), { cwd: extensionDir })
    .flatMap((path) => panelCardViewOf(path.replaceAll(sep, '/')) ?? [])
    .sort()
    .slice(0, PANEL_CARD_VIEWS_MAX);
}

function isBuildFailure(error: unknown): error is BuildFailure {
  return error instanceof Error && 'errors' in error && Array.isArray(error.errors);
}

function compileError(
  extensionId: string,
  kind: PersonalModuleKind,
  faults: readonly Message[],
): PersonalCompileError {
  const refusal = faults.find(({ detail }) => detail instanceof PersonalCompileError)?.detail;
  if (refusal) return refusal;
  const entry = PERSONAL_ENTRY_FILES[kind];
  const told = faults.slice(0, FAULTS_TOLD).map(({ text, location }) => {
    const place = location ? `${location.file}:${location.line}:${location.column + 1}` : entry;
    return `${extensionId}/${place}: ${text}`;
  });
  return new PersonalCompileError(
    extensionId,
    `${extensionId}/${faults[0]?.location?.file ?? entry}`,
    told.join('\n'),
  );
}
