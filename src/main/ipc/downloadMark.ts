/*
 * Marks a file by the means of its platform: a named stream on Windows, an extended attribute on
 * macOS.
 */
import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { hostEnv } from '../../core/processes/hostEnv.ts';

/** Gives a saved file the system's mark of something that came from elsewhere. Linux has none. */
export async function markDownload(
  path: string,
  platform: NodeJS.Platform = process.platform,
  now: () => number = Date.now,
): Promise<void> {
  if (platform === 'win32') {
    // On NTFS the colon names a second stream of the same file, so the file's own content stays as
    // it is.
    await writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
  } else if (platform === 'darwin') {
    await runXattr(quarantineWords(path, now()));
  }
}

export function quarantineWords(path: string, now: number): readonly string[] {
  // Whole seconds in hexadecimal: 1,000,000 ms become 1,000 s, written 3e8.
  const time = Math.floor(now / 1_000).toString(16);
  return ['-w', 'com.apple.quarantine', `0081;${time};Ambrovex;`, path];
}

function runXattr(words: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile('/usr/bin/xattr', words, { env: hostEnv() }, (error) => (error ? reject(error) : resolve()));
  });
}
