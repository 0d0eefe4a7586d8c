import { fileURLToPath } from 'node:url';

export interface GitSignIn {
  /** The full path of "git-askpass", which git runs when it needs a name or a password. */
  readonly askpass: string;
  /** The folder that holds the code hosts' sign-ins. */
  readonly signInDir: string;
  /** The hosts the app signs in to, each with its port when it names one. */
  readonly hosts: readonly string[];
}

type Environment = Readonly<Record<string, string>>;

let configured: GitSignIn | undefined;

/** From now on git signs in to these hosts as the app does, in every child. A later call replaces this one. */
export function configureGitSignIn(signIn: GitSignIn): void {
  configured = signIn;
}

/**
 * What makes git ask the app for these hosts: an empty helper for an address clears every helper that the
 * person's own configuration names for it, and git then turns to the askpass program.
 */
export function gitSignInEnv(env: Environment): Environment {
  if (configured === undefined || configured.hosts.length === 0) return {};
  const { askpass, signInDir, hosts } = configured;
  const addresses = hosts.flatMap((host) => [`https://${host}`, `http://${host}`]);
  const before = Number(env.GIT_CONFIG_COUNT ?? 0);
  return {
    ...Object.fromEntries(
      addresses.flatMap((address, index) => [
        [`GIT_CONFIG_KEY_${before + index}`, `credential.${address}.helper`],
        [`GIT_CONFIG_VALUE_${before + index}`, ''],
      ]),
    ),
    GIT_CONFIG_COUNT: String(before + addresses.length),
    GIT_ASKPASS: askpass,
    GIT_TERMINAL_PROMPT: '0',
    AMBROVEX_ASKPASS_NODE: process.execPath,
    AMBROVEX_ASKPASS_MODULE: fileURLToPath(new URL('./gitAskpass.ts', import.meta.url)),
    AMBROVEX_ASKPASS_SIGN_INS: signInDir,
    AMBROVEX_ASKPASS_HOSTS: hosts.join(' '),
    ...(env.GIT_ASKPASS && env.GIT_ASKPASS !== askpass ? { AMBROVEX_ASKPASS_BEFORE: env.GIT_ASKPASS } : {}),
  };
}
