import type { RepoView } from '../../src/shared/records/repo.ts';

/** A project on GitHub whose changes go in by pull request. */
export const WEB: RepoView = {
  ...{ id: 'web', name: 'Web', path: '/code/web', projectId: 'proj-web', kind: 'project' },
  ...{ origin: 'https://github.com/acme/web.git', host: { kind: 'github', name: 'github.com' } },
  ...{ delivery: 'direct-pr', autonomy: false, rigor: 'standard' },
  ...{ costLimit: null, runsOn: null, scope: null },
};
