#!/usr/bin/env node
import { begin } from './begin.mjs';

const words = process.argv.slice(2);
const command = words.find((word) => !word.startsWith('-'));
const opensWindow = !['link', 'run', 'start-at-boot', 'status', 'work'].includes(command ?? '');
// The servers of panels run without a window too, and import modules that are built with the pages.
const pages = opensWindow || command === 'run' ? ['scripts/buildPages.ts'] : [];
await begin('src/main/start.mjs', words, [...(opensWindow ? ['scripts/browser.ts'] : []), ...pages]);
