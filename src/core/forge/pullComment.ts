// Waits for the comments that a crewmate answers.

import type { ForgeComment } from './forge.ts';

/** What an author may do in the project; "unknown" where the host doesn't show it to this sign-in. */
export type AuthorStanding = 'admin' | 'write' | 'read' | 'none' | 'unknown';

export interface PullComment extends ForgeComment {
  readonly kind: 'comment' | 'review-comment' | 'review';
  readonly login: string;
  readonly standing: AuthorStanding;
  readonly path?: string;
  readonly state?: string;
}
