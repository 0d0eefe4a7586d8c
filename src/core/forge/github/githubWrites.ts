import type { GuardedWrite, WriteGrammar } from '../api/writeGrammar.ts';

const MERGES = /^pulls\/[^/]+\/(?:merge|merge-async|update-branch)(?:\/|$)/i;
const AUTOFIX = /^code-scanning\/alerts\/[^/]+\/autofix\/commits$/i;

/** GitHub's writes that merge or move a branch, the quiet ones among them. */
export const GITHUB_WRITES: WriteGrammar = {
  merges: ({ rest }) => MERGES.test(rest.join('/')),

  async branchOf(write, defaultBranch, refuse) {
    const { rest, method, data } = write;
    const [first = '', second = '', third = ''] = rest.map((segment) => segment.toLowerCase());
    if (first === '') {
      const makesAnotherDefault = data.default_branch !== undefined;
      return method === 'DELETE' || makesAnotherDefault ? refuse() : undefined;
    }
    if (first === 'contents') return await writtenBranch(write, defaultBranch);
    if (first === 'merges') return branchNamed(data.base);
    if (first === 'merge-upstream') return branchNamed(data.branch) ?? defaultBranch();
    if (first === 'git' && second === 'refs' && third === 'heads') return rest.slice(3).join('/');
    if (first === 'branches' && rest.at(-1)?.toLowerCase() === 'rename') return rest.slice(1, -1).join('/');
    if (AUTOFIX.test(rest.join('/'))) return branchNamed(data.target_ref) ?? defaultBranch();
    return undefined;
  },
};

/** A file goes to the default branch unless the request names another, in its body or its query. */
async function writtenBranch(
  { data, query }: GuardedWrite,
  defaultBranch: () => Promise<string>,
): Promise<string> {
  const named = [data.branch, query.get('branch')].flatMap((name) => branchNamed(name) ?? []);
  const [branch] = named;
  const isClear = branch !== undefined && named.every((name) => name === branch);
  return isClear ? branch : defaultBranch();
}

function branchNamed(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value.replace(/^refs\/heads\//, '') : undefined;
}
