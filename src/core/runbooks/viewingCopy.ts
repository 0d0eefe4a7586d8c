import { chmodSync, cpSync, lstatSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

/** A copy of a runbook to look at, which nobody can take for the runbook itself: nothing in it can be changed. */
export function viewingCopy(folder: string): string {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() && !entry.isDirectory()) {
      throw new Error('A built-in runbook must contain plain files.');
    }
  }
  const copy = join(mkdtempSync(join(tmpdir(), 'ambrovex-runbook-')), basename(folder));
  cpSync(folder, copy, { recursive: true });
  makeReadOnly(copy);
  return copy;
}

function makeReadOnly(path: string): void {
  const isFolder = lstatSync(path).isDirectory();
  if (isFolder) for (const name of readdirSync(path)) makeReadOnly(join(path, name));
  chmodSync(path, isFolder ? 0o555 : 0o444);
}
