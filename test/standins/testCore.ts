import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { HostCapabilities } from '../../src/core/host.ts';
import type { Core, CoreOptions } from '../../src/core/index.ts';
import { linuxHost } from '../../src/main/host/linuxHost.ts';
import { keepRequestsHere } from './outsideFetch.ts';
import { PATIENCE_MS } from './patience.ts';
import { TEST_VERSION } from './testVersion.ts';

/** A folder of the test's own, gone once the test has closed everything. */
export function testFolder(t: Pick<TestContext, 'after'>): string {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-test-'));
  // Hooks run in the order in which they were made, and one that a hook makes runs last.
  t.after(() => t.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 })));
  return folder;
}

/**
 * The host of a program without a window, with what the test puts in its place. On a busy computer any command could
 * outlast the core's own cap, so a test says itself what goes on in the background.
 */
export function testHost(folder: string, instead: Partial<HostCapabilities> = {}): HostCapabilities {
  // No test waits for the start-up files of whoever runs it.
  delete process.env.SHELL;
  keepRequestsHere();
  const app = { version: TEST_VERSION, packaged: false, userDataDir: folder, flavor: 'dev' } as const;
  // No test reaches the keyring of whoever runs it, or has their computer ask them.
  const { secretCustody: _, freshAuthentication: __, ...host } = linuxHost(app);
  return { ...host, commandCapMs: PATIENCE_MS, ...instead };
}

/** A core on a folder of its own, or on the given host; it stops with the test. */
export async function testCore(
  t: TestContext,
  host?: HostCapabilities,
  options?: CoreOptions,
): Promise<Core> {
  // Most tests take only a folder from here, and are spared the whole core.
  const { startCore } = await import('../../src/core/index.ts');
  const core = await startCore(host ?? testHost(testFolder(t)), options);
  t.after(() => core.dispose());
  return core;
}
