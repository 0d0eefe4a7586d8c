// Waits for the app on Windows.

import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  updateHandOverChannelLost,
  updateHandOverNoChannel,
  updateHandOverRefused,
} from '../../shared/i18n/messages.ts';
import type { ReleaseSource } from '../../shared/records/releaseSource.ts';
import { dataPath } from '../common/dataFolder.ts';
import { resolveUpdateChannel, saveUpdateChannel, UPDATE_CHANNEL_MARKER } from './channelMarker.ts';
import { downloadBuild, updatesIn } from './downloadBuild.ts';
import { feedWay } from './releases/feedWay.ts';
import { offeredBuild } from './releases/offeredBuild.ts';
import { UpdateProblem, type UpdateWay } from './updateWay.ts';
import { windowsHandOverScript } from './windowsHandOver.ts';

export interface WindowsFacts {
  readonly version: string;
  readonly source: ReleaseSource;
  readonly userDataDir: string;
  readonly executable: string;
  /** The folder that this copy was opened on, where its command line named one. */
  readonly openedOn?: string | undefined;
  /** Starts the script in a process that outlives the app; false when that was refused. */
  readonly handOver: (script: string) => Promise<boolean>;
}

/**
 * Lies in the same folder as the downloaded installer, so `drop` removes it as well.
 */
const RESULT_FILE = 'hand-over.json';

/** On Windows a small script installs the next version, once the app has ended, and starts it. */
export function windowsWay(facts: WindowsFacts): UpdateWay {
  const { version, source, userDataDir, executable, openedOn, handOver } = facts;
  const feed = feedWay(version, source);
  const buildOf = (latest: string | null) => offeredBuild(source, latest, ['windows', 'x64', 'exe']);
  const drop = () => rm(updatesIn(userDataDir), { recursive: true, force: true });
  return {
    ...feed,
    // Stands after the spread, so it takes the place of the feed's own `read` and calls that one
    // inside. An installer is looked up only when an update is available; without one, the reading
    // goes on just as the feed gave it.
    read: async (channel) => {
      const reading = await feed.read(channel);
      const hasBuild = reading.updateAvailable && (await buildOf(reading.latestVersion));
      return hasBuild ? { ...reading, install: { asksPassword: false, restarts: true } } : reading;
    },
    prepare: async ({ latestVersion }, preparation) => {
      // Looked up anew, because the reading that was offered may be an hour old or more and the
      // feed may have changed since.
      const build = await buildOf(latestVersion);
      if (!build || !latestVersion)
        throw new Error('The feed has no installer of the offered version any more.');
      const installer = await downloadBuild(build, userDataDir, preparation);
      return {
        replace: async () => {
          // The marker is rewritten before the script is made, because the script carries the
          // earlier text and puts it back itself when the installer ends with a code other than 0.
          const file = dataPath(userDataDir, UPDATE_CHANNEL_MARKER);
          const earlier = recordChannel(userDataDir, file, version);
          const script = windowsHandOverScript({
            ...{ pid: process.pid, installer, executable, dataDir: openedOn, page: source.releasesUrl },
            resultFile: join(updatesIn(userDataDir), RESULT_FILE),
            result: { from: version, to: latestVersion },
            marker: { file, earlier },
          });
          // From here the script waits for this process to end, so the caller has to end the app
          // next.
          if (await handOver(script)) return;
          // Nobody will run the script now, so the marker is put back here. The person reads the
          // longer message only when that fails too.
          throw new UpdateProblem(putBack(file, earlier) ? updateHandOverRefused : refusedAndLost);
        },
        drop,
      };
    },
  };
}

/** Has the new version follow this copy's channel, and answers the marker's text before that. */
function recordChannel(userDataDir: string, file: string, version: string): string | null {
  // The earlier text has to be read before the save overwrites it. A failure in either step
  // rejects `replace` before anything was handed over, so the app goes on.
  try {
    const earlier = textOf(file);
    saveUpdateChannel(userDataDir, resolveUpdateChannel(userDataDir, version));
    return earlier;
  } catch (cause) {
    throw new UpdateProblem(updateHandOverNoChannel, { cause });
  }
}

function textOf(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    // Only a missing file counts as null. If another read error did too, `putBack` would later
    // delete a marker that exists.
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return null;
    throw error;
  }
}

/**
 * Null means there was no marker before, so undoing the change is removing the file; `force` keeps
 * a file that is already gone from counting as a failure.
 */
function putBack(file: string, earlier: string | null): boolean {
  try {
    if (earlier === null) rmSync(file, { force: true });
    else writeFileSync(file, earlier);
    return true;
  } catch {
    // Answers false instead of throwing, so that the refusal itself still reaches the person, with
    // the lost channel added to it.
    return false;
  }
}

const refusedAndLost = () => `${updateHandOverRefused()} ${updateHandOverChannelLost()}`;
