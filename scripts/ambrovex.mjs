#!/usr/bin/env node
import { begin } from './begin.mjs';
import { undoBrokenOffMoves } from './cloneMove.mjs';

const words = process.argv.slice(2);
const command = words.find((word) => !word.startsWith('-'));
const opensWindow = !['link', 'reset', 'run', 'start-at-boot', 'status', 'work'].includes(command ?? '');
// The servers of panels run without a window too, and import modules that are built with the pages.
const PAGES = 'scripts/buildPages.ts';
if (words[0] === '--prepare') {
  // An older version asks for this, to see whether this one can be built.
  await begin(PAGES, []);
} else if (opensWindow || command === 'run') {
  undoBrokenOffMoves();
  const browser = opensWindow ? ['scripts/browser.ts'] : [];
  await begin('src/main/start.mjs', words, [
    'scripts/starter.ts',
    ...browser,
    PAGES,
    'scripts/starterSession.ts',
  ]);
} else if (command === 'work') {
  // It has no updates of its own, but an update of another app here must not change the files that it runs from.
  undoBrokenOffMoves();
  await begin('src/main/start.mjs', words, ['scripts/starter.ts']);
} else {
  await begin('src/main/start.mjs', words);
}
