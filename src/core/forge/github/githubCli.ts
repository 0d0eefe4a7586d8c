import { delimiter } from 'node:path';
import { programIn } from '../../processes/findProgram.ts';
import { hostEnv } from '../../processes/hostEnv.ts';
import { ProgramLimitError, runProgram } from '../../processes/runProgram.ts';

const ANSWER_LIMIT_MS = 10_000;

/** "missing": there is no program at its place. "failed": it gave no token. */
export type GitHubCliToken =
  | { readonly token: string; readonly problem?: undefined }
  | { readonly problem: 'missing' | 'failed'; readonly reason: string };

/** GitHub's own command-line program, which keeps sign-ins of its own. */
export interface GitHubCli {
  /** Where it is installed, if it is. */
  find(): string | undefined;
  token(host: string, program: string): Promise<GitHubCliToken>;
}

export const githubCli: GitHubCli = {
  find: () => programIn((hostEnv().PATH ?? '').split(delimiter), 'gh'),
  async token(host, program) {
    try {
      const args = ['auth', 'token', '--hostname', host];
      const { code, stdout } = await runProgram({ program, args, env: hostEnv(), limitMs: ANSWER_LIMIT_MS });
      const token = stdout.trim();
      if (code === 0 && token !== '') return { token };
      return { problem: 'failed', reason: 'the command-line program has no sign-in to this host' };
    } catch (error) {
      if (error instanceof ProgramLimitError) {
        return { problem: 'failed', reason: 'the command-line program did not answer in time' };
      }
      return { problem: 'missing', reason: `there is no command-line program at ${program}` };
    }
  },
};
