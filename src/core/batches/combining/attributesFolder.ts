import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { removeAll } from '../../common/removeWhole.ts';
import { git, gitFields, gitRaw } from '../../git/gitProcess.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';

/** A folder in which git runs on the clone's history, and the variables that make it do so. */
export interface AttributesFolder {
  readonly dir: string;
  readonly env: ChildEnvironment;
}

const PLAIN_FILE = /^100(?:644|755) blob \S+\t(.+)$/;

/**
 * Git merges and compares by the attributes that lie in its work tree. Runs work in a folder that holds those of one
 * version and nothing else, so that nothing of the person's checkout has a say.
 */
export async function withAttributesOf<Result>(
  dir: string,
  version: string,
  work: (folder: AttributesFolder) => Promise<Result>,
): Promise<Result> {
  const repo = await git(dir, ['rev-parse', '--absolute-git-dir']);
  const folder = await mkdtemp(join(tmpdir(), 'ambrovex-batch-'));
  try {
    const entries = await gitFields(dir, ['ls-tree', '-r', '-z', '--full-tree', version]);
    for (const entry of entries) {
      const path = PLAIN_FILE.exec(entry)?.[1];
      // A tree that somebody forged can name a way out of the folder.
      if (path === undefined || !/(?:^|\/)\.gitattributes$/.test(path) || path.split('/').includes('..'))
        continue;
      const file = join(folder, path);
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, await gitRaw(dir, ['cat-file', 'blob', `${version}:${path}`]));
    }
    return await work({ dir: folder, env: { GIT_DIR: repo, GIT_WORK_TREE: folder } });
  } finally {
    await removeAll(folder);
  }
}
