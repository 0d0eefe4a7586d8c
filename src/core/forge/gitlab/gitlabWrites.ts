import { branchIn, valuesOf, type WriteGrammar } from '../api/writeGrammar.ts';
import { approvesByWords, mergesByWords } from './quickActions.ts';

/** Fields in which GitLab looks for commands. */
const SPOKEN = ['body', 'note', 'description'];
/** Parts of a repository whose writes move no branch. */
const STILL = new Set(['tags', 'merged_branches']);
/** Settings of a project that give it another default branch or address, or have one filled from elsewhere. */
const MOVING = /^(?:default_branch|path|import_url|mirror.*)$/i;

/** A commit's statuses are none of it: whoever sets one says that a check passed. */
const WORK =
  /^(?:issues|merge_requests|labels|milestones|releases|uploads|pipeline|pipelines|repository\/(?:branches|files|tags|merged_branches|commits(?:$|\/[^/]+\/(?:comments|discussions|cherry_pick|revert)))|jobs\/[^/]+\/(?:retry|play|cancel))(?:\/|$)/;

/** GitLab's writes that merge or move a branch, the quiet ones among them. */
export const GITLAB_WRITES: WriteGrammar = {
  isWork(write) {
    const [area = '', , act = ''] = write.rest.map(named);
    const approves =
      (area === 'merge_requests' && /^(?:un)?approv/.test(act)) ||
      SPOKEN.flatMap((field) => valuesOf(write, field)).some(approvesByWords);
    return WORK.test(write.rest.map(named).join('/')) && !approves;
  },

  merges(write) {
    const [area, , act] = write.rest.map(named);
    if (area === 'merge_trains') return true;
    if (area !== 'merge_requests') return false;
    if (act === 'merge' || act === 'rebase') return true;
    return SPOKEN.flatMap((field) => valuesOf(write, field)).some(mergesByWords);
  },

  async branchOf(write, defaultBranch, refuse) {
    const { rest, method, data, query } = write;
    const [area, part, , act] = rest.map(named);
    if (area === undefined) {
      const isMoved = [...Object.keys(data), ...query.keys()].some((field) => MOVING.test(field));
      return method === 'DELETE' || isMoved ? refuse() : undefined;
    }
    if (area === 'transfer' || area === 'mirror') return refuse();
    if (area !== 'repository' || part === undefined || STILL.has(part)) return undefined;
    if (part === 'branches' && method !== 'POST') {
      const branch = rest[2] ?? '';
      const plain = withoutFormat(branch);
      return plain === (await defaultBranch()) ? plain : branch;
    }
    if (part === 'commits' && (act === 'comments' || act === 'discussions')) return undefined;
    return branchIn(write, 'branch', defaultBranch);
  },
};

function named(segment: string): string {
  return withoutFormat(segment).toLowerCase();
}

/** GitLab takes every path with the answer's format at its end too. */
function withoutFormat(segment: string): string {
  return segment.replace(/\.(?:json|txt|xml)$/i, '');
}
