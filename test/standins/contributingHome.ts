import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { HostCard } from '../../src/core/cards/hostCard.ts';
import { appPathsFor } from '../../src/core/common/paths.ts';
import { GitHubForge } from '../../src/core/forge/github/githubForge.ts';
import { ForkDestinations } from '../../src/core/projects/forkDestinations.ts';
import { ProjectContributions } from '../../src/core/projects/projectContributions.ts';
import { repoLocation } from '../../src/core/projects/repoLocation.ts';
import { RepoRegistry } from '../../src/core/projects/repoRegistry.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { RepoStore } from '../../src/core/storage/repoStore.ts';
import { SettingsStore } from '../../src/core/storage/settings/settingsStore.ts';
import { TaskService } from '../../src/core/tasks/taskService.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';
import type { RepoView } from '../../src/shared/records/repo.ts';

/** One run of the app over a data folder, as far as projects and their forks go, signed in to GitHub with a token. */
export function contributingHome(dataDir: string, token: string) {
  mkdirSync(dataDir, { recursive: true });
  const { fleetDir, worktreesDir } = appPathsFor(dataDir);
  const db = openDatabase(dataDir);
  const repos = new RepoStore(db);
  const tasks = new TaskService({ db, repos });
  const events: ZwEvent[] = [];
  const cards = new Map<string, HostCard>();
  const emit = (event: ZwEvent) => events.push(event);
  const registry = new RepoRegistry({
    repos,
    tasks,
    settings: new SettingsStore(db),
    fleetDir,
    worktreesDir,
    emit,
    now: Date.now,
    signal: new AbortController().signal,
    beforeDelivery: async () => {},
    knownHosts: () => [],
    freshSignIn: async () => {},
  });
  const forgeFor = (repo: RepoView) => {
    const location = repoLocation(repo);
    return location && new GitHubForge(location, { token: async () => token, onSignInRejected: () => {} });
  };
  const destinations = new ForkDestinations({
    ...{ repos, tasks, forgeFor, worktreesDir, emit },
    beforeDelivery: async () => {},
    signal: new AbortController().signal,
  });
  destinations.watch();
  const contributions = new ProjectContributions({
    repos,
    forgeFor,
    worktreesDir,
    emit,
    openCards: () => [...cards.values()],
    raiseCard: (card) => cards.set(card.id, card),
    withdrawCard: (id) => cards.delete(id),
  });
  /** The notes that the captain reads, the newest last. */
  const notes = () => events.flatMap((event) => (event.type === 'steerwright_note' ? event.text : []));
  /** Presses the one card there is, as the captain does. */
  const click = async () => {
    const [id = ''] = cards.keys();
    cards.delete(id);
    await contributions.answer(id);
  };
  return {
    registry,
    tasks,
    contributions,
    destinations,
    cards,
    events,
    notes,
    click,
    code: join(dataDir, 'code'),
  };
}
