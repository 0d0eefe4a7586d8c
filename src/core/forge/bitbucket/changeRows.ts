// Waits for the panel of the person's open pull requests.

import { ForgeError } from '../failures.ts';
import type { BitbucketPull, BitbucketStatus } from './bitbucketRecords.ts';

/** One of the person's open changes, on whichever host. */
export interface ForgeChangeRow {
  readonly host: string;
  readonly project: string;
  readonly number: number;
  readonly label: string;
  readonly title: string;
  readonly url: string;
  readonly draft: boolean;
  readonly checks: 'none' | 'failed' | 'passed' | 'pending';
  readonly updatedAt: string | null;
}

/**
 * The time of the last update is added here, as `pullSchema` doesn't read it.
 */
export type ListedPull = Pick<BitbucketPull, 'id' | 'title' | 'draft' | 'links'> & {
  readonly updated_on?: string | null | undefined;
};

export function rowOf(
  host: string,
  project: string,
  pull: ListedPull,
  statuses: readonly Pick<BitbucketStatus, 'state'>[],
): ForgeChangeRow {
  // The default replaces only an absent time; a null one passes through as it is, so the row holds
  // null either way.
  const { id: number, title, draft, links, updated_on: updatedAt = null } = pull;
  // Without a link from the host, the page's address is put together: `acme/web` and 7 end in
  // `/acme/web/pull-requests/7`.
  return {
    ...{ host, project, number, label: `#${number}`, title },
    url: links?.html?.href ?? `https://${host}/${project}/pull-requests/${number}`,
    draft: draft === true,
    checks: checksOf(statuses.map(({ state }) => state)),
    updatedAt,
  };
}

/** `place` is what a person calls the host. */
export function unreadable(place: string): ForgeError {
  return new ForgeError('transient', `${place}'s answer about your pull requests could not be read.`);
}

function checksOf(states: readonly BitbucketStatus['state'][]): ForgeChangeRow['checks'] {
  // This has to come first, since `every` is true of an empty list and would give `passed`.
  if (states.length === 0) return 'none';
  // A failure is told at once, even while other builds still run.
  if (states.some((state) => state === 'FAILED' || state === 'STOPPED')) return 'failed';
  return states.every((state) => state === 'SUCCESSFUL') ? 'passed' : 'pending';
}
