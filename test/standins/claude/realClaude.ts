import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';

/** The real clients that this run of the tests may start, as `AMBROVEX_TEST_CLAUDE` names them. */
export const REAL_CLIENTS = (process.env.AMBROVEX_TEST_CLAUDE ?? '').split(delimiter).filter(Boolean);

const LOGIN_MS = 8 * 3_600_000;

/**
 * The real Claude Code client with a home folder of its own and a login that is made up. It asks the model at the address
 * given and reaches nobody else, so it needs no account.
 */
export class RealClaude {
  readonly folder = mkdtempSync(join(tmpdir(), 'real-claude-'));
  readonly home = join(this.folder, 'home');
  readonly configDir = join(this.home, '.claude');
  readonly executable: string;
  readonly #modelUrl: string;

  constructor(executable: string, modelUrl: string) {
    this.executable = executable;
    this.#modelUrl = modelUrl;
    mkdirSync(this.configDir, { recursive: true });
    const claudeAiOauth = {
      accessToken: 'sk-ant-oat01-none',
      refreshToken: 'sk-ant-ort01-none',
      expiresAt: Date.now() + LOGIN_MS,
      scopes: ['user:inference', 'user:profile'],
      subscriptionType: 'max',
    };
    writeFileSync(join(this.configDir, '.credentials.json'), JSON.stringify({ claudeAiOauth }), {
      mode: 0o600,
    });
  }

  get env(): Readonly<Record<string, string>> {
    return {
      AMBROVEX_CLAUDE_CLI: this.executable,
      ANTHROPIC_BASE_URL: this.#modelUrl,
      HOME: this.home,
      USER: 'ada',
      PATH: '/usr/bin:/bin',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      DISABLE_AUTOUPDATER: '1',
      http_proxy: 'http://127.0.0.1:9',
      https_proxy: 'http://127.0.0.1:9',
      NO_PROXY: '127.0.0.1',
    };
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
