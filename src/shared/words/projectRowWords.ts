import { hasChangeRequests } from '../forge/forgeKinds.ts';
import {
  settingsProjectsWordAutonomy,
  settingsProjectsWordInPlace,
  settingsProjectsWordLinked,
  settingsProjectsWordLocal,
  settingsProjectsWordNoChecks,
  settingsProjectsWordRigor,
  settingsProjectsWordRigorCareful,
  settingsProjectsWordRigorQuick,
} from '../i18n/messages.ts';
import type { RepoView } from '../records/repo.ts';
import type { Rigor } from '../records/workShape.ts';

const CARE: Readonly<Record<Rigor, (() => string) | undefined>> = {
  quick: settingsProjectsWordRigorQuick,
  standard: undefined,
  reviewed: settingsProjectsWordRigorCareful,
};

/** What a project's closed row says of it: only where it differs from a new one in the projects folder. */
export function projectRowWords(repo: RepoView, projectsFolder: string): readonly string[] {
  if (repo.kind === 'personal') return [settingsProjectsWordInPlace()];
  const care = CARE[repo.rigor]?.();
  const isInside =
    repo.path.startsWith(projectsFolder) && /^[/\\]/.test(repo.path.slice(projectsFolder.length));
  const isLinked = repo.setupKind === 'adopt' && !isInside;
  const readsChecks = hasChangeRequests(repo.host?.kind) && repo.delivery !== 'local-only';
  return [
    ...(isLinked ? [settingsProjectsWordLinked()] : []),
    ...(repo.delivery === 'local-only' ? [settingsProjectsWordLocal()] : []),
    ...(repo.autonomy ? [settingsProjectsWordAutonomy()] : []),
    ...(care === undefined ? [] : [settingsProjectsWordRigor({ care })]),
    ...(repo.noChecks && readsChecks ? [settingsProjectsWordNoChecks()] : []),
  ];
}
