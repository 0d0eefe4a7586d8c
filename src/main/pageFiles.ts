import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { parseUrl } from '../shared/common/parseUrl.ts';
import type { AddressAnswer } from './webview/webview.ts';

/** Where the pages and their script lie as built. */
export const PAGES_FOLDER = join(import.meta.dirname, '../../out/pages');
export const WINDOW_PAGE = 'app-page://window/index.html';
export const WINDOW_SCRIPT = 'app-page://window/main.js';

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
};
/** Names of files and folders, none of which leads upwards. */
const PLAIN_PATH = /^(?:\/[\w-][\w.-]*)+$/;

/** The file of a page, or null for an address that is none. */
export async function servePageFile(folder: string, address: string): Promise<AddressAnswer | null> {
  const { hostname, pathname } = parseUrl(address) ?? { hostname: '', pathname: '' };
  const type = CONTENT_TYPES[extname(pathname)];
  if (type === undefined || !PLAIN_PATH.test(`/${hostname}${pathname}`)) return null;
  const body = await readFile(join(folder, hostname, pathname)).catch(() => null);
  return body && { headers: { 'content-type': type }, body };
}
