import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { catalogFiles } from './catalogModule.ts';
import { readMessages } from './sources.ts';

const GENERATOR = import.meta.dirname;
const CATALOG = join(GENERATOR, '../../src/shared/i18n');
export const SOURCES = join(CATALOG, 'sources');
const CATALOG_FILES = Object.keys(catalogFiles([]));

/**
 * Brings the generated catalog up to date with its sources and answers whether it had to. Several processes may do
 * so at once: each file is put in place whole, and names what it was made from.
 */
export function makeCatalog(sources: string = SOURCES, output: string = join(CATALOG, 'generated')): boolean {
  const origin = `// Made by scripts/messages.ts from ${digestOf(sources)}; changes here are lost.\n`;
  if (CATALOG_FILES.every((name) => startsWith(join(output, name), origin))) return false;
  mkdirSync(output, { recursive: true });
  for (const [name, text] of Object.entries(catalogFiles(readMessages(sources)))) {
    putInPlace(join(output, name), origin + text);
  }
  return true;
}

/** Stands for the sources and for the code that makes the catalog from them. */
function digestOf(sources: string): string {
  const messages = readdirSync(sources, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.json'))
    .map((path) => join(sources, path));
  const code = readdirSync(GENERATOR).map((name) => join(GENERATOR, name));
  const hash = createHash('sha256');
  for (const path of [...messages, ...code, join(CATALOG, 'catalogLanguages.ts')].sort()) {
    hash.update(`${path}\0`).update(readFileSync(path)).update('\0');
  }
  return hash.digest('hex');
}

function startsWith(path: string, opening: string): boolean {
  return existsSync(path) && readFileSync(path).subarray(0, opening.length).equals(Buffer.from(opening));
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
