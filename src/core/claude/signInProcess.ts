import { spawn } from 'node:child_process';
import { stripVTControlCharacters } from 'node:util';
import { afterLastWords } from '../common/lastWords.ts';
import { directEnvironment } from './client/environment.ts';
import { primeClaudeExecutable } from './client/find.ts';
import type { ClaudeRun } from './client/run.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from './client/words.ts';

export interface ClaudeSignInOptions {
  readonly configDir: string;
  /** The client opens the person's browser by itself. */
  readonly opensBrowser: boolean;
  /** Ends the client. */
  readonly signal: AbortSignal;
}

/** The client while it signs the person in. */
export interface ClaudeSignInProcess {
  /** The address of the sign-in page, or nothing when the client ended without telling one. */
  readonly link: Promise<string | undefined>;
  /** Hands over the code that the page showed. */
  enter(code: string): void;
  readonly ended: Promise<ClaudeRun>;
}

export type StartClaudeSignIn = (options: ClaudeSignInOptions) => Promise<ClaudeSignInProcess>;

const LINK = /https:\/\/[^\s"'<>]+/;
/** A browser of which nothing is seen. */
const NO_BROWSER = 'true';
/** How long the client's last words may come behind its exit. */
const LAST_WORDS_MS = 500;

/** A sign-in takes as long as the person does, so unlike the client's short commands it has no time of its own. */
export const startClaudeSignIn: StartClaudeSignIn = async ({ configDir, opensBrowser, signal }) => {
  const env = directEnvironment(configDir);
  const executable = await primeClaudeExecutable(env);
  if (executable === undefined) throw new Error(CLAUDE_CLIENT_MISSING_TEXT());
  signal.throwIfAborted();
  const client = spawn(executable, ['auth', 'login'], {
    env: opensBrowser ? env : { ...env, BROWSER: NO_BROWSER },
    stdio: 'pipe',
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  // Not with what it started: that is the person's browser.
  const stop = () => client.kill('SIGKILL');
  signal.addEventListener('abort', stop, { once: true });
  const link = Promise.withResolvers<string | undefined>();
  const ended = Promise.withResolvers<ClaudeRun>();
  const said = { stdout: '', stderr: '' };
  for (const stream of ['stdout', 'stderr'] as const) {
    client[stream].setEncoding('utf8').on('data', (words: string) => {
      said[stream] += stripVTControlCharacters(words);
      // An address counts once something follows it: until then it may be half of one.
      const found = LINK.exec(said[stream]);
      if (found && found.index + found[0].length < said[stream].length) link.resolve(found[0]);
    });
  }
  client.stdin.on('error', () => {
    // It ended before it read the code; its end tells the rest.
  });
  client.on('error', ended.reject);
  // The browser can keep its output open for as long as it runs.
  void afterLastWords(client, LAST_WORDS_MS).then(({ code }) => ended.resolve({ code: code ?? 1, ...said }));
  const over = () => {
    signal.removeEventListener('abort', stop);
    link.resolve(undefined);
  };
  ended.promise.then(over, over);
  return { link: link.promise, ended: ended.promise, enter: (code) => client.stdin.end(`${code}\n`) };
};
