// Where the program begins. As plain JavaScript it can bring back what Node.js kept of earlier starts before any
// TypeScript is read: a start that finds everything kept doesn't even load what strips types.

import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// What is kept runs unchecked: in the folder for temporary files, where Node.js would keep it, others could put it.
enableCompileCache(join(import.meta.dirname, '../../out/code'));
await import('./index.ts');
