#!/usr/bin/env node
import { begin } from './begin.mjs';

const words = process.argv.slice(2);
const opensWindow = words.every((word) => word.startsWith('-'));
await begin('src/main/start.mjs', words, opensWindow ? ['scripts/browser.ts', 'scripts/buildPages.ts'] : []);
