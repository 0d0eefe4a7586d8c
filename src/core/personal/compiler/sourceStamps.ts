import { stat } from 'node:fs/promises';

/** Files and folders by their paths, each with how it stood as it was read. */
export type SourceStamps = Map<string, string>;

/** Notes how a file or folder stands, before it is read: what changes meanwhile counts as changed. */
export async function noteStamp(stamps: SourceStamps, path: string): Promise<void> {
  stamps.set(path, await stampOf(path));
}

/** Whether each of them still stands as it did. A file that came anew shows in its folder. */
export async function stillStand(stamps: SourceStamps): Promise<boolean> {
  const same = await Promise.all([...stamps].map(async ([path, stamp]) => (await stampOf(path)) === stamp));
  return same.every(Boolean);
}

async function stampOf(path: string): Promise<string> {
  try {
    const { ino, size, mtimeNs, ctimeNs } = await stat(path, { bigint: true });
    return [ino, size, mtimeNs, ctimeNs].join();
  } catch {
    return 'missing';
  }
}
