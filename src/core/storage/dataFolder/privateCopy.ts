import { constants } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { hostEnv } from '../../processes/hostEnv.ts';
import { outputOf } from '../../processes/runProgram.ts';

/**
 * Copies a file so that later writes to either never reach the other. A disk that can clone takes
 * milliseconds for a gigabyte; any other copies it whole.
 */
export async function privateCopy(source: string, destination: string): Promise<void> {
  if (process.platform === 'darwin' && (await clonedByCp(source, destination))) return;
  await copyFile(source, destination, constants.COPYFILE_FICLONE);
}

/** Node's own copy doesn't clone on a Mac. */
async function clonedByCp(source: string, destination: string): Promise<boolean> {
  try {
    await outputOf({ program: '/bin/cp', args: ['-c', '--', source, destination], env: hostEnv() });
    return true;
  } catch {
    return false;
  }
}
