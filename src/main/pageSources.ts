import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { join } from 'node:path';

/** A place in one of the window's scripts, as "https://…/main.js:1:2345". */
const SCRIPT_PLACE = /\bhttps?:[^\s()]*\/([\w-][\w.-]*\.js):(\d+):(\d+)/g;

/** A fault's words with each place in a built script as the place in its source, where the pages' maps tell it. */
export function withSources(words: string, pages: string): string {
  return words.replace(SCRIPT_PLACE, (place, script: string, line: string, column: string) => {
    const entry = mapOf(join(pages, 'window', `${script}.map`))?.findEntry(
      Number(line) - 1,
      Number(column) - 1,
    );
    if (!entry || !('originalSource' in entry)) return place;
    const source = entry.originalSource.replace(/^(?:\.\.\/)+/, '');
    return `${source}:${entry.originalLine + 1}:${entry.originalColumn + 1}`;
  });
}

const maps = new Map<string, SourceMap | undefined>();

/** A page may fail many times a second: each map is read once. */
function mapOf(path: string): SourceMap | undefined {
  if (!maps.has(path)) maps.set(path, readMap(path));
  return maps.get(path);
}

function readMap(path: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return undefined;
  }
}
