import { parseUrl } from '../common/parseUrl.ts';
import {
  forgeKindName,
  isPublicForgeHost,
  type KnownForgeHost,
  kindByName,
  kindOfHost,
  type PlaceKind,
} from './forgeKinds.ts';

/** Where a repository lives, as its git address tells it. */
export interface ForgePlace {
  readonly kind: PlaceKind;
  /** The host name alone, without user, port or path. */
  readonly host?: string;
  /** All that stands before the project's name: on GitLab a path of groups. */
  readonly owner?: string;
  readonly name?: string;
}

type NamedProject = { readonly [Part in 'host' | 'owner' | 'name']?: string | undefined };

const NOWHERE: ForgePlace = { kind: 'none' };
/** "git@host:owner/name.git"; a Windows path such as "C:\work" has a single letter before its colon. */
const SHORT_SSH = /^(?:[^@/\s]+@)?([^:/\s]{2,}):(?!\/\/)(.+)$/;
const HOSTED_SCHEMES: ReadonlySet<string> = new Set(['https:', 'http:', 'ssh:', 'git:', 'git+ssh:']);

/** Reads a remote address. One on this computer, and none at all, live nowhere else. */
export function forgeOf(
  address: string | null | undefined,
  known: readonly KnownForgeHost[] = [],
): ForgePlace {
  const parts = address ? partsOf(address.trim()) : undefined;
  if (parts === undefined) return NOWHERE;
  const { host, path } = parts;
  const segments = path.split('/').filter((segment) => segment !== '');
  const name = segments.pop()?.replace(/\.git$/i, '');
  const kind = kindOfHost(host, known) ?? 'git';
  if (!name) return { kind, host };
  return { kind, host, owner: segments.join('/'), name };
}

/** The host of an address in https or ssh form. */
export function hostOfAddress(address: string): string | undefined {
  return forgeOf(address).host;
}

/** Whether both are one project. Code hosts take the names of owners and projects in any case. */
export function isSameProject(one: NamedProject, other: NamedProject): boolean {
  return one.host === other.host && isSameName(one.owner, other.owner) && isSameName(one.name, other.name);
}

/** What a person calls the place: a public host by its name, any other by its host; null where there is none. */
export function forgePlace(place: {
  readonly kind?: string | null | undefined;
  readonly host?: string | null | undefined;
}): string | null {
  const kind = kindByName(place.kind);
  if (!place.host) return kind === undefined ? null : forgeKindName(kind);
  const ofHost = isPublicForgeHost(place.host) ? kindOfHost(place.host) : undefined;
  return ofHost === undefined ? place.host : forgeKindName(ofHost);
}

/** The page that compares a pushed branch with the branch it would go into. */
export function branchComparePage(place: ForgePlace, base: string, branch: string): string | null {
  const page = projectPage(place);
  if (page === null) return null;
  const [from, into] = [encodedPath(branch), encodedPath(base)];
  if (place.kind === 'github') return `${page}/compare/${into}...${from}`;
  if (place.kind === 'gitlab') return `${page}/-/compare/${into}...${from}`;
  if (isPublicForgeHost(place.host ?? '')) return `${page}/branch/${from}`;
  const [source, target] = [branch, base].map((name) => encodeURIComponent(`refs/heads/${name}`));
  return `${page}/compare/commits?sourceBranch=${source}&targetBranch=${target}`;
}

/**
 * A project's path on a Bitbucket Data Center server: "scm" is only part of clone addresses, and a person's own
 * projects stand under their name.
 */
export function bitbucketServerProjectPage(owner: string, name: string): string {
  const [first = '', ...others] = owner.split('/').filter(Boolean);
  const key = (first.toLowerCase() === 'scm' ? others : [first, ...others]).join('/');
  const place = key.startsWith('~')
    ? `users/${encodeURIComponent(key.slice(1).toLowerCase())}`
    : `projects/${encodeURIComponent(key.toUpperCase())}`;
  return `${place}/repos/${encodeURIComponent(name.toLowerCase())}`;
}

function projectPage({ kind, host, owner, name }: ForgePlace): string | null {
  if (kindByName(kind) === undefined || !host || !owner || !name) return null;
  if (kind === 'bitbucket' && !isPublicForgeHost(host))
    return `https://${host}/${bitbucketServerProjectPage(owner, name)}`;
  return `https://${host}/${encodedPath(owner)}/${encodeURIComponent(name)}`;
}

function isSameName(one = '', other = ''): boolean {
  return one.toLowerCase() === other.toLowerCase();
}

/** A path of names, each written as an address needs it. */
export function encodedPath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

function partsOf(address: string): { readonly host: string; readonly path: string } | undefined {
  if (address.includes('://')) {
    const url = parseUrl(address);
    if (url === undefined || !HOSTED_SCHEMES.has(url.protocol) || url.hostname === '') return undefined;
    return { host: url.hostname.toLowerCase(), path: decoded(url.pathname) };
  }
  const [, host, path] = SHORT_SSH.exec(address) ?? [];
  return host && path ? { host: host.toLowerCase(), path } : undefined;
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
