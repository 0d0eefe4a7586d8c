import type { RepoView } from '../records/repo.ts';

/** What contributions to other people's projects say of the AI's part in them, unless the captain words it. */
export const DEFAULT_CONTRIBUTOR_DISCLOSURE =
  'This change was prepared with the help of an AI coding agent, and a person approved it.';

/** The line that the project's contributions carry; nothing where the captain switched it off. */
export function contributorDisclosure({ disclosure }: Pick<RepoView, 'disclosure'>): string | undefined {
  return (disclosure ?? DEFAULT_CONTRIBUTOR_DISCLOSURE) || undefined;
}
