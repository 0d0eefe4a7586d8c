/**
 * Stands in for the person's Claude Code client in tests: the same arguments, messages and files, with the model
 * that `ANTHROPIC_BASE_URL` names. `standIn.ts` makes the program that starts it.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { browserFile, noteLaunch, readOrders } from './orders.ts';

/**
 * The folder is taken out of `env`, so the noted launch shows only what the starting program
 * passed on otherwise.
 */
const { STANDIN_CLAUDE_FOLDER: folder = '', ...env } = process.env;
const orders = readOrders(folder);
const args = process.argv.slice(2);
const configDir = process.env.CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude');
/**
 * Variables that are set but empty are left out of the note.
 */
const given = Object.fromEntries(
  Object.entries(env).flatMap(([name, value]) => (value ? [[name, value]] : [])),
);
// Noted before any order is followed, so launches that fail or say nothing are on record too.
noteLaunch(folder, { pid: process.pid, args, cwd: process.cwd(), env: given });

// The order of the branches decides: a client told to fail or to stay silent does so for
// `--version` and `auth` as well.
if (orders.failsToStart !== undefined) {
  process.stderr.write(orders.failsToStart);
  process.exitCode = 1;
} else if (orders.saysNothing) {
  // The timer has no work; it keeps the process alive without output.
  setInterval(() => {}, 60_000);
} else if (args[0] === '--version') {
  process.stdout.write(`${orders.version ?? '99.0.0'} (Claude Code)\n`);
} else if (args[0] === 'auth') {
  await answerAuth(args[1]);
} else {
  // Short commands answer without loading what a conversation takes.
  const { converse } = await import('./converse.ts');
  converse(args, configDir, folder, orders);
}

async function answerAuth(command: string | undefined): Promise<void> {
  const login = join(configDir, '.credentials.json');
  if (command === 'login' && orders.opensBrowser) {
    // The child inherits the standard streams, so it holds them open for up to 60 seconds after
    // this process has ended. `unref` lets this process end without waiting for it, and the noted
    // pid lets others find it.
    const browser = spawn('sleep', ['60'], { stdio: 'inherit' });
    writeFileSync(browserFile(folder), String(browser.pid));
    browser.unref();
  }
  if (command === 'status') {
    const loggedIn = existsSync(login);
    const account = loggedIn
      ? { authMethod: 'claude.ai', email: 'ada@example.com', subscriptionType: 'max' }
      : {};
    process.stdout.write(orders.status ?? JSON.stringify({ loggedIn, ...account }));
  } else if (command === 'logout') {
    // With `force`, logging out without a login file is no error.
    rmSync(login, { force: true });
  } else if (orders.refusesLogin !== undefined) {
    process.stderr.write(orders.refusesLogin);
    // Setting the code instead of exiting lets the words on standard error get out first.
    process.exitCode = 1;
  } else if (orders.loginCode !== undefined && (await askForCode()) !== orders.loginCode) {
    process.stderr.write('Login failed: Invalid authorization code');
    process.exitCode = 1;
  } else {
    mkdirSync(configDir, { recursive: true });
    // The pid in the token tells logins by different processes apart. It expires one hour after
    // the login.
    const claudeAiOauth = {
      accessToken: `token-${process.pid}`,
      refreshToken: 'refresh',
      expiresAt: Date.now() + 3_600_000,
      subscriptionType: 'max',
    };
    writeFileSync(login, JSON.stringify({ claudeAiOauth }));
  }
}

async function askForCode(): Promise<string> {
  process.stdout.write(
    "If the browser didn't open, visit: https://claude.example/oauth?state=s\n\nPaste the code here > ",
  );
  // Returns at the first line; the loop ends without one when the input closes.
  for await (const line of createInterface(process.stdin)) return line;
  return '';
}
