import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  updateInstallFailed,
  updatePackageNoDialog,
  updatePackageNotCopied,
  updatePackageNotNewer,
  updatePackageNotReleased,
  updatePasswordRefused,
} from '../../shared/i18n/messages.ts';
import type { ReleaseSource } from '../../shared/records/releaseSource.ts';
import { orAborted } from '../common/orAborted.ts';
import type { PackageInstaller, RefusedInstall } from '../host.ts';
import { downloadBuild, updatesIn } from './downloadBuild.ts';
import { feedWay } from './releases/feedWay.ts';
import { offeredBuild } from './releases/offeredBuild.ts';
import { UpdateProblem, type UpdateWay } from './updateWay.ts';

export interface PackageFacts {
  readonly version: string;
  readonly source: ReleaseSource;
  readonly userDataDir: string;
  readonly installer: PackageInstaller;
}

/** Names the version that ended for its successor to be installed. */
const LEFT_FILE = 'left';

/** The Linux package: the system's own installer replaces it, once it knows who asks. */
export function packageWay({ version, source, userDataDir, installer }: PackageFacts): UpdateWay {
  const feed = feedWay(version, source);
  const failed = takeFailure(userDataDir, version);
  const drop = () => rm(updatesIn(userDataDir), { recursive: true, force: true });
  const buildOf = (latest: string | null) => offeredBuild(source, latest, ['linux', process.arch, 'deb']);
  return {
    ...feed,
    read: async (channel) => {
      const reading = await feed.read(channel);
      // Whoever typed the command themselves leaves its package behind.
      if (!reading.updateAvailable) await drop();
      if (!reading.updateAvailable || !(await buildOf(reading.latestVersion))) return reading;
      return {
        ...reading,
        install: { asksPassword: true, restarts: true },
        ...(failed && { problem: updateInstallFailed }),
      };
    },
    prepare: async (offered, preparation) => {
      const build = await buildOf(offered.latestVersion);
      if (!build) throw new Error(`The feed has no package of ${offered.latestVersion} any more.`);
      const file = await downloadBuild(build, userDataDir, preparation);
      const asking = installer.ask(file);
      const answer = await orAborted(asking, preparation.signal).catch(async (reason) => {
        // The system may still ask for the password, and nothing comes of that.
        void asking.then((late) => late.ok && late.withdraw());
        await drop();
        throw reason;
      });
      if (!answer.ok) {
        // Whoever types the command needs the file.
        if (answer.reason !== 'no-dialog') await drop();
        throw new UpdateProblem(refusalWords(answer.reason, installer.command(file)));
      }
      return {
        replace: async () => {
          writeFileSync(join(updatesIn(userDataDir), LEFT_FILE), version);
          answer.install();
        },
        drop: async () => {
          answer.withdraw();
          await drop();
        },
      };
    },
  };
}

function refusalWords(reason: RefusedInstall['reason'], command: string): () => string {
  switch (reason) {
    case 'declined':
      return updatePasswordRefused;
    case 'no-dialog':
      return () => updatePackageNoDialog({ command });
    case 'not-newer':
      return updatePackageNotNewer;
    case 'not-copied':
      return updatePackageNotCopied;
    case 'unreadable':
    case 'not-released':
      return updatePackageNotReleased;
  }
}

/** Whether the installation for which this version last ended came to nothing. What it had fetched goes either way. */
function takeFailure(userDataDir: string, version: string): boolean {
  try {
    const left = readFileSync(join(updatesIn(userDataDir), LEFT_FILE), 'utf8');
    rmSync(updatesIn(userDataDir), { recursive: true, force: true });
    return left === version;
  } catch {
    return false;
  }
}
