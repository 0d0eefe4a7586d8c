import { mkdir } from 'node:fs/promises';
import { hostOfAddress } from '../../shared/forge/forgeOf.ts';
import type { RepoSetupAnswer, RepoSetupSpec, RepoView } from '../../shared/records/repo.ts';
import { QueueOfOne, QueuesOfOne } from '../common/queueOfOne.ts';
import { cloneInto } from '../git/clone.ts';
import type { NamingRule } from '../git/naming.ts';
import { addressKey, withoutSignIn } from './address.ts';
import type { Fleet } from './fleet.ts';
import type { Registrations } from './registrations.ts';
import { type BegunRepository, beginRepository } from './repositories.ts';
import { type NewProject, type SetupPlan, SetupPlans, type SetupPlansOptions } from './setupPlan.ts';

export interface ProjectSetupsOptions extends SetupPlansOptions {
  readonly registrations: Registrations;
  /** How the app names the first commit of a project. */
  readonly namingRule: () => NamingRule | null;
  /** Renews the sign-in to a code host where that is due, before git reaches the host. */
  readonly freshSignIn: (host: string) => Promise<unknown>;
  /** Ends clones when the app stops. */
  readonly signal: AbortSignal;
}

/** What a setup would give: the project that is there already, or the name and place of a new one. */
export type SetupCheck =
  | { readonly existing: RepoView }
  | ({ readonly existing?: undefined } & Pick<NewProject, 'name' | 'origin' | 'leftFolder'>);

/** Adds projects: a new one, a clone, or a folder of the person's. */
export class ProjectSetups {
  readonly #options: ProjectSetupsOptions;
  readonly #plans: SetupPlans;
  readonly #fleet: Fleet;
  /** Setups of one address come one after another, and so do adoptions: the second is answered what the first added. */
  readonly #queues = new QueuesOfOne<string>();
  /** One setup at a time chooses its name. */
  readonly #planning = new QueueOfOne();

  constructor(options: ProjectSetupsOptions) {
    this.#options = options;
    this.#plans = new SetupPlans(options);
    this.#fleet = options.fleet;
  }

  /** What a setup would do. It refuses as the setup would, and makes nothing. */
  async check(spec: RepoSetupSpec): Promise<SetupCheck> {
    const plan = await this.#plan(spec);
    if (plan.existing) return plan;
    const { name, origin, leftFolder } = plan;
    return { name, origin: origin && withoutSignIn(origin), ...(leftFolder !== undefined && { leftFolder }) };
  }

  async setup(spec: RepoSetupSpec): Promise<RepoSetupAnswer> {
    return this.#queues.run(subjectOf(spec, this.#options), async () => {
      const { plan, release } = await this.#planning.run(async () => {
        const made = await this.#plan(spec);
        return { plan: made, release: made.existing ? undefined : this.#fleet.take(made.name) };
      });
      if (plan.existing) return { repo: plan.existing, created: false };
      try {
        return await this.#carryOut(spec, plan);
      } finally {
        release?.();
      }
    });
  }

  async #carryOut(spec: RepoSetupSpec, plan: NewProject): Promise<RepoSetupAnswer> {
    const { name, path, origin, leftFolder } = plan;
    const begun = await this.#make(spec, plan);
    await this.#fleet.enter(name, path);
    const repo = this.#options.registrations.add({ name, path, origin, setupKind: spec.kind }, spec);
    return {
      repo,
      created: true,
      ...(leftFolder !== undefined && { leftFolder }),
      ...(spec.kind === 'adopt' && begun),
    };
  }

  async #plan(spec: RepoSetupSpec): Promise<SetupPlan> {
    const plan = await this.#plans.of(spec);
    if (!plan.existing) this.#options.registrations.refuse(spec, plan);
    return plan;
  }

  async #make(spec: RepoSetupSpec, { path, leftFolder }: NewProject): Promise<BegunRepository> {
    if (spec.kind === 'clone' && leftFolder === undefined) {
      const { signal, freshSignIn } = this.#options;
      const host = hostOfAddress(spec.origin);
      if (host !== undefined) await freshSignIn(host);
      await mkdir(this.#fleet.root, { recursive: true, mode: 0o700 });
      await cloneInto(path, spec.origin.trim(), signal);
    }
    if (spec.kind === 'init') await mkdir(path, { recursive: true });
    return beginRepository(path, this.#options.namingRule());
  }
}

function subjectOf(spec: RepoSetupSpec, { knownHosts }: Pick<ProjectSetupsOptions, 'knownHosts'>): string {
  switch (spec.kind) {
    case 'adopt':
      // One folder has many paths, and none of this takes long.
      return 'adopt';
    case 'clone':
      return `clone ${addressKey(spec.origin, knownHosts())}`;
    case 'init':
      return `init ${spec.name}`;
  }
}
