/*
 * Classifies write requests to GitHub's API by their path below the project and by the values they
 * carry. It tells whether a write is ordinary work, whether it merges, and which branch it
 * touches; undefined means that these rules find no branch.
 */
import { branchIn, valuesOf, type WriteGrammar } from '../api/writeGrammar.ts';

/**
 * The ending group demands a whole segment: `pulls/12/merge` matches, `pulls/12/merged` doesn't.
 */
const MERGES = /^pulls\/[^/]+\/(?:merge|merge-async|update-branch)(?:\/|$)/i;
const AUTOFIX = /^code-scanning\/alerts\/[^/]+\/autofix\/commits$/i;

/** A commit's statuses are none of it: whoever sets one says that a check passed. */
const WORK =
  /^(?:issues|pulls|labels|milestones|comments|contents|releases|merges|merge-upstream|dispatches|git\/(?:refs|blobs|trees|commits|tags)|commits\/[^/]+\/comments|branches\/.+\/rename|actions\/(?:runs|jobs)\/[^/]+\/(?:rerun|rerun-failed-jobs|cancel|force-cancel)|actions\/workflows\/[^/]+\/dispatches)(?:\/|$)/i;

/** GitHub's writes that merge or move a branch, the quiet ones among them. */
export const GITHUB_WRITES: WriteGrammar = {
  isWork(write) {
    const path = write.rest.join('/');
    // A review that approves lies under `pulls` like other work, so only its `event` value can
    // tell it apart.
    const approves = valuesOf(write, 'event').some((event) => /^approve$/i.test(String(event)));
    return WORK.test(path) && !approves;
  },

  merges: ({ rest }) => MERGES.test(rest.join('/')),

  async branchOf(write, defaultBranch, refuse) {
    const { rest, method } = write;
    const [first = '', second = '', third = ''] = rest.map((segment) => segment.toLowerCase());
    // An empty rest is the project itself: deleting it or naming another default branch is
    // refused, other changes touch no branch.
    if (first === '') {
      const makesAnotherDefault = valuesOf(write, 'default_branch').length > 0;
      return method === 'DELETE' || makesAnotherDefault ? refuse() : undefined;
    }
    if (first === 'contents') return branchIn(write, 'branch', defaultBranch);
    if (first === 'merges') return branchIn(write, 'base', defaultBranch);
    if (first === 'merge-upstream') return branchIn(write, 'branch', defaultBranch);
    // Cut from `rest` and not from the lowercased words, because branch names keep their case and
    // may hold slashes: `git/refs/heads/Fix/a` gives `Fix/a`.
    if (first === 'git' && second === 'refs' && third === 'heads') return rest.slice(3).join('/');
    if (first === 'branches' && rest.at(-1)?.toLowerCase() === 'rename') return rest.slice(1, -1).join('/');
    if (AUTOFIX.test(rest.join('/'))) return branchIn(write, 'target_ref', defaultBranch);
    return undefined;
  },
};
