import { singleFlight } from '../../common/singleFlight.ts';
import type { GitHubCli, GitHubCliToken } from '../github/githubCli.ts';

/** How long a token that the command-line program gave is used before the program is asked again. */
export const GITHUB_CLI_KEPT_MS = 60_000;

interface KeptToken {
  readonly program: string;
  readonly answer: GitHubCliToken;
  readonly until: number;
}

/** The tokens of sign-ins that GitHub's command-line program holds. Nothing of them is written anywhere. */
export class CliTokens {
  readonly #kept = new Map<string, KeptToken>();
  readonly #now: () => number;
  readonly #ask: (asked: string) => Promise<GitHubCliToken>;

  constructor(cli: Pick<GitHubCli, 'token'>, now: () => number) {
    this.#now = now;
    this.#ask = singleFlight((asked) => {
      const [host = '', program = ''] = asked.split('\n');
      return cli.token(host, program);
    });
  }

  async of(host: string, program: string): Promise<GitHubCliToken> {
    const kept = this.#kept.get(host);
    if (kept?.program === program && this.#now() < kept.until) return kept.answer;
    const answer = await this.#ask(`${host}\n${program}`);
    if (answer.problem === undefined) {
      this.#kept.set(host, { program, answer, until: this.#now() + GITHUB_CLI_KEPT_MS });
    }
    return answer;
  }

  forget(host: string): void {
    this.#kept.delete(host);
  }
}
