import type { ContributionProject, RepoView } from '../records/repo.ts';
import { forgeOf } from './forgeOf.ts';

/** Whether an address is that of the project. Hosts take owners and names in any case for the same. */
export function contributionOriginMatches(project: ContributionProject, address: string | null): boolean {
  return address !== null && placeKey(project.origin) === placeKey(address);
}

/** Where finished work on a fork goes as the captain chose it, also while that waits for tasks. */
export function contributeTo({ contribution }: Pick<RepoView, 'contribution'>): 'fork' | 'upstream' {
  const { next, fork, destination } = contribution ?? {};
  if (next) return next.id === fork?.id ? 'fork' : 'upstream';
  return destination ?? 'fork';
}

/** How git speaks with an address. */
export function contributionTransport(address: string): 'https' | 'ssh' {
  return /^https?:/i.test(address) ? 'https' : 'ssh';
}

/** The address of a fork in the form in which the person reaches the project that it was made from. */
export function forkAddress(fork: ContributionProject, projectAddress: string): string {
  if (contributionTransport(projectAddress) === 'https') return fork.origin;
  const start = /^(?:[^:]+:\/\/[^/]+\/|[^:]+:)/.exec(projectAddress)?.[0] ?? '';
  return `${start}${fork.fullName}.git`;
}

function placeKey(address: string): string {
  const { host = '', owner = '', name = '' } = forgeOf(address);
  return `${host}/${owner}/${name}`.toLowerCase();
}
