import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { writeOwnerOnlyFile } from '../../src/core/common/ownerOnlyFile.ts';

/** What the service behind Codex knows, and how this Codex behaves. */
export interface CodexService {
  resets: number;
  /** The keys that a reset was spent under. */
  spent: string[];
  version: string;
  /** Who signs in on the page; null for a sign-in that fails, absent for one that never ends. */
  signsInAs?: string | null;
  /** Its allowance can't be read. */
  isOffline?: boolean;
  /** It falls silent once its service has taken the key, and "dies" or waits to be ended. */
  breaksOff?: 'dies' | 'hangs' | undefined;
  /** There is nothing that a reset would fill. */
  isFull?: boolean;
  /** The requests so far, each with the key that it sent. */
  asked: string[];
}

/** A Codex on a search path of its own, with a service that outlives it. */
export class StandInCodex {
  readonly bin: string;
  readonly #state: string;

  constructor(folder: string, service: Partial<CodexService> = {}) {
    this.bin = join(folder, 'bin');
    this.#state = join(folder, 'codex-service.json');
    mkdirSync(this.bin, { recursive: true });
    const run = [process.execPath, import.meta.filename, this.#state].map((word) => `'${word}'`).join(' ');
    writeFileSync(join(this.bin, 'codex'), `#!/bin/sh\nexec ${run} "$@"\n`, { mode: 0o755 });
    const fresh = { resets: 2, spent: [], version: '0.155.1', asked: [] };
    saveService(this.#state, { ...fresh, ...service });
  }

  get executable(): string {
    return join(this.bin, 'codex');
  }

  get service(): CodexService {
    return readService(this.#state);
  }

  set(change: Partial<CodexService>): void {
    saveService(this.#state, { ...this.service, ...change });
  }
}

export function signCodexInAs(home: string, owner: string): void {
  mkdirSync(home, { recursive: true });
  const tokens = { id_token: 'i', access_token: 'a', refresh_token: 'r', account_id: owner };
  writeFileSync(join(home, 'auth.json'), JSON.stringify({ auth_mode: 'chatgpt', tokens }));
}

function readService(path: string): CodexService {
  return JSON.parse(readFileSync(path, 'utf8'));
}

/** Whole at once: the test reads it while a Codex writes. */
function saveService(path: string, service: CodexService): void {
  writeOwnerOnlyFile(path, JSON.stringify(service));
}

/** Speaks as `codex app-server` does: a line a message, and gone once nobody writes to it any more. */
function serve(state: string, home: string): void {
  const say = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);
  const change = (next: Partial<CodexService>) => saveService(state, { ...readService(state), ...next });
  const isSignedIn = () => existsSync(join(home, 'auth.json'));
  const lines = createInterface({ input: process.stdin });
  lines.on('close', () => process.exit(0));
  lines.on('line', (line) => {
    const { id, method, params } = JSON.parse(line);
    if (id === undefined) return;
    const service = readService(state);
    const key = params?.idempotencyKey;
    change({ asked: [...service.asked, key ? `${method} ${key}` : method] });
    const refuse = (message: string) => say({ id, error: { code: -32600, message } });
    if (method === 'initialize') {
      say({ id, result: { userAgent: 'codex', codexHome: home } });
      say({ method: 'configWarning', params: { summary: 'Something is missing.', details: null } });
    } else if (method === 'account/logout') {
      rmSync(join(home, 'auth.json'), { force: true });
      say({ id, result: {} });
    } else if (method === 'account/rateLimits/read') {
      if (service.isOffline || !isSignedIn()) refuse('failed to fetch codex rate limits');
      else say({ id, result: { rateLimits: {}, rateLimitResetCredits: { availableCount: service.resets } } });
    } else if (method === 'account/login/start') {
      const authUrl =
        'https://auth.codex.test/authorize?redirect_uri=http%3A%2F%2F127.0.0.1%3A1455%2Fauth%2Fcallback';
      say({ id, result: { type: 'chatgpt', loginId: 'l1', authUrl } });
      const { signsInAs } = service;
      if (signsInAs) {
        signCodexInAs(home, signsInAs);
        change({ isOffline: false });
      }
      if (signsInAs !== undefined) {
        const error = signsInAs === null ? 'denied' : null;
        say({ method: 'account/login/completed', params: { loginId: 'l1', success: !error, error } });
      }
    } else if (method === 'account/rateLimitResetCredit/consume') {
      const outcome = service.spent.includes(key)
        ? 'alreadyRedeemed'
        : service.isFull
          ? 'nothingToReset'
          : service.resets < 1
            ? 'noCredit'
            : 'reset';
      if (outcome === 'reset') change({ resets: service.resets - 1, spent: [...service.spent, key] });
      if (service.breaksOff === 'dies') process.kill(process.pid, 'SIGKILL');
      if (service.breaksOff === undefined) say({ id, result: { outcome } });
    } else refuse('unknown method');
  });
}

const [state, command] = process.argv.slice(2);
if (import.meta.main && state) {
  if (command === '--version') console.log(`codex-cli ${readService(state).version}`);
  else serve(state, process.env.CODEX_HOME ?? '');
}
