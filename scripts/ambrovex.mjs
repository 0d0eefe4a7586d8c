#!/usr/bin/env node
import { begin } from './begin.mjs';

const words = process.argv.slice(2);
const command = words.find((word) => !word.startsWith('-'));
const opensWindow = !['link', 'run', 'status', 'work'].includes(command ?? '');
await begin('src/main/start.mjs', words, opensWindow ? ['scripts/browser.ts', 'scripts/buildPages.ts'] : []);
