import { readFileSync } from 'node:fs';
import type { HostApp, HostWatchdog } from '../core/host.ts';
import type { BuildFlavor } from '../shared/codeNames.ts';
import type { ReleaseSource } from '../shared/records/releaseSource.ts';
import type { BuildSharing } from '../shared/records/sharing.ts';
import type { StarterSession } from '../shared/records/starterSession.ts';
import type { SpeechModelPins } from '../shared/records/voice.ts';
import { LAUNCHER } from './installed/places.ts';
import {
  appDataFolder,
  chooseUserDataDir,
  type DataFolderChoice,
  sourceRunIsolated,
} from './launch/dataFolder.ts';
import { starterSession } from './starter.ts';

/** What this process was started as. */
export interface Program {
  /** Everything behind the program's own path; without packaging the first is the program's entry. */
  readonly args: readonly string[];
  /** What starts this copy again, with `args` behind it. */
  readonly path: string;
  readonly version: string;
  /** The commit that runs; absent where its files can differ from every one. */
  readonly commit?: string | undefined;
  /** An installed build, not a run from source. */
  readonly packaged: boolean;
  readonly flavor: BuildFlavor;
  readonly sharing?: BuildSharing | undefined;
  readonly speechModel?: SpeechModelPins | undefined;
  readonly releases?: ReleaseSource | undefined;
  readonly starter?: StarterSession | undefined;
  /** Absent in builds that don't record when they stop answering, and where no app runs. */
  readonly watchdog?: HostWatchdog | undefined;
}

/** What a start reads of the app's own manifest. */
interface Manifest {
  readonly version: string;
  /** Written by packaging. */
  readonly commit?: string;
  /** Written by packaging alone: a clone has none, and works on the installed app's data. */
  readonly flavor?: BuildFlavor;
  readonly sharing?: BuildSharing;
  readonly speechModel?: SpeechModelPins;
  readonly releases?: ReleaseSource;
}

/** `root` is the app's own folder. */
export function thisProgram(root = new URL('../../', import.meta.url)): Program {
  const manifest: Manifest = JSON.parse(readFileSync(new URL('package.json', root), 'utf8'));
  const packaged = manifest.flavor !== undefined;
  const starter = packaged ? undefined : starterSession();
  return {
    ...(packaged
      ? { args: process.argv.slice(2), path: LAUNCHER }
      : { args: process.argv.slice(1), path: process.execPath }),
    version: manifest.version,
    // Edited files are no commit's.
    commit: manifest.commit ?? (starter?.edited ? undefined : starter?.commit),
    starter,
    packaged,
    flavor: manifest.flavor ?? 'release',
    sharing: manifest.sharing,
    speechModel: manifest.speechModel,
    releases: manifest.releases,
  };
}

/** The data folder of this start. */
export function dataFolderOf({ args, packaged, flavor }: Program): DataFolderChoice {
  const { env, platform } = process;
  return chooseUserDataDir({ args, packaged, flavor, env, appData: appDataFolder(platform, env) });
}

/** What the core is told of this program and its data folder. */
export function hostApp(program: Program) {
  const { version, commit, packaged, flavor, sharing, releases, starter } = program;
  const { kind, dir } = dataFolderOf(program);
  const sourceOnOwnData = !packaged && !sourceRunIsolated(process.env, kind === 'switch');
  return {
    ...{ version, commit, packaged, flavor, sharing, releases, starter, sourceOnOwnData },
    userDataDir: dir,
  } satisfies Partial<HostApp>;
}
