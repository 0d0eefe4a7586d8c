import { realpathSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '../../common/errorCode.ts';
import { makeOwnerOnlyFolder, writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';

const NAME_MAX = 64;
const NUMBERED_MAX = 9999;

/** "Form after Submit.png" is "form-after-submit.png"; nothing for a name of which nothing stays. */
export function captureFileName(name: string): string | undefined {
  const readable = name
    .toLowerCase()
    .replace(/\.png$/, '')
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, NAME_MAX);
  return readable === '' ? undefined : `${readable}.png`;
}

/** Answers where the picture lies. One of the same name is replaced; without a name it takes the first number that is free. */
export function writePicture(folder: string, name: string | undefined, png: Uint8Array): string {
  makeOwnerOnlyFolder(folder);
  // The crewmate can put a link where its folder was.
  if (realpathSync(folder) !== join(realpathSync(dirname(folder)), basename(folder))) {
    throw new Error('the evidence folder is a link, and nothing is written through it');
  }
  const file = name === undefined ? undefined : captureFileName(name);
  if (file !== undefined) {
    writeOwnerOnlyFile(join(folder, file), png);
    return join(folder, file);
  }
  for (let number = 1; number <= NUMBERED_MAX; number += 1) {
    const path = join(folder, `page-${number}.png`);
    try {
      writeFileSync(path, png, { flag: 'wx', mode: 0o600 });
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new Error('the evidence folder has no free picture name left');
}
