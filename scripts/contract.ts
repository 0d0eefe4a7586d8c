// Writes the contract as JSON Schema, for clients that have no schema library of ours.
// node scripts/contract.ts [file]: without a file, out/contract.json.

import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { publishedContract } from '../src/shared/contract/publishedContract.ts';

const file = process.argv[2] ?? join(import.meta.dirname, '../out/contract.json');
mkdirSync(dirname(file), { recursive: true });
writeFileSync(file, `${JSON.stringify(publishedContract(), null, 2)}\n`);
console.log(file);
