// The map of ARCHITECTURE.md as `npm run check` holds it: which folder may import from which.

import { circles, type ImportGraph, type Lead } from './importGraph.ts';

interface House {
  readonly folder: string;
  /** The other folders its modules may import from; a folder inside one of these can be a house of its own. */
  readonly mayImport: readonly string[];
}

/** The part of the web-view layer that runs in pages. */
const WEBVIEW_PAGE = 'src/main/webview/page';

/** The rooms of the window's pages, from the ground up. */
const PAGE_ROOMS = [
  'common',
  'design',
  'focus',
  'frameRealm',
  'attachments',
  'state',
  'reads',
  'voice',
  'character',
  'ambient',
  'notices',
  'keys',
  'composer',
  'settingRows',
  'accounts',
  'taskFacts',
  'knowledge',
  'cards',
  'records',
  'crew',
  'panels',
  'conversation',
  'crewmate',
  'taskBrowser',
  'lastTurn',
  'stage',
  'commands',
  'search',
  'settings',
  'firstRun',
  'app',
  'main',
  'stageGallery',
  'panelGallery',
];

/** A house comes before the one it stands in. Folders that aren't named may import anything. */
const HOUSES: readonly House[] = [
  { folder: 'src/shared', mayImport: [] },
  { folder: 'src/core', mayImport: ['src/shared'] },
  { folder: WEBVIEW_PAGE, mayImport: ['src/shared'] },
  { folder: 'src/main/webview', mayImport: ['src/shared', WEBVIEW_PAGE] },
  { folder: 'src/main', mayImport: ['src/core', 'src/shared', 'src/main/webview', 'src/axi'] },
  // Commands in the tasks' shells, each bundled into one file.
  { folder: 'src/axi', mayImport: ['src/shared'] },
  { folder: 'src/preload', mayImport: ['src/shared', WEBVIEW_PAGE] },
  // Of a panel the window reads the manifest; its code runs in a frame.
  { folder: 'src/renderer', mayImport: ['src/shared', WEBVIEW_PAGE, 'src/panels'] },
  { folder: 'src/panels', mayImport: [] },
];

/**
 * The rooms of a house in rows, from the ground up: each imports from its own row and from those before it. A room is a
 * folder, or a file beside the folders.
 */
const ROWS: Readonly<Record<string, readonly (readonly string[])[]>> = {
  'src/core': [
    // The ground.
    ['actor', 'events', 'host', 'common', 'clock', 'dispatcher', 'media', 'processes', 'attachments'],
    // What every session shares.
    ['session', 'tools', 'jobs', 'wakes'],
    // Runs on any computer, without the saved record.
    [
      ...['pi', 'claude', 'accounts', 'models', 'git', 'quota', 'workspace', 'forge', 'browser'],
      ...['axi', 'connection', 'helper', 'running'],
    ],
    // The saved record.
    ['storage', 'recordReads', 'sql'],
    // The home's subjects.
    [
      ...['tasks', 'board', 'cards', 'conversation', 'activity', 'preferences', 'firstRun', 'windows'],
      ...['projects', 'routing', 'decisions', 'knowledge', 'runbooks', 'personal'],
      ...['panels', 'plugins', 'integrations', 'secrets'],
      ...['devices', 'computers', 'files', 'placed', 'standby', 'homeMove', 'privacy'],
      ...['update', 'folderMove', 'reset', 'releaseNotes', 'selfSource'],
      ...['freeze', 'observe', 'usageReport', 'sharing'],
    ],
    // Who acts.
    ['steerwright', 'crew', 'settling', 'outside', 'batches', 'automations', 'programs'],
    // What joins it all.
    ['fanOuts', 'agentAreas', 'services', 'wiring', 'index'],
  ],
  'src/renderer/src': PAGE_ROOMS.map((room) => [room]),
};

/** Files that put rooms together may import from every room of their house. */
const JOINS_ROOMS =
  /^src\/core\/(?:dispatcher\/|fanOuts\.|agentAreas\.|services\.|wiring\.|.+\/create[A-Z]\w*\.ts$)/;
/** So may a room's `start….ts`, but only beside the `create….ts` of its name: other things start as well. */
const STARTS_ROOM = /^(src\/core\/.+\/)start([A-Z]\w*\.ts)$/;

/** One sentence for each import that the map doesn't allow, and for each room that it lacks. Tests may import anything. */
export function breaches(graph: ImportGraph): readonly string[] {
  const modules = new Map([...graph].filter(([file]) => !file.endsWith('.test.ts')));
  return [
    ...new Set([...modules.keys()].flatMap((file) => missingRow(file) ?? [])),
    ...[...modules].flatMap(([file, leads]) => {
      const isJoining = joinsRooms(file, modules);
      return leads
        .filter(({ kind }) => kind !== 'path')
        .flatMap((lead) => betweenHouses(file, lead) ?? (isJoining ? [] : betweenRooms(file, lead)) ?? []);
    }),
    ...inCircles(modules),
  ];
}

function joinsRooms(file: string, modules: ImportGraph): boolean {
  const [, folder, area] = STARTS_ROOM.exec(file) ?? [];
  return JOINS_ROOMS.test(file) || (folder !== undefined && modules.has(`${folder}create${area}`));
}

function missingRow(file: string): string | undefined {
  const room = roomOf(file);
  if (!room || room.row >= 0 || !/\.(?:ts|tsx|css)$/.test(file) || file.endsWith('.d.ts')) return;
  return room.path === file
    ? `${file} stands in no room: move it into one of those that scripts/walls.ts names for ${room.house}.`
    : `${room.path} has no place on the map: add '${room.name}' to a row of ${room.house} in scripts/walls.ts, and to ARCHITECTURE.md.`;
}

function betweenHouses(file: string, { target, line }: Lead): string | undefined {
  const house = houseOf(file);
  if (!house) return;
  const owner = houseOf(target)?.folder ?? target.split('/', 1)[0] ?? '';
  if ([house.folder, ...house.mayImport].includes(owner)) return;
  const others = house.mayImport.length ? ` and ${house.mayImport.join(', ')}` : '';
  return `${file}:${line} imports ${target}, but ${house.folder} may import only itself${others}.`;
}

function betweenRooms(file: string, { target, line }: Lead): string | undefined {
  const [room, other] = [roomOf(file), roomOf(target)];
  if (room?.house !== other?.house || !room || !other || room.row >= other.row || room.row < 0) return;
  return `${file}:${line} imports ${target}, but ${other.path} stands below ${room.path} on the map in scripts/walls.ts.`;
}

/** Rooms of one row may use each other, but not both ways; neither may two modules. */
function inCircles(modules: ImportGraph): readonly string[] {
  const betweenModules = new Map<string, Set<string>>();
  const rooms = new Map<string, Set<string>>();
  for (const [file, leads] of modules) {
    const values = leads.filter(({ kind }) => kind === 'value').map(({ target }) => target);
    betweenModules.set(file, new Set(values));
    const room = roomOf(file)?.path;
    if (!room || joinsRooms(file, modules)) continue;
    const others = rooms.get(room) ?? new Set();
    for (const target of values) {
      const other = roomOf(target)?.path;
      if (other && other !== room) others.add(other);
    }
    rooms.set(room, others);
  }
  return [...circles(betweenModules), ...circles(rooms)].map(
    (circle) => `Imports run in a circle: ${circle.join(' → ')}.`,
  );
}

function houseOf(path: string): House | undefined {
  return HOUSES.find(({ folder }) => path.startsWith(`${folder}/`));
}

function roomOf(path: string) {
  const house = Object.keys(ROWS).find((folder) => path.startsWith(`${folder}/`));
  if (!house) return;
  const [first = ''] = path.slice(house.length + 1).split('/');
  const name = first.replace(/\.\w+$/, '');
  const row = ROWS[house]?.findIndex((rooms) => rooms.includes(name)) ?? -1;
  return { house, name, row, path: `${house}/${first}` };
}
