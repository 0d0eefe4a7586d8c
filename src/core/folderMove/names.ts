import { DATA_FOLDER, type DataName } from '../common/dataFolder.ts';
import { MOVE_RECORD } from './dueMove.ts';

/** Which releases a copy takes. A new installation writes it before the app's first start, and its word counts. */
export const CHANNEL_MARKER = 'update-channel.json' satisfies DataName;

/** The boxes that tell a person why a start was refused, which may be open while a folder moves. */
export function isWordState(name: string): boolean {
  return name.startsWith('word-profile-') || name === 'word-profile.json';
}

/** What a run notes of itself, and what is nobody's work. It never counts as saved work. */
export const NOT_SAVED_WORK: ReadonlySet<string> = new Set([
  ...Object.entries(DATA_FOLDER).flatMap(([name, owner]) => (owner === 'remade' ? name : [])),
  ...([
    'open.lock',
    'SingletonLock',
    'launches',
    'run.json',
    'run-last-stop.json',
    'run-stop.json',
    'run-stop-for.json',
    'retired-profile.json',
    MOVE_RECORD,
  ] satisfies readonly DataName[]),
]);

/** The earlier edition's folder was its window engine's profile as well, which is of no use to a browser. */
export const LEFT_BEHIND: ReadonlySet<string> = new Set([
  ...['SingletonCookie', 'SingletonSocket', 'lockfile', 'DevToolsActivePort', 'Crashpad', 'Crash Reports'],
  ...['Cache', 'Code Cache', 'GPUCache', 'DawnCache', 'DawnGraphiteCache', 'DawnWebGPUCache'],
  ...['GrShaderCache', 'GraphiteDawnCache', 'ShaderCache', 'component_crx_cache', 'extensions_crx_cache'],
  ...['Cookies', 'Cookies-journal', 'Network', 'Network Persistent State', 'TransportSecurity'],
  ...['Trust Tokens', 'Trust Tokens-journal', 'Local State', 'Preferences', 'Dictionaries'],
  ...['Local Storage', 'Session Storage', 'IndexedDB', 'WebStorage', 'Service Worker', 'blob_storage'],
  ...['databases', 'File System', 'shared_proto_db', 'SharedStorage', 'SharedStorage-wal'],
  ...['Shared Dictionary', 'VideoDecodeStats', 'Partitions', 'DIPS', 'DIPS-wal', 'DIPS-journal'],
  ...['QuotaManager', 'QuotaManager-journal'],
]);

/** Whether the top of a data folder holds something that a move neither carries over nor has to keep. */
export function staysBehind(name: string): boolean {
  return NOT_SAVED_WORK.has(name) || LEFT_BEHIND.has(name);
}

/** Whether something there is a person's work. */
export function isSavedWork(name: string): boolean {
  return name !== CHANNEL_MARKER && !isWordState(name) && !staysBehind(name);
}
