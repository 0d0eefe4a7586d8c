import { constants } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import { extname, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { pathWithin, wayInto } from '../../common/pathWithin.ts';

/** A project's folder, served to the browser of one task. */
export interface ProjectServer {
  readonly folder: string;
  readonly origin: string;
  close(): Promise<void>;
}

/** A pipe in a file's place holds nobody up, and a link put there after the path was looked at is not followed. */
const OPENING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOFOLLOW ?? 0);

const PAGE_PATH_MAX = 400;

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.md': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

/**
 * Serves the files of a project's folder on a port of its own. It answers nobody who came by another name than its own, and
 * neither hidden files nor what a link leads to outside.
 */
export async function serveProject(folder: string): Promise<ProjectServer> {
  const home = await realpath(folder);
  let host = '';
  const server = createServer(({ method, headers, url = '/' }, response) => {
    const isRead = method === 'GET' || method === 'HEAD';
    if (headers.host !== host) return refuse(response, 421);
    if (!isRead) return refuse(response, 405);
    send(home, url, response, method === 'HEAD').catch(() => refuse(response, 404));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const address = server.address();
  if (typeof address !== 'object' || !address) throw new Error('The folder got no port.');
  host = `127.0.0.1:${address.port}`;
  return {
    folder,
    origin: `http://${host}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

async function send(home: string, url: string, response: ServerResponse, isHead: boolean): Promise<void> {
  const path = decodeURIComponent(new URL(url, 'http://project').pathname).slice(1);
  const place = await servedFile(home, path);
  if (place === undefined) return refuse(response, 404);
  const file = await open(place, OPENING);
  try {
    const found = await file.stat();
    if (!found.isFile()) return refuse(response, 404);
    response.writeHead(200, {
      'Content-Type': TYPES[extname(place).toLowerCase()] ?? 'application/octet-stream',
      'Content-Length': found.size,
      'Cache-Control': 'no-store',
      'X-Content-Type-Options': 'nosniff',
    });
    if (isHead || found.size === 0) response.end();
    else await pipeline(file.createReadStream({ end: found.size - 1, autoClose: false }), response);
  } finally {
    await file.close();
  }
}

/** Where a path within a project's folder leads; nothing where that is hidden, or outside. Rejects without such a file. */
async function servedFile(home: string, path: string): Promise<string | undefined> {
  const place = await pathWithin(home, path);
  const way = place === undefined ? undefined : wayInto(await realpath(home), place);
  const isHidden =
    way === undefined || [...way.split(sep), ...path.split('/')].some((name) => name.startsWith('.'));
  return isHidden ? undefined : place;
}

/** Whether a crewmate may name a path as a page of its project: one that leads down from the folder to an HTML file. */
export function isPagePath(path: string): boolean {
  const names = path.split('/');
  return (
    path.length <= PAGE_PATH_MAX &&
    /\.html?$/i.test(path) &&
    !/[\\\0:?#%]/.test(path) &&
    names.every((name) => name !== '' && !name.startsWith('.'))
  );
}

/** Whether a project has that page now. */
export async function hasProjectPage(folder: string, path: string): Promise<boolean> {
  try {
    const place = isPagePath(path) ? await servedFile(folder, path) : undefined;
    return place !== undefined && (await stat(place)).isFile();
  } catch {
    return false;
  }
}

function refuse(response: ServerResponse, status: number): void {
  if (response.headersSent) response.destroy();
  else response.writeHead(status).end();
}
