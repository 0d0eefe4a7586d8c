/*
 * Gathers the disk, clock, process and platform facts that a folder move works with into one
 * object, in which the caller's own entries are spread last and so replace the defaults given
 * here.
 */
import { statfs } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { outputOf } from '../processes/runProgram.ts';
import { copyTree } from './copyTree.ts';
import type { MoveDeps } from './folderMove.ts';

/** What a move has around it on this computer. */
export function moveDepsHere(
  own: Pick<MoveDeps, 'ownWorkRuns'> & Partial<MoveDeps>,
  platform = process.platform,
): MoveDeps {
  return {
    copy: copyTree,
    free: async (folder) => {
      const { bavail, bsize } = await statfs(folder);
      // Blocks open to ordinary users times the block size gives bytes: 1000 blocks of 4096 make
      // 4096000.
      return bavail * bsize;
    },
    clones: platform === 'darwin',
    platform,
    pid: process.pid,
    now: Date.now,
    programDir: fileURLToPath(new URL('../../..', import.meta.url)),
    claudeConfigDir: defaultClaudeConfigDir(process.env),
    settle: async (folder) => {
      await outputOf({ program: '/bin/sync', args: ['-f', folder], env: hostEnv() });
    },
    ...own,
  };
}
