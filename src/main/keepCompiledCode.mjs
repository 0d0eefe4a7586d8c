import { readFileSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * Has Node.js keep the code that it compiles, and bring back what earlier starts compiled. What is kept runs unchecked: in
 * the folder for temporary files, where Node.js would keep it, others could put it. Of two calls in one process the first
 * alone counts, so whoever starts a part of the program calls this one.
 */
export function keepCompiledCode() {
  const program = join(import.meta.dirname, '../..');
  // Only root writes where the installed app lies, so each person keeps their own.
  const isInstalled = 'flavor' in JSON.parse(readFileSync(join(program, 'package.json'), 'utf8'));
  const own = process.env.XDG_CACHE_HOME || join(homedir(), '.cache');
  enableCompileCache(isInstalled ? join(own, 'ambrovex/code') : join(program, 'out/code'));
}
