import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { catalogFiles } from './catalogModule.ts';
import { readMessages } from './sources.ts';

const CATALOG = join(import.meta.dirname, '../../src/shared/i18n');
export const SOURCES = join(CATALOG, 'sources');

/**
 * Brings the generated catalog up to date with its sources and answers whether anything changed. Several processes
 * may do so at once: each file is put in place whole.
 */
export function makeCatalog(sources: string = SOURCES, output: string = join(CATALOG, 'generated')): boolean {
  const files = Object.entries(catalogFiles(readMessages(sources)));
  const stale = files.filter(([name, content]) => readIfThere(join(output, name)) !== content);
  mkdirSync(output, { recursive: true });
  for (const [name, content] of stale) putInPlace(join(output, name), content);
  return stale.length > 0;
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
}

function putInPlace(path: string, content: string): void {
  const draft = `${path}.${process.pid}`;
  try {
    writeFileSync(draft, content);
    renameSync(draft, path);
  } finally {
    rmSync(draft, { force: true });
  }
}
