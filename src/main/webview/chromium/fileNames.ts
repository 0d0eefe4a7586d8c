/** What a computer without a person, such as a bare server, speaks. */
const PLAIN_LOCALES: readonly string[] = ['', 'C', 'POSIX'];

/** The environment for programs that open files: in a plain locale they would find none with an accent in its name. */
export function readingAnyFileName(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  if (!PLAIN_LOCALES.includes(locale)) return env;
  return { ...env, [env.LC_ALL ? 'LC_ALL' : 'LC_CTYPE']: 'C.UTF-8' };
}
