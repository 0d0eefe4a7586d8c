import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { isBuiltin } from 'node:module';
import { dirname, relative, sep } from 'node:path';
import type { OnLoadResult, OnResolveArgs, OnResolveResult, Plugin, PluginBuild } from 'esbuild';
import { ownHostModule } from '../../../shared/codeNames.ts';
import { PERSONAL_HOST_MODULES } from '../../../shared/panels/hostModules.ts';
import { adoptedSheet, type PersonalModuleKind } from '../../../shared/panels/panelFiles.ts';
import { pathWithin } from '../../common/pathWithin.ts';
import { PersonalCompileError } from './personalCompileError.ts';
import { noteStamp, type SourceStamps } from './sourceStamps.ts';

interface PanelModulesOptions {
  readonly extensionId: string;
  /** With every link on the way followed. */
  readonly extensionDir: string;
  readonly kind: PersonalModuleKind;
  /** Is given the digest of each file that is read, by its path in the panel's folder. */
  readonly sources: Map<string, string>;
  readonly stamps: SourceStamps;
}

const OWN_FILE = /^\.\.?(?:\/|$)/;
/** Marks the plugin's own question to the compiler, where a file lies. */
const ASKED = Symbol('asked');
/** The controls are drawn: a server module has no page for them. */
const PAGE_MODULE = '@ambrovex/ui' satisfies keyof typeof PERSONAL_HOST_MODULES;

/** What a panel's code may import: files of its own folder, the app's modules and, on its server, those of Node.js. */
export function panelModules(options: PanelModulesOptions): Plugin {
  return {
    name: 'panel-modules',
    setup(build) {
      build.onResolve({ filter: /./, namespace: 'file' }, (args) => resolveImport(args, build, options));
      build.onLoad({ filter: /./, namespace: 'file' }, ({ path }) => loadSource(path, options));
      importHostModules(build);
    },
  };
}

async function resolveImport(
  args: OnResolveArgs,
  build: PluginBuild,
  { extensionId, extensionDir, kind }: PanelModulesOptions,
): Promise<OnResolveResult | undefined> {
  const { importer, resolveDir, pluginData } = args;
  const path = ownHostModule(args.path) ?? args.path;
  if (args.kind === 'entry-point' || pluginData === ASKED) return;
  const file = `${extensionId}/${inFolder(extensionDir, importer)}`;
  const refuse = (why: string) => refusal(extensionId, file, `${file} imports "${path}", which ${why}`);
  if (OWN_FILE.test(path)) {
    const found = await build.resolve(path, { kind: args.kind, importer, resolveDir, pluginData: ASKED });
    // The compiler tells of a missing file with its place in the code.
    if (found.errors.length > 0) return;
    const isOwn = (await pathWithin(extensionDir, found.path)) !== undefined;
    return isOwn ? { path: found.path, suffix: found.suffix } : refuse(`leaves ${extensionId}/`);
  }
  if (kind === 'server' && isBuiltin(path)) return { path, external: true };
  if (kind === 'server' && path === PAGE_MODULE) return refuse('draws, and a server module has no page');
  if (path in PERSONAL_HOST_MODULES) return { path, namespace: 'host-module' };
  const names = Object.keys(PERSONAL_HOST_MODULES).join(', ');
  return refuse(`panels don't have. Beside their own files they can import ${names}`);
}

/** The links of an entry file and of a pattern of imports are followed without a question, so each file is looked at again. */
async function loadSource(
  path: string,
  { extensionId, extensionDir, kind, sources, stamps }: PanelModulesOptions,
): Promise<OnLoadResult> {
  const own = await pathWithin(extensionDir, path);
  const file = inFolder(extensionDir, path);
  if (own === undefined) {
    return refusal(extensionId, `${extensionId}/${file}`, `${extensionId}/${file} leaves ${extensionId}/`);
  }
  // A pipe or a device would never end.
  if (!(await stat(own)).isFile()) return { errors: [{ text: `${extensionId}/${file} is no file` }] };
  for (const read of [dirname(own), own]) await noteStamp(stamps, read);
  const contents = await readFile(own);
  sources.set(file, createHash('sha256').update(contents).digest('hex'));
  if (kind === 'panel' && path.endsWith('.css')) return { contents: adoptedSheet(String(contents)) };
  return { contents, loader: 'default' };
}

/**
 * Each of the app's modules has one export, which is the whole module, and keeps its name in the compiled code. Between
 * them and the panel stands a module in the older form, whose names need no list.
 */
function importHostModules(build: PluginBuild): void {
  build.onLoad({ filter: /./, namespace: 'host-module' }, ({ path }) => ({
    contents: `module.exports = require(${JSON.stringify(path)}).default;`,
  }));
  build.onResolve({ filter: /./, namespace: 'host-module' }, ({ path }) => ({
    path,
    namespace: 'host-default',
  }));
  build.onLoad({ filter: /./, namespace: 'host-default' }, ({ path }) => ({
    contents: `export { default } from ${JSON.stringify(path)};`,
  }));
  build.onResolve({ filter: /./, namespace: 'host-default' }, ({ path }) => ({ path, external: true }));
}

function inFolder(folder: string, path: string): string {
  return relative(folder, path).replaceAll(sep, '/');
}

function refusal(extensionId: string, file: string, words: string) {
  return { errors: [{ text: words, detail: new PersonalCompileError(extensionId, file, words) }] };
}
