import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Control, type Launch, type Orders, ordersFile, readControls, readLaunches } from './orders.ts';

const PROGRAM = join(import.meta.dirname, 'client.ts');

/**
 * A Claude Code client for one test, with a home folder of its own: no client, login or file of this machine is
 * found, run or read. Its model is whatever listens at the address given.
 */
export class StandInClaude {
  readonly folder = mkdtempSync(join(tmpdir(), 'standin-claude-'));
  readonly home = join(this.folder, 'home');
  readonly configDir = join(this.home, '.claude');
  readonly executable = join(this.folder, 'claude');
  readonly #modelUrl: string;

  constructor(modelUrl = 'http://127.0.0.1:9', orders: Orders = {}) {
    this.#modelUrl = modelUrl;
    mkdirSync(this.configDir, { recursive: true });
    this.order(orders);
    writeFileSync(this.executable, this.script);
    chmodSync(this.executable, 0o755);
  }

  /** The program itself, which starts the stand-in on this Node.js. */
  get script(): string {
    const start = [
      `STANDIN_CLAUDE_FOLDER='${this.folder}'`,
      'exec',
      `'${process.execPath}'`,
      `'${PROGRAM}'`,
      '"$@"',
    ];
    return `#!/bin/sh\n${start.join(' ')}\n`;
  }

  /** What the app's own environment holds when it starts this client. */
  get env(): Readonly<Record<string, string>> {
    return {
      AMBROVEX_CLAUDE_CLI: this.executable,
      ANTHROPIC_BASE_URL: this.#modelUrl,
      HOME: this.home,
      USER: 'ada',
      PATH: '/usr/bin:/bin',
    };
  }

  /** Replaces what the client is told to do from its next start on. */
  order(orders: Orders): void {
    writeFileSync(ordersFile(this.folder), JSON.stringify(orders));
  }

  /** Every start so far that was not for a short command. */
  get conversations(): readonly Launch[] {
    return readLaunches(this.folder).filter(({ args }) => args[0] !== '--version' && args[0] !== 'auth');
  }

  get launches(): readonly Launch[] {
    return readLaunches(this.folder);
  }

  /** What its sessions were asked besides their messages, in order. */
  get controls(): readonly Control[] {
    return readControls(this.folder);
  }

  remove(): void {
    rmSync(this.folder, { recursive: true, force: true });
  }
}
