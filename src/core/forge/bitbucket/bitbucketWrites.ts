import { valuesOf, type WriteGrammar } from '../api/writeGrammar.ts';

/** Settings of a project that give it another default branch or address. */
const MOVING = ['mainbranch', 'name', 'slug', 'full_name', 'workspace', 'owner'];

/** An approval is a yes in the captain's name, and a commit's statuses say that a check passed. */
const WORK =
  /^(?:issues|pullrequests(?!\/[^/]+\/(?:approve|request-changes|statuses))|refs|downloads|pipelines|commit\/[^/]+\/comments)(?:\/|$)/;

/** Bitbucket Cloud's writes that merge or move a branch, the quiet ones among them. */
export const BITBUCKET_WRITES: WriteGrammar = {
  isWork: ({ rest }) => WORK.test(named(rest).join('/')),

  merges({ rest }) {
    const [area, , act = ''] = named(rest);
    return area === 'pullrequests' && act.startsWith('merge');
  },

  async branchOf(write, _defaultBranch, refuse) {
    const { rest, method } = write;
    const [area, part] = named(rest);
    if (area === undefined) {
      const isMoved = MOVING.some((field) => valuesOf(write, field).length > 0);
      return method === 'DELETE' || isMoved ? refuse() : undefined;
    }
    // It commits files, and takes the branch from a form alone: told in any other way, that is the default branch.
    if (area === 'src') return refuse();
    const isOfBranch = area === 'refs' && part === 'branches' && method !== 'POST';
    return isOfBranch ? rest.join('/').split('/').slice(2).join('/') : undefined;
  },
};

/** Bitbucket reads an encoded slash in a path like any other. */
function named(rest: readonly string[]): readonly string[] {
  return rest.join('/').toLowerCase().split('/').filter(Boolean);
}
