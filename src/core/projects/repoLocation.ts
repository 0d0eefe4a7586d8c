import { forgeOf } from '../../shared/forge/forgeOf.ts';
import type { RepoView } from '../../shared/records/repo.ts';
import type { ForgeLocation } from '../forge/forge.ts';

/** Where a repository lies on its code host, with the fork that its changes come from; nothing for one on no such host. */
export function repoLocation({ host, origin, path, contribution }: RepoView): ForgeLocation | undefined {
  if (host === null || host.kind === 'git') return undefined;
  const { owner, name } = forgeOf(origin);
  if (!owner || !name) return undefined;
  const { fork, destination } = contribution ?? {};
  return {
    kind: host.kind,
    host: host.name,
    owner,
    name,
    dir: path,
    ...(fork && destination && { source: { id: fork.id, fullName: fork.fullName } }),
  };
}
