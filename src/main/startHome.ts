import type { HostCapabilities } from '../core/host.ts';
import { type Core, startCore } from '../core/index.ts';
import { assertSavedDataCompatible } from '../core/storage/database.ts';
import { privateCopy } from '../core/storage/dataFolder/privateCopy.ts';
import {
  keepRecordBeforeSourceRun,
  recordPersistedFormat,
} from '../core/storage/dataFolder/sourceRunCopy.ts';
import { computerLanguage } from './computerLanguage.ts';
import { savedDataOpen } from './starter.ts';

/**
 * Starts this computer's own core. A run from source on the person's own data keeps a copy of the record first: it may
 * change the record in ways that the installed app can't read.
 */
export async function startHome(host: HostCapabilities): Promise<Core> {
  const { userDataDir, sourceOnOwnData } = host.app;
  if (sourceOnOwnData) {
    // A copy of a damaged record must not take the place of a good one.
    assertSavedDataCompatible(userDataDir);
    await keepRecordBeforeSourceRun(userDataDir, privateCopy);
  }
  if (host.app.starter) savedDataOpen(host.app.starter);
  const core = await startCore(host, { computerLanguage: computerLanguage() });
  recordPersistedFormat(userDataDir);
  return core;
}
