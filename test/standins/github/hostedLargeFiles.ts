/*
 * Plays both the batch step and the storage of Git LFS. A client sends the ids of its objects,
 * gets an address on the storage host for those that have to move, and then puts or fetches the
 * bytes there. `answer` tries the storage address first and the batch path second, and returns
 * undefined for the rest.
 */
import type { Answer } from '../hosts/answer.ts';
import type { HostRequest } from '../hosts/loopbackHost.ts';
import type { HostedProject } from './hostedProject.ts';
import { STORAGE } from './hostedRuns.ts';

const ASKED = /^\/(.+?)(?:\.git)?\/info\/lfs\/objects\/batch$/;

interface Batch {
  readonly operation: 'download' | 'upload';
  readonly objects: readonly { readonly oid: string; readonly size: number }[];
}

/** Git's large files: the host says where they are brought and had, by addresses that need no sign-in. */
export class HostedLargeFiles {
  /**
   * Keyed by object id alone, so what was uploaded for one project counts as present for the
   * others.
   */
  readonly kept = new Map<string, Buffer>();

  /** Nothing for a request that isn't about them. */
  answer(
    { host, url, method, body, bytes }: HostRequest,
    projects: readonly HostedProject[],
    login: string | undefined,
  ): Answer | undefined {
    const [, stored] = (host === STORAGE && /^\/large\/(\w+)$/.exec(url.pathname)) || [];
    if (stored !== undefined) {
      if (method === 'PUT') this.kept.set(stored, bytes);
      const found = this.kept.get(stored);
      return found ? { status: 200, bytes: method === 'PUT' ? Buffer.alloc(0) : found } : { status: 404 };
    }
    const [, name] = ASKED.exec(url.pathname) ?? [];
    if (name === undefined) return undefined;
    const project = projects.find(({ fullName }) => fullName === name);
    const moved = project ? undefined : projects.find(({ formerNames }) => formerNames.includes(name));
    if (moved) {
      const location = `${url.origin}/${moved.fullName}.git/info/lfs/objects/batch`;
      // A 307 makes the client repeat the same method and body at the new address, which a batch
      // request needs.
      return { status: 307, headers: { location } };
    }
    const { operation, objects }: Batch = JSON.parse(body);
    const isAllowed =
      operation === 'upload' ? login && project?.mayPush(login) : project?.permissionOf(login);
    // Without a sign-in, 401 asks for one; with one, 404 doesn't tell a forbidden project from an
    // absent one.
    if (!isAllowed) return { status: login === undefined ? 401 : 404, body: { message: 'Not found' } };
    const answered = objects.map((object) => {
      const isHere = this.kept.has(object.oid);
      if (operation === 'download' && !isHere) return { ...object, error: { code: 404, message: 'Missing' } };
      // An object without `actions` tells the client that it has nothing to upload.
      if (operation === 'upload' && isHere) return object;
      return { ...object, actions: { [operation]: { href: `https://${STORAGE}/large/${object.oid}` } } };
    });
    return { status: 200, body: { transfer: 'basic', objects: answered } };
  }
}
