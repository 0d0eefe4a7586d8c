import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import { ForgeError } from '../failures.ts';
import { newestFirst } from './newestFirst.ts';
import { couldBeOn, exactName, sameLetters } from './writtenName.ts';

/** For a listing that stopped before its end: a project that isn't in it may be there. */
export const LISTING_CUT_SHORT = 'the listing stopped before its end, so there may be more';
const NEWEST = 10;
const MAX_MATCHES = 30;

export interface ListedHost {
  readonly host: string;
  /** Its name for people. */
  readonly name: string;
  readonly signedIn: boolean;
  readonly login: string | null;
  readonly list: () => Promise<{ readonly projects: readonly ForgeProject[]; readonly complete: boolean }>;
  readonly find: (fullName: string) => Promise<ForgeProject | null>;
  /** An owner can be a path of groups. */
  readonly nestedNamespace: boolean;
}

interface Wanted {
  /** As the captain wrote it. */
  readonly name: string;
  /** A project of that name is on this computer. */
  readonly foundLocally: boolean;
}

/** What the steerwright is told of the projects on the code hosts; empty when there is nothing to say. */
export async function remoteProjectsText(wanted: Wanted, hosts: readonly ListedHost[]): Promise<string> {
  const blocks = await Promise.all(hosts.map((host) => blockOf(host, wanted)));
  return blocks.filter((block) => block !== '').join('\n');
}

async function blockOf(host: ListedHost, { name: written, foundLocally }: Wanted): Promise<string> {
  if (!host.signedIn) return foundLocally ? '' : signInWords(host);
  try {
    const { projects, complete } = await host.list();
    const matches = await matchesIn(projects, host, written);
    const cut = complete ? '' : `, ${LISTING_CUT_SHORT}`;
    const login = host.login === null ? 'signed in' : `signed in as ${host.login}`;
    const head = `On ${host.name}, ${login} (searched ${projects.length} projects${cut})`;
    if (matches.length > 0) return [`${head}:`, ...matches.slice(0, MAX_MATCHES).map(projectLine)].join('\n');
    if (projects.length === 0) return complete ? `${head}: no projects.` : `${head}.`;
    const newest = projects.toSorted(newestFirst).slice(0, NEWEST);
    return [`${head}: nothing named like "${written}"; the newest are:`, ...newest.map(projectLine)].join(
      '\n',
    );
  } catch (error) {
    if (error instanceof ForgeError && error.failure === 'sign-in') {
      return `${host.name} no longer accepts the sign-in, so its projects are not listed. ${signInAction(host)}`;
    }
    return `Could not list the projects on ${host.name}: ${error instanceof Error ? error.message : error}`;
  }
}

/** Those of the listing that are named alike; one that is named exactly is found past the listing's end too. */
async function matchesIn(
  projects: readonly ForgeProject[],
  host: ListedHost,
  written: string,
): Promise<readonly ForgeProject[]> {
  const exact = couldBeOn(host.host, written) ? exactName(written, host.nestedNamespace) : undefined;
  const letters = sameLetters(exact ?? written);
  const alike = projects.filter(({ fullName }) => sameLetters(fullName).includes(letters));
  const isThere = alike.some(({ fullName }) => fullName.toLowerCase() === exact?.toLowerCase());
  const found = exact === undefined || isThere ? null : await host.find(exact);
  return found === null ? alike : [...alike, found];
}

/** One project as the steerwright reads it. */
export function projectLine({ fullName, updatedAt, private: isPrivate, cloneUrl }: ForgeProject): string {
  const updated = updatedAt === null ? '' : ` (updated ${updatedAt.slice(0, 10)})`;
  return `- ${fullName}${updated}${isPrivate ? ' | private' : ''} | clone origin ${cloneUrl}`;
}

function signInWords(host: ListedHost): string {
  return [
    `Not signed in to ${host.name} (${host.host}): with the captain's ${host.name} sign-in, the projects there are listed here too.`,
    signInAction(host),
  ].join('\n');
}

function signInAction({ host, name }: ListedHost): string {
  const effect = `{ "kind": "open", "target": "projects", "signIn": ${JSON.stringify(host)} }`;
  return `The way to sign in is a card action: { "id": "sign-in", "label": "Sign in to ${name}", "effect": ${effect} }`;
}
