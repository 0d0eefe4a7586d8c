import { join } from 'node:path';

/**
 * Whose a part of the data folder is.
 *
 * - "record": the saved record. It goes along when the home moves to another computer, and each copy of the home holds it.
 * - "computer": this computer's own, such as its sign-ins and what runs on it. It stays when the record leaves.
 * - "remade": made again when it is missing, so it goes with nothing and can go at any time.
 */
export type DataOwner = 'record' | 'computer' | 'remade';

/** Everything that lies in the data folder by itself. Whoever keeps something there names it here first. */
export const DATA_FOLDER = {
  'steerwright.db': 'record',
  'steerwright.db-wal': 'record',
  'steerwright.db-journal': 'record',
  'steerwright.db-shm': 'remade',
  'saved-data-format.json': 'record',
  knowledge: 'record',
  attachments: 'record',
  overflow: 'record',
  steerwright: 'record',
  crewmates: 'record',
  /** Also holds links to projects that lie elsewhere on this computer. */
  fleet: 'record',
  'default-workspace': 'record',
  plugins: 'record',
  'plugins-staging': 'record',

  accounts: 'computer',
  auth: 'computer',
  forges: 'computer',
  /** The outside services that the captain connected, and the calls that wait for their click. */
  integrations: 'computer',
  decisions: 'computer',
  /** Sealed with a key that the system of this computer keeps. */
  secrets: 'computer',
  /** What a crewmate has not committed lies nowhere else. */
  worktrees: 'computer',
  'agent-programs': 'computer',
  'agent-runtime': 'computer',
  /** The heavy runs of the crew, and what was decided of them. */
  load: 'computer',
  /** Up to where the crew's conversations were looked through for repeated calls. */
  'completed-calls': 'remade',
  /** The jobs that outlived their tasks, with their files. */
  kept: 'computer',
  'saved-card-files': 'computer',
  'before-source-run': 'computer',
  'before-source-run.partial': 'remade',
  'retired-profile.json': 'computer',
  /** How far the move from the earlier edition's folder has come. */
  'folder-move.json': 'computer',
  'run.json': 'computer',
  'run-last-stop.json': 'computer',
  'run-stop.json': 'computer',
  'run-stop-for.json': 'computer',
  'open.lock': 'computer',
  SingletonLock: 'computer',
  launches: 'computer',
  /** Which window is open beside a command run, and when the captain last started the app in place of one. */
  'beside-window': 'remade',
  /** The paired devices, and the key by which they know this computer. */
  devices: 'computer',
  /** The browser profile with the sign-ins that the captain kept for tasks. */
  'kept-browser': 'computer',
  /** Which of the captain's sign-ins their tasks may use here, and which pages were open as the app quit. */
  'task-pages': 'computer',
  'word-profile.json': 'computer',
  'word-profile-2.json': 'computer',
  'word-profile-3.json': 'computer',
  dev: 'computer',
  /** The home that this computer's window shows, with the key that lets it in. */
  joined: 'computer',
  /** Which updates this computer's installation follows. Installers write it as well. */
  'update-channel.json': 'computer',
  'update-channel.json.tmp': 'remade',
  /** The last day on which this computer's installation was counted. */
  'active-marks.json': 'computer',
  /** The build that is about to take the app's place. */
  updates: 'remade',
  /** What this computer runs for another home, with all that belongs to it. */
  work: 'computer',

  /** The captain's own collector of usage; what its headers hold lies in Secrets. */
  'usage-connection.json': 'computer',
  /** When the app stopped answering on this computer, and how its clock's passes went. */
  'freezes.jsonl': 'computer',
  'clock-passes.jsonl': 'remade',

  /** What turns speech into words; fetched again where it is missing. */
  'speech-model': 'remade',
  browser: 'remade',
  'task-browsers': 'remade',
  'task-channel': 'remade',
  'crew-git': 'remade',
  'window-theme': 'remade',
  /** Where this computer's own windows and commands reach the app, new at each run. */
  'local-door': 'remade',
  'panel-builds': 'remade',
  'panels.log': 'remade',
  'worktree-pool': 'remade',
  'worktree-trash': 'remade',
} as const satisfies Readonly<Record<string, DataOwner>>;

export type DataName = keyof typeof DATA_FOLDER;

/** A place in the data folder. Naming it creates nothing. */
export function dataPath(userData: string, name: DataName, ...within: readonly string[]): string {
  return join(userData, name, ...within);
}
