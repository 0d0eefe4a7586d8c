import { join } from 'node:path/posix';

interface House {
  readonly folder: string;
  /** The other folders its modules may import from; a folder inside one of these can be a house of its own. */
  readonly mayImport: readonly string[];
}

/** The part of the web-view layer that runs in pages. */
const WEBVIEW_PAGE = 'src/main/webview/page';

/** The rooms of the window's pages, from the ground up: each may import those before it. */
const PAGE_ROOMS = [
  'common',
  'design',
  'focus',
  'frameRealm',
  'attachments',
  'state',
  'notices',
  'keys',
  'composer',
  'settingRows',
  'accounts',
  'cards',
  'conversation',
  'lastTurn',
  'stage',
  'commands',
  'search',
  'settings',
  'firstRun',
  'app',
].map((room) => `src/renderer/src/${room}`);

/** A house comes before the one it stands in. Folders that aren't named may import anything. */
const HOUSES: readonly House[] = [
  { folder: 'src/shared', mayImport: [] },
  { folder: 'src/core', mayImport: ['src/shared'] },
  { folder: WEBVIEW_PAGE, mayImport: ['src/shared'] },
  { folder: 'src/main/webview', mayImport: ['src/shared', WEBVIEW_PAGE] },
  { folder: 'src/main', mayImport: ['src/core', 'src/shared', 'src/main/webview'] },
  { folder: 'src/preload', mayImport: ['src/shared', WEBVIEW_PAGE] },
  ...PAGE_ROOMS.map((folder, place) => ({
    folder,
    mayImport: ['src/shared', WEBVIEW_PAGE, ...PAGE_ROOMS.slice(0, place)],
  })),
  { folder: 'src/renderer', mayImport: ['src/shared', WEBVIEW_PAGE, ...PAGE_ROOMS] },
  { folder: 'src/panels', mayImport: ['src/shared'] },
];

const RELATIVE_IMPORT = /\b(?:from|import)\s*\(?\s*(['"])(\.[^'"\n]*)\1/g;

/**
 * One sentence for each import of `source` that its folder may not make; `file` is its path in the clone. Tests may
 * import anything.
 */
export function forbiddenImports(file: string, source: string): readonly string[] {
  const house = houseOf(file);
  if (!house || file.endsWith('.test.ts')) return [];
  const allowed = [house.folder, ...house.mayImport];
  return [...source.matchAll(RELATIVE_IMPORT)].flatMap((match) => {
    const target = join(file, '..', match[2] ?? '');
    const owner = houseOf(target)?.folder ?? target.split('/', 1)[0] ?? '';
    if (allowed.includes(owner)) return [];
    const line = source.slice(0, match.index).split('\n').length;
    const others = house.mayImport.length ? ` and ${house.mayImport.join(', ')}` : '';
    return [`${file}:${line} imports ${target}, but ${house.folder} may import only itself${others}.`];
  });
}

function houseOf(path: string): House | undefined {
  return HOUSES.find(({ folder }) => path.startsWith(`${folder}/`));
}
