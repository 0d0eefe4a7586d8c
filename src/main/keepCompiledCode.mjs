import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Has Node.js keep the code that it compiles, and bring back what earlier starts compiled. What is kept runs unchecked: in
 * the folder for temporary files, where Node.js would keep it, others could put it. Of two calls in one process the first
 * alone counts, so whoever starts a part of the program calls this one.
 */
export function keepCompiledCode() {
  enableCompileCache(join(import.meta.dirname, '../../out/code'));
}
