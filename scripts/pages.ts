// Bundles what runs in pages into out/pages, each bundle when one of its sources has changed since:
//
//   preload.js    the page script of every window
//   window/       the window's page: index.html, start.js, main.js, the parts that it loads later, its icon, and the
//                 typefaces in fonts/; of each script the map to its sources, by which faults are logged
//   lib/          the modules that frames load, with the digest of each in lib.json
//   gallery/      with --gallery, the design kit with every control in every state; in stage-gallery/, every piece of
//                 the stage at any moment; in music-gallery/, every style and instrument; and in panel-gallery/, the
//                 window with panels that are being built

import { createHash } from 'node:crypto';
import {
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { BuildOptions, Plugin } from 'esbuild';
import { PRODUCTION_CSP } from '../src/main/security/productionCsp.ts';
import {
  COLORS_SHEET,
  EFFECTS_SHEET,
  REVEALS_SHEET,
  SPACING_SHEET,
  TYPOGRAPHY_SHEET,
} from '../src/shared/looks/styleSheets.ts';
import { TYPEFACE_FILES, TYPEFACES_SHEET } from '../src/shared/looks/typefaces.ts';
import { adoptedSheet } from '../src/shared/panels/panelFiles.ts';
import type { FrameLibPins } from '../src/shared/records/frameLib.ts';
import { makeCatalog } from './messages/makeCatalog.ts';

const ROOT = join(import.meta.dirname, '..');
export const PAGES = join(ROOT, 'out/pages');

/** The pages of the app's own panels and of their cards. Each panel is a folder of `src/panels`, as anybody's is one. */
const APP_PANEL_PAGES = {
  'activity/panel': 'src/panels/activity/panel.tsx',
  'knowledge/panel': 'src/panels/knowledge/panel.tsx',
  'knowledge/cards/browser': 'src/panels/knowledge/cards/browser.tsx',
  'automation/panel': 'src/panels/automation/panel.tsx',
  'batches-panel/panel': 'src/panels/batches-panel/panel.tsx',
  'batches-panel/cards/details': 'src/panels/batches-panel/cards/details.tsx',
  'observe/panel': 'src/panels/observe/panel.tsx',
  'now/panel': 'src/panels/now/panel.tsx',
  'now/cards/board': 'src/panels/now/cards/board.tsx',
} as const;

interface Bundle {
  readonly name: string;
  readonly options: BuildOptions;
  /** Files that are served as they are, by their names in the output. */
  readonly copies?: Readonly<Record<string, string>>;
  /** Sources that no import leads to. */
  readonly others?: string;
  /** Whether the digests of what is made are kept beside it. */
  readonly pinned?: true;
  /** Whether the page loads some of its parts when they are first wanted. */
  readonly late?: true;
}

/** When each source of a bundle was last changed before the bundle was made. */
type Origin = Readonly<Record<string, number>>;

/** The style sheet that pages import as "design-tokens.css". */
const designTokens: Plugin = {
  name: 'design-tokens',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^design-tokens\.css$/ }, ({ path }) => ({ path, namespace: 'made' }));
    onLoad({ filter: /./, namespace: 'made' }, () => ({
      loader: 'css',
      contents: [
        TYPEFACES_SHEET.replaceAll('../assets/fonts/', './fonts/'),
        COLORS_SHEET,
        SPACING_SHEET,
        TYPOGRAPHY_SHEET,
        EFFECTS_SHEET,
        REVEALS_SHEET,
      ].join('\n'),
    }));
  },
};

/** A module that frames load brings the styles of its controls along. */
const adoptedStyles: Plugin = {
  name: 'adopted-styles',
  setup({ onLoad }) {
    onLoad({ filter: /\.css$/ }, ({ path }) => ({
      contents: adoptedSheet(readFileSync(path, 'utf8')),
    }));
  },
};

/** Schemas bring their complaints in fifty languages, half of a page's code; no person reads them. */
const englishSchemas: Plugin = {
  name: 'english-schemas',
  setup({ onLoad }) {
    onLoad({ filter: /[\\/]zod[\\/]v4[\\/]locales[\\/]index\.js$/ }, () => ({
      contents: "export { default as en } from './en.js';",
    }));
  },
};

/** A window that was opened before the pages were made anew still finds the parts that it loads later. */
const OLD_PARTS_KEPT_MS = 14 * 24 * 60 * 60_000;

const PAGE: BuildOptions = {
  format: 'esm',
  external: ['./fonts/*'],
  // The values of design tokens stay as they are; the window's scripts are made small once they are joined.
  minify: false,
  minifyWhitespace: true,
  plugins: [designTokens, englishSchemas],
};

const BUNDLES: readonly Bundle[] = [
  {
    name: 'window',
    options: {
      ...PAGE,
      splitting: true,
      chunkNames: 'window/[name]-[hash]',
      sourcemap: 'external',
      sourcesContent: false,
      entryPoints: { 'window/main': './src/renderer/src/main.tsx' },
    },
    copies: pageFiles('window'),
    others: '{src/shared/looks/*,src/main/security/productionCsp,scripts/pages/*}.ts',
    late: true,
  },
  {
    // The commands in the tasks' shells: one file each, which Node.js reads in a moment.
    name: 'axi',
    options: {
      platform: 'node',
      format: 'esm',
      target: 'node26',
      outExtension: { '.js': '.mjs' },
      plugins: [englishSchemas],
      entryPoints: {
        'axi/ambrovex-browser-axi': './src/axi/browser.ts',
        'axi/ambrovex-secrets-axi': './src/axi/secrets.ts',
        'axi/ambrovex-feedback-axi': './src/axi/feedback.ts',
        'axi/ambrovex-load-axi': './src/axi/load.ts',
        'axi/ambrovex-integrations-axi': './src/axi/integrations.ts',
        'axi/ambrovex-axi': './src/main/captain/captainProgram.ts',
      },
    },
  },
  { name: 'preload', options: { format: 'iife', entryPoints: { preload: './src/preload/index.ts' } } },
  {
    name: 'lib',
    options: {
      format: 'esm',
      splitting: true,
      outExtension: { '.js': '.mjs' },
      chunkNames: 'lib/chunk-[hash]',
      entryPoints: { ...libraryEntries(), ...panelEntries() },
      // The app's own panels name the app's modules as everybody's do.
      alias: {
        '@ambrovex/contracts': './src/renderer/src/frameRealm/realm/contracts.ts',
        '@ambrovex/ui': './src/renderer/src/design/index.ts',
      },
      plugins: [adoptedStyles],
    },
    others: 'src/renderer/src/frameRealm/library/*',
    pinned: true,
  },
];

/** Pages for those who work on the app. */
const GALLERIES: readonly Bundle[] = [
  gallery('gallery', './src/renderer/src/design/gallery.tsx'),
  gallery('stage-gallery', './src/renderer/src/stageGallery/main.tsx'),
  gallery('music-gallery', './src/renderer/src/stageGallery/music.tsx'),
  gallery('panel-gallery', './src/renderer/src/panelGallery/main.tsx'),
];

function gallery(name: string, source: string): Bundle {
  return {
    name,
    options: { ...PAGE, entryPoints: { [`${name}/main`]: source } },
    copies: pageFiles(name),
    others: 'src/shared/looks/*.ts',
  };
}

/** Answers the folder that holds the pages, each bundle made anew where a source has changed. */
export async function makePages(withGallery = false): Promise<string> {
  makeCatalog();
  await Promise.all([...BUNDLES, ...(withGallery ? GALLERIES : [])].map(makeBundle));
  return PAGES;
}

async function makeBundle({ name, options, copies = {}, others, pinned, late }: Bundle): Promise<void> {
  const record = join(PAGES, `${name}.origin.json`);
  const more = [relative(ROOT, import.meta.filename), ...(others ? globSync(others, { cwd: ROOT }) : [])];
  if (stillHolds(record, more)) return;
  // Most starts find every bundle as it should be, and need no bundler.
  const { build } = await import('esbuild');
  const usual: BuildOptions = {
    absWorkingDir: ROOT,
    bundle: true,
    write: false,
    outdir: PAGES,
    target: 'chrome130',
    jsx: 'automatic',
    define: { 'process.env.NODE_ENV': '"production"' },
    minify: true,
    legalComments: 'none',
    logLevel: 'warning',
  };
  const built = await build({ ...usual, ...options, metafile: true });
  const { metafile } = built;
  const outputFiles = late
    ? await (await import('./pages/joinEntry.ts')).joinEntry('main.js', built, build, {
        ...usual,
        format: 'esm',
        outdir: join(PAGES, name),
      })
    : (built.outputFiles ?? []);
  for (const { path, contents } of outputFiles) putInPlace(path, contents);
  for (const [output, source] of Object.entries(copies)) {
    const content = readFileSync(join(ROOT, source));
    const sheet = outputFiles.find(({ path }) => path === join(PAGES, 'window/main.css'));
    putInPlace(
      join(PAGES, output),
      output === 'window/index.html' ? windowPage(String(content), sheet?.text ?? '') : content,
    );
  }
  const made = [...outputFiles.map(({ path }) => relative(PAGES, path)), ...Object.keys(copies)];
  for (const old of globSync(`${name}/**/*.{js,map,mjs}`, { cwd: PAGES })) {
    const isWanted = late && Date.now() - changedAt(relative(ROOT, join(PAGES, old))) < OLD_PARTS_KEPT_MS;
    if (!made.includes(old) && !isWanted) rmSync(join(PAGES, old), { force: true });
  }
  if (pinned) {
    const pins: FrameLibPins = Object.fromEntries(
      outputFiles.map(({ path, contents }) => [
        relative(join(PAGES, name), path),
        `sha256-${createHash('sha256').update(contents).digest('base64')}`,
      ]),
    );
    putInPlace(join(PAGES, `${name}.json`), JSON.stringify(pins));
  }
  const imported = Object.keys(metafile.inputs).filter((path) => !path.startsWith('made:'));
  const sources = [...new Set([...imported, ...Object.values(copies), ...more])];
  const origin: Origin = Object.fromEntries(sources.map((path) => [path, changedAt(path)]));
  putInPlace(record, JSON.stringify(origin));
}

function stillHolds(record: string, sources: readonly string[]): boolean {
  if (!existsSync(record)) return false;
  const origin: Origin = JSON.parse(readFileSync(record, 'utf8'));
  return (
    sources.every((path) => path in origin) &&
    Object.entries(origin).every(([path, at]) => changedAt(path) === at)
  );
}

function changedAt(path: string): number {
  return statSync(join(ROOT, path), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

/** What a page's folder holds beside its code; the typefaces come from the packages that bring them. */
function pageFiles(page: string): Readonly<Record<string, string>> {
  const fonts = Object.fromEntries(
    TYPEFACE_FILES.map(({ file, family, style, subset }) => {
      const name = family.replace(' ', '-').toLowerCase();
      const source = `node_modules/@fontsource-variable/${name}/files/${name}-${subset}-wght-${style}.woff2`;
      return [`${page}/fonts/${file}`, source];
    }),
  );
  return {
    [`${page}/index.html`]: 'src/renderer/index.html',
    [`${page}/icon.svg`]: 'src/renderer/icon.svg',
    [`${page}/start.js`]: 'src/renderer/start.js',
    [`${page}/dictationWorklet.js`]: 'src/renderer/dictationWorklet.js',
    ...fonts,
  };
}

/**
 * The window's page as it is served: its policy stands before everything that it rules, and its styles in the page
 * itself, so that the first frame waits for nothing else.
 */
function windowPage(page: string, sheet: string): string {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${PRODUCTION_CSP}" />`;
  return page
    .replace('<head>', `<head>\n    ${policy}`)
    .replace(/<link rel="stylesheet"[^>]*>/, () => `<style>${sheet}</style>`);
}

/** Each file of the library's folder is a module that frames load under the file's name. */
function libraryEntries(): Readonly<Record<string, string>> {
  return Object.fromEntries(
    globSync('src/renderer/src/frameRealm/library/*', { cwd: ROOT }).map((path) => [
      `lib/${basename(path).replace(/\.tsx?$/, '')}`,
      `./${path}`,
    ]),
  );
}

/** The same pages, as frames load them. */
function panelEntries(): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries(APP_PANEL_PAGES).map(([name, page]) => [`lib/builtin/${name}`, `./${page}`]),
  );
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
