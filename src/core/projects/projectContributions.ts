import type { Card } from '../../shared/cards/card.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { forkAddress } from '../../shared/forge/contributions.ts';
import {
  projectsForkFound,
  projectsForkMade,
  projectsForkNotRepeated,
  projectsForkRefused,
  projectsForkUnknown,
} from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { ContributionProject, ContributionRoute, RepoView } from '../../shared/records/repo.ts';
import { repoConfiguredEvent } from '../../shared/records/taskPolicies.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { certainlyFailed, ForgeError } from '../forge/failures.ts';
import type { Forge } from '../forge/forge.ts';
import { clearManagedOriginPush, setManagedOriginPush } from '../git/managedPush.ts';
import { settingsOf, valuesOf } from '../git/repoConfig.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import { FORK_CARD, forkActions, forkCard, forkCardId, offerOf, stampOf } from './forkCard.ts';
import { refuseElsewhere } from './forkDestinations.ts';
import { keepTaskRemotes } from './originMove.ts';

export interface ProjectContributionsOptions {
  readonly repos: Pick<RepoStore, 'get' | 'update'>;
  /** The host of a repository, or nothing where it lies on none that takes contributions. */
  readonly forgeFor: (repo: RepoView) => Pick<Forge, 'place' | 'contributions'> | undefined;
  readonly worktreesDir: string;
  readonly emit: (event: ZwEvent) => void;
  readonly openCards: () => readonly Pick<Card, 'id'>[];
  readonly raiseCard: (card: HostCard) => void;
  readonly withdrawCard: (cardId: string, reason: string) => void;
}

/**
 * The way from the crew's work to projects that the captain can't push to: a fork of the captain's, which is made after
 * their click alone, and never asked for again while nobody knows what came of the first request.
 */
export class ProjectContributions {
  readonly #options: ProjectContributionsOptions;
  readonly #made = singleFlight((cardId: string) => this.#makeFork(cardId));

  constructor(options: ProjectContributionsOptions) {
    this.#options = options;
  }

  /** Reads a repository's project on its host, and asks the captain for a fork where the crew's work needs one. */
  async discover(repoId: string): Promise<void> {
    const { repos } = this.#options;
    const before = repos.get(repoId);
    const forge = before && this.#options.forgeFor(before);
    if (!before || !forge?.contributions) return this.#withdrawCards(repoId);
    const { project, canPush, owned, parent } = await forge.contributions.inspect();
    const repo = repos.get(repoId);
    // The address changed while the host answered: that change had its own look.
    if (!repo || repo.origin !== before.origin) return;
    if (parent) refuseElsewhere(project, parent);
    const known = repo.contribution;
    if (known?.fork && known.project.id === project.id) return;
    if (canPush) {
      const contribution = owned && parent ? routeOf(project, project) : null;
      if (contribution || known) repos.update(repoId, { contribution });
      return this.#withdrawCards(repoId);
    }
    const isSame = known?.project.id === project.id;
    const route = isSame ? { ...known, project } : routeOf(project, null);
    repos.update(repoId, { contribution: route });
    this.#offer(repoId, route, forge.place);
  }

  /** A repository was added or removed, or has another address. What the host can't tell now is asked again later. */
  async follow(repoId: string): Promise<void> {
    try {
      this.#withdrawStale(repoId);
      await this.discover(repoId);
    } catch (error) {
      if (error instanceof ForgeError) return;
      this.#note(errorWords(error));
    }
  }

  /** A saved card with what its buttons do. */
  cardAgain({ id, title, body }: Card): HostCard {
    return { id, title, meta: '', body, actions: forkActions(() => this.#press(id)) };
  }

  /** Makes the fork that the captain agreed to on this card, unless the project has changed since. */
  answer(cardId: string): Promise<void> {
    return this.#made(cardId);
  }

  #press(cardId: string) {
    return { afterwards: () => this.answer(cardId) };
  }

  async #makeFork(cardId: string): Promise<void> {
    const { repos, forgeFor } = this.#options;
    const { repoId, stamp } = offerOf(cardId);
    const agreed = (): Agreed | undefined => {
      const repo = repos.get(repoId);
      const route = repo?.contribution;
      return repo?.origin && route && stampOf(route) === stamp
        ? { repo, origin: repo.origin, route }
        : undefined;
    };
    const offered = agreed();
    const forge = offered && forgeFor(offered.repo);
    if (!offered || !forge?.contributions) return;
    const { place, contributions } = forge;
    const project = offered.route.project.fullName;
    const again = (words: string) => {
      this.#note(words);
      const left = agreed();
      if (left) this.#offer(repoId, left.route, place);
    };
    const save = (creationAttempted: boolean) => {
      const left = agreed();
      if (left) repos.update(repoId, { contribution: { ...left.route, creationAttempted } });
    };
    let fork: ContributionProject | null;
    try {
      fork = await contributions.findFork();
    } catch (error) {
      return again(projectsForkRefused({ project, reason: errorWords(error) }));
    }
    const wasAsked = agreed()?.route.creationAttempted;
    if (wasAsked === undefined) return;
    if (fork === null) {
      if (wasAsked) return again(projectsForkNotRepeated({ place, project }));
      // Saved before anything leaves: should the app end now, nobody knows what came of the request.
      save(true);
      try {
        fork = await contributions.createFork();
      } catch (error) {
        const words = { place, project, reason: errorWords(error) };
        if (!certainlyFailed(error)) return again(projectsForkUnknown(words));
        save(false);
        return again(projectsForkRefused(words));
      }
    }
    const names = { project, fork: fork.fullName };
    if (await this.#lead(agreed, fork)) {
      this.#note(wasAsked ? projectsForkFound(names) : projectsForkMade(names));
    }
  }

  /** Leads a repository's pushes to the fork. The record comes last: what it says is done. */
  async #lead(agreed: () => Agreed | undefined, fork: ContributionProject): Promise<boolean> {
    const { repos, worktreesDir, emit } = this.#options;
    const before = agreed();
    if (before === undefined) return false;
    const { path } = before.repo;
    // Tasks under way go to the fork as well: where they pushed so far, nothing is taken. What the person chose stays.
    const chosen = valuesOf(await settingsOf(path), 'remote.origin.pushurl');
    if (chosen.length > 0) await keepTaskRemotes(path, worktreesDir);
    await setManagedOriginPush(path, forkAddress(fork, before.origin));
    const now = agreed();
    if (now === undefined) {
      // Another address came meanwhile, and its pushes are not for this fork.
      await clearManagedOriginPush(path);
      return false;
    }
    const contribution = { ...now.route, fork, destination: 'upstream', creationAttempted: false } as const;
    emit(repoConfiguredEvent(repos.update(now.repo.id, { contribution })));
    return true;
  }

  #offer(repoId: string, route: ContributionRoute, place: string): void {
    const card = forkCard(repoId, route, place, () => this.#press(forkCardId(repoId, stampOf(route))));
    this.#options.raiseCard(card);
  }

  /** Takes down the cards of routes that are no more. */
  #withdrawStale(repoId: string): void {
    const route = this.#options.repos.get(repoId)?.contribution;
    this.#withdrawCards(repoId, route && forkCardId(repoId, stampOf(route)));
  }

  #withdrawCards(repoId: string, except?: string): void {
    const { openCards, withdrawCard } = this.#options;
    for (const { id } of openCards()) {
      if (id.startsWith(`${FORK_CARD}${repoId}.`) && id !== except) withdrawCard(id, 'obsolete');
    }
  }

  #note(text: string): void {
    this.#options.emit({ type: 'steerwright_note', text });
  }
}

interface Agreed {
  readonly repo: RepoView;
  readonly origin: string;
  readonly route: ContributionRoute;
}

function routeOf(project: ContributionProject, fork: ContributionProject | null): ContributionRoute {
  return { project, fork, destination: null, creationAttempted: false };
}
