/*
 * Overrides the GitHub forge's lookups with answers made in memory, each after a 5 ms wait so that
 * callers meet real asynchrony. A branch gets its number on first request, and the head commit is
 * derived from that number alone, so changeFor and pull agree without sharing more state.
 */
import { setTimeout as after } from 'node:timers/promises';
import type { Forge, ForgeChange, ForgeChecks, ForgePull } from '../../src/core/forge/forge.ts';
import { GitHubForge } from '../../src/core/forge/github/githubForge.ts';

/** A code host in memory, on which every branch has an open change whose checks still run. */
export class HostedForge extends GitHubForge implements Forge {
  readonly #checks: number;
  readonly #numbers = new Map<string, number>();

  constructor(checks: number) {
    const location = { kind: 'github', owner: 'acme', name: 'web', dir: '' } as const;
    super(location, { token: async () => '', onSignInRejected() {} });
    this.#checks = checks;
  }

  override async changeFor(branch: string): Promise<ForgeChange> {
    await after(5);
    // A known branch keeps its number; new ones get 1, 2, 3 in order of asking. No await stands
    // between this read and the set, so simultaneous calls can't take the same number.
    const number = this.#numbers.get(branch) ?? this.#numbers.size + 1;
    this.#numbers.set(branch, number);
    const headSha = String(number).padStart(40, '0');
    const url = `https://github.com/acme/web/pull/${number}`;
    return { number, url, branch, headSha, base: 'main', title: branch, body: '', draft: false };
  }

  override async pull(number: number): Promise<ForgePull> {
    await after(5);
    const headSha = String(number).padStart(40, '0');
    return {
      ...{ number, state: 'open', merged: false, headSha, base: 'main' },
      ...{ readiness: 'clean', branch: '', title: '' },
    };
  }

  override async checks(): Promise<ForgeChecks> {
    await after(5);
    // The first check stays pending and the rest succeed: 3 gives one pending and two successes, 0
    // an empty list.
    const items = Array.from({ length: this.#checks }, (_, index) => ({
      name: `check ${index}`,
      state: index === 0 ? ('pending' as const) : ('success' as const),
    }));
    return { items, complete: true };
  }
}
