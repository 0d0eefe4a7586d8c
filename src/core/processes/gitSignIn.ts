import { fileURLToPath } from 'node:url';
import { keptCode } from '../common/keptCode.ts';

export interface GitSignIn {
  /** The full path of "git-askpass", which git runs when it needs a name or a password. */
  readonly askpass: string;
  /** The folder that holds the code hosts' sign-ins. */
  readonly signInDir: string;
  /** The hosts the app signs in to, each with its port when it names one. */
  readonly hosts: readonly string[];
}

type Environment = Readonly<Record<string, string>>;

/** Git tells helpers of each success and failure too; only its question is worth a program's start. */
const HELPER =
  '!ask() { if [ "$1" = get ]; then NODE_COMPILE_CACHE="$AMBROVEX_ASKPASS_CODE" "$AMBROVEX_ASKPASS_NODE" "$AMBROVEX_ASKPASS_MODULE" credential; fi; }; ask';

let configured: GitSignIn | undefined;

/** From now on git signs in to these hosts as the app does, in every child. A later call replaces this one. */
export function configureGitSignIn(signIn: GitSignIn): void {
  configured = signIn;
}

/**
 * What makes git ask the app for these hosts: an empty helper for an address clears every helper that the
 * person's own configuration names for it. The app's own follows; where it knows no sign-in, git turns to the askpass
 * program.
 */
export function gitSignInEnv(env: Environment): Environment {
  if (configured === undefined || configured.hosts.length === 0) return {};
  const { askpass, signInDir, hosts } = configured;
  const helpers = hosts
    .flatMap((host) => [`https://${host}`, `http://${host}`])
    .flatMap((address) => ['', HELPER].map((helper) => [`credential.${address}.helper`, helper] as const));
  const before = Number(env.GIT_CONFIG_COUNT ?? 0);
  return {
    ...Object.fromEntries(
      helpers.flatMap(([key, value], index) => [
        [`GIT_CONFIG_KEY_${before + index}`, key],
        [`GIT_CONFIG_VALUE_${before + index}`, value],
      ]),
    ),
    GIT_CONFIG_COUNT: String(before + helpers.length),
    GIT_ASKPASS: askpass,
    GIT_TERMINAL_PROMPT: '0',
    AMBROVEX_ASKPASS_NODE: process.execPath,
    AMBROVEX_ASKPASS_MODULE: fileURLToPath(new URL('./gitAskpass.ts', import.meta.url)),
    AMBROVEX_ASKPASS_CODE: keptCode().NODE_COMPILE_CACHE ?? '',
    AMBROVEX_ASKPASS_SIGN_INS: signInDir,
    AMBROVEX_ASKPASS_HOSTS: hosts.join(' '),
    ...(env.GIT_ASKPASS && env.GIT_ASKPASS !== askpass ? { AMBROVEX_ASKPASS_BEFORE: env.GIT_ASKPASS } : {}),
  };
}
