// Where the program begins. As plain JavaScript it can bring back what Node.js kept of earlier starts before any
// TypeScript is read: a start that finds everything kept doesn't even load what strips types.

import { keepCompiledCode } from './keepCompiledCode.mjs';

keepCompiledCode();
await import('./index.ts');
