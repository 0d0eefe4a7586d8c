/*
 * Builds the parts that report usage and ties them together with callbacks. The reporter asks for
 * its destinations and for a turn's words when it needs them, and gets the destinations of the
 * captain's own connection followed by the company's. The connection is told the company's hosts,
 * so that it can stand aside for them.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { AccountVault } from '../accounts/accountVault.ts';
import { allowsCostReports } from '../claude/access/accessSettings.ts';
import { readPersonSettings } from '../claude/access/personSettings.ts';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostApp } from '../host.ts';
import type { ObserveService } from '../observe/observeService.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import type { AppKeys } from '../secrets/contract.ts';
import { CompanyDestination } from './companyDestination.ts';
import { wordsIn } from './reportedCall.ts';
import { USAGE_CONNECTION_FILE, UsageConnection } from './usageConnection.ts';
import { UsageReporter } from './usageReporter.ts';

/** A runtime may write down what was said only after it told what that used. */
const WORDS_LATE_MS = 1_000;

export interface UsageReportGround {
  readonly host: { readonly app: Pick<HostApp, 'version'> };
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly appKeys: AppKeys;
  readonly accounts: Pick<AccountVault, 'binding' | 'list'>;
  readonly observe: Pick<ObserveService, 'said'>;
}

/** Reports what the crew uses to the collector that the captain named, and to their company's. */
export function createUsageReport({ host, paths, appKeys, accounts, observe }: UsageReportGround) {
  // A call without an account, or with one that has no binding, counts as not the client's.
  const isClaudeClient = (accountId: string | undefined) =>
    accountId !== undefined && accounts.binding(accountId)?.via === 'default-login';
  // Worked out once, whereas `companyDestination` gets `hostEnv` itself and can read the
  // environment again.
  const configDir = defaultClaudeConfigDir(hostEnv());
  const usageConnection = new UsageConnection({
    file: dataPath(paths.userData, USAGE_CONNECTION_FILE),
    keys: appKeys,
  });
  const companyDestination = new CompanyDestination({
    env: hostEnv,
    settings: () => readPersonSettings(configDir),
    costReportingAllowed: () => allowsCostReports(configDir),
    email: () => accounts.list().find(({ id, label }) => isClaudeClient(id) && label.includes('@'))?.label,
  });
  const usageReporter = new UsageReporter({
    version: host.app.version,
    isClaudeClient,
    // Put together anew at each call, so a connection saved or removed since the last one counts
    // at once.
    destinations: () => [
      ...usageConnection.destinations(companyDestination.hosts),
      ...companyDestination.destinations(),
    ],
    // The end moves by as much as the wait: a turn that ended at 5000 is read at 6000 or later,
    // and up to 6000. `ref: false` keeps the wait from holding the process open.
    turnWords: async (taskId, from, to) => {
      await delay(WORDS_LATE_MS, undefined, { ref: false });
      return wordsIn(await observe.said(taskId, from, to + WORDS_LATE_MS));
    },
  });
  return { usageConnection, companyDestination, usageReporter };
}
