import type { ChildEnvironment } from '../processes/hostEnv.ts';
import { gitAnswer } from './gitProcess.ts';

/** Whose name a commit carries. */
export interface CommitName {
  readonly name: string;
  readonly email: string;
}

export const APP_COMMIT_NAME: CommitName = { name: 'Ambrovex', email: 'app@ambrovex.invalid' };

const IDENTITY = /^(.*) <([^<>]*)> \d+ [+-]\d{4}$/;

/** The name that git itself would give a commit in this working copy. Where it has none, the app gives its own. */
export async function resolveCommitName(cwd: string): Promise<CommitName> {
  const { code, stdout } = await gitAnswer(cwd, ['var', 'GIT_AUTHOR_IDENT']);
  const [, name, email] = IDENTITY.exec(stdout.trim()) ?? [];
  return code === 0 && name && email ? { name, email } : APP_COMMIT_NAME;
}

/** An environment in which every commit carries the name. */
export function withCommitName(env: ChildEnvironment, { name, email }: CommitName): ChildEnvironment {
  return {
    ...env,
    GIT_AUTHOR_NAME: name,
    GIT_AUTHOR_EMAIL: email,
    GIT_COMMITTER_NAME: name,
    GIT_COMMITTER_EMAIL: email,
  };
}
