import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { connect } from 'node:net';
import { isLoopbackHost } from '../destinations.ts';

/** A port of this computer, as an address names it. */
export interface LocalPort {
  readonly host: string;
  readonly port: number;
}

const PROBE_MS = 1_000;
/** The state of a socket that waits for connections, as the system's table writes it. */
const LISTENS = '0A';

/** Nothing for an address that this computer doesn't serve. */
export function localPortOf(url: string): LocalPort | undefined {
  const { protocol = '', hostname = '', port = '' } = URL.parse(url) ?? {};
  if (!/^https?:$/.test(protocol) || !isLoopbackHost(hostname)) return undefined;
  return { host: hostname, port: Number(port || (protocol === 'https:' ? 443 : 80)) };
}

/** Whether anything takes connections there. A name of this computer stands for both of its addresses. */
export async function answersAt({ host, port }: LocalPort): Promise<boolean> {
  const isName = host.endsWith('localhost');
  const places = isName ? ['127.0.0.1', '::1'] : [host.replace(/^\[|\]$/g, '')];
  const answers = await Promise.all(places.map((place) => connects(place, port)));
  return answers.includes(true);
}

/**
 * The first owner that `ownerOf` knows of a program that listens on a port. Only Linux tells who listens; elsewhere, and
 * for programs of other accounts, nobody is known.
 */
export function ownerOfPort(port: number, ownerOf: (pid: number) => string | undefined): string | undefined {
  if (process.platform !== 'linux') return undefined;
  const sockets = new Set(listenersOn(port));
  if (sockets.size === 0) return undefined;
  for (const pid of namesIn('/proc')) {
    if (!/^\d+$/.test(pid)) continue;
    const holds = namesIn(`/proc/${pid}/fd`).some((file) => sockets.has(linkOf(`/proc/${pid}/fd/${file}`)));
    const owner = holds ? ownerOf(Number(pid)) : undefined;
    if (owner !== undefined) return owner;
  }
  return undefined;
}

/**
 * The same, cheap enough to be asked at each connection: the search through all processes runs only once another program
 * listens there.
 */
export function portOwners(
  ownerOf: (pid: number) => string | undefined,
): (port: number) => string | undefined {
  const known = new Map<number, { readonly sockets: string; readonly owner: string | undefined }>();
  return (port) => {
    const sockets = process.platform === 'linux' ? listenersOn(port).join() : '';
    const before = known.get(port);
    if (before?.sockets === sockets) return before.owner;
    const owner = ownerOfPort(port, ownerOf);
    known.set(port, { sockets, owner });
    return owner;
  };
}

function listenersOn(port: number): readonly string[] {
  return ['tcp', 'tcp6'].flatMap((table) => listening(readText(`/proc/net/${table}`), port));
}

/** The sockets of the system's table that wait on a port, as a process's files name them. */
function listening(table: string, port: number): readonly string[] {
  const local = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  return table.split('\n').flatMap((line) => {
    const fields = line.trim().split(/\s+/);
    return fields[1]?.endsWith(local) && fields[3] === LISTENS ? `socket:[${fields[9]}]` : [];
  });
}

function connects(host: string, port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ host, port, timeout: PROBE_MS });
    const end = (answers: boolean) => () => {
      socket.destroy();
      resolve(answers);
    };
    socket.once('connect', end(true)).once('error', end(false)).once('timeout', end(false));
  });
}

/* What has gone meanwhile, or belongs to somebody else, reads as empty. */

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function linkOf(path: string): string {
  try {
    return readlinkSync(path);
  } catch {
    return '';
  }
}
