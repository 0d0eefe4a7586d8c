import { accessSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The first program of a name in these folders. On Windows a script would have to run through a shell, so only the
 * program itself counts there.
 */
export function programIn(folders: readonly string[], name: string): string | undefined {
  const file = process.platform === 'win32' ? `${name}.exe` : name;
  return folders.map((folder) => folder && join(folder, file)).find((path) => path !== '' && isProgram(path));
}

export function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
