import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isSafeCardHref } from '../../shared/cardMarkup/links.ts';

/**
 * Git asks this as its credential helper, which gives name and token in one answer, or runs it with a question such as "Password for 'https://name@host': " and reads the answer from the
 * output. A configured host without a sign-in gets none, and git fails; nor does one whose address would carry
 * the token unencrypted to another computer. A question about any other host goes to the program that the
 * person set up for it.
 */

interface SignIn {
  readonly token?: string;
  readonly login?: string;
  readonly gitUser?: string;
  /** The command-line program that holds the token, where the sign-in was made through one. */
  readonly program?: string;
}

const PROGRAM_LIMIT_MS = 10_000;

const question = process.argv[2] ?? '';
const address = question === 'credential' ? askedHost() : /'([a-z]+:\/\/[^']+)'/.exec(question)?.[1];
const url = address !== undefined && URL.canParse(address) ? new URL(address) : undefined;
const isOurs = url !== undefined && process.env.AMBROVEX_ASKPASS_HOSTS?.split(' ').includes(url.host);

if (question === 'credential') {
  if (isOurs) answerBoth(url);
} else if (isOurs) answer(url);
else askThePersonsOwn();

/** Git names the host on lines of "name=value". */
function askedHost(): string | undefined {
  const asked = new Map(
    readFileSync(0, 'utf8')
      .split('\n')
      .map((line) => [line.slice(0, line.indexOf('=')), line.slice(line.indexOf('=') + 1)]),
  );
  return asked.has('host') ? `${asked.get('protocol')}://${asked.get('host')}` : undefined;
}

/** Without a whole sign-in it says nothing, and git asks its questions. */
function answerBoth({ href, hostname }: URL): void {
  const signIn = isSafeCardHref(href) ? readSignIn(hostname) : undefined;
  const user = signIn && userOf(signIn);
  const token = signIn && tokenOf(signIn, hostname);
  if (user && token) process.stdout.write(`username=${user}\npassword=${token}\n`);
}

function answer({ href, hostname }: URL): void {
  const signIn = isSafeCardHref(href) ? readSignIn(hostname) : undefined;
  const word = signIn && (question.startsWith('Username') ? userOf(signIn) : tokenOf(signIn, hostname));
  if (word) process.stdout.write(`${word}\n`);
  else process.exitCode = 1;
}

function readSignIn(hostname: string): SignIn | undefined {
  try {
    const folder = process.env.AMBROVEX_ASKPASS_SIGN_INS ?? '';
    return JSON.parse(readFileSync(join(folder, hostname, 'sign-in.json'), 'utf8'));
  } catch {
    return undefined;
  }
}

function userOf({ gitUser, login }: SignIn): string | undefined {
  return gitUser ?? login;
}

function tokenOf({ token, program }: SignIn, hostname: string): string | undefined {
  if (token || program === undefined) return token;
  return run(program, ['auth', 'token', '--hostname', hostname]);
}

/** In git's own order, after the variable that this program took the place of. */
function askThePersonsOwn(): void {
  const program =
    process.env.AMBROVEX_ASKPASS_BEFORE ||
    run('git', ['config', '--get', 'core.askPass']) ||
    process.env.SSH_ASKPASS;
  const word = program ? run(program, [question]) : undefined;
  if (word === undefined) process.exitCode = 1;
  else process.stdout.write(`${word}\n`);
}

function run(program: string, words: readonly string[]): string | undefined {
  try {
    const printed = execFileSync(program, words, {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'inherit'],
      timeout: PROGRAM_LIMIT_MS,
    });
    return printed.replace(/\r?\n$/, '');
  } catch {
    return undefined;
  }
}
