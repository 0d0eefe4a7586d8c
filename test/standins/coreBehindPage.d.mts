import type { TestContext } from 'node:test';
import type { PageHost } from '../../src/main/webview/page/host.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';

/**
 * A core as pages reach it; it stops with the test. Declared apart from its code, the core isn't checked a second time
 * with the tests of pages.
 */
export function coreBehindPage(t: TestContext): Promise<{
  readonly host: PageHost;
  readonly tell: (event: ZwEvent) => void;
}>;
