import { gitFields } from './gitProcess.ts';

/** A repository's working copies, the person's own among them, each with the branch that is checked out. */
export async function copiesOf(
  folder: string,
): Promise<readonly { readonly folder: string; readonly branch: string }[]> {
  const copies: { folder: string; branch: string }[] = [];
  for (const field of await gitFields(folder, ['worktree', 'list', '--porcelain', '-z'])) {
    const [name, value = ''] = [field.split(' ')[0], field.slice(field.indexOf(' ') + 1)];
    if (name === 'worktree') copies.push({ folder: value, branch: '' });
    const last = copies.at(-1);
    if (name === 'branch' && last) last.branch = value.replace('refs/heads/', '');
  }
  return copies;
}
