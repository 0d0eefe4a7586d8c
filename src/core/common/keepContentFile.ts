import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { unlessMissing } from './unlessMissing.ts';

/**
 * Makes a file hold exactly these bytes, readable to this account alone. One that does already is left as it is; any
 * other, also one that was damaged, is replaced whole.
 */
export async function keepContentFile(path: string, bytes: Uint8Array): Promise<void> {
  const kept = await unlessMissing(readFile(path));
  if (kept?.equals(bytes)) return;
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const beside = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(beside, 'wx', 0o600);
    try {
      await file.writeFile(bytes);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(beside, path);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}
