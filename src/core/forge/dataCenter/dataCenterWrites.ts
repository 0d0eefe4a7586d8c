import { branchIn, valuesOf, type WriteGrammar } from '../api/writeGrammar.ts';

/** What one can do to a pull request that merges it, now or later, or commits to its branch. */
const MERGING: ReadonlySet<string> = new Set(['merge', 'auto-merge', 'rebase', 'apply-suggestion']);
/** Settings of a project that give it another default branch or address. */
const MOVING = ['defaultBranch', 'name', 'slug', 'project'];

/** An approval is a yes in the captain's name. */
const WORK =
  /^(?:pull-requests(?!\/[^/]+\/(?:approve|participants|review))|branches|branch-utils|(?:git\/)?tags|browse|commits\/[^/]+\/comments|labels)(?:\/|$)/;

/** A Data Center server's writes that merge or move a branch, the quiet ones among them. */
export const DATA_CENTER_WRITES: WriteGrammar = {
  isWork: ({ rest }) => WORK.test(named(rest).join('/')),

  merges({ rest }) {
    const path = named(rest);
    return path.includes('pull-requests') && path.some((segment) => MERGING.has(segment));
  },

  async branchOf(write, defaultBranch, refuse) {
    const [area, part] = named(write.rest);
    if (area === undefined) {
      const isMoved = write.method === 'PUT' && MOVING.some((field) => valuesOf(write, field).length > 0);
      return write.method === 'DELETE' || isMoved ? refuse() : undefined;
    }
    if (area === 'default-branch' || (area === 'branches' && part === 'default')) return refuse();
    // It commits a file, and takes the branch from a form.
    if (area === 'browse') return branchIn(write, 'branch', defaultBranch);
    if (area === 'branch-utils' && write.method === 'DELETE') return branchIn(write, 'name', defaultBranch);
    return undefined;
  },
};

/** The server takes every path with parameters behind a semicolon, and with the answer's format at its end. */
function named(rest: readonly string[]): readonly string[] {
  return rest
    .join('/')
    .toLowerCase()
    .split('/')
    .map((segment) => segment.replace(/;.*$/s, '').replace(/\.(?:json|xml)$/, ''))
    .filter(Boolean);
}
