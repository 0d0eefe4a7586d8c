import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { PERSONAL_ENTRY_FILES } from '../../shared/panels/panelFiles.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostCapabilities } from '../host.ts';
import { compilePersonalModule } from '../personal/compiler/compilePersonalModule.ts';
import { PersonalCompileError } from '../personal/compiler/personalCompileError.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import type { PersonalStore } from '../personal/personalStore.ts';
import type { PanelsSwitch } from '../preferences/panelsSwitch.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { AppDatabase } from '../storage/database.ts';
import { PluginFetcher } from './pluginFetcher.ts';
import { PluginInstaller } from './pluginInstaller.ts';
import { PluginRecords } from './pluginRecords.ts';

export interface PluginsGround {
  readonly db: AppDatabase;
  readonly host: Pick<HostCapabilities, 'app'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly paths: Pick<AppPaths, 'pluginsDir' | 'pluginsStagingDir'>;
  readonly cards: Pick<CardService, 'has' | 'hostCards'>;
  readonly personalStore: Pick<PersonalStore, 'empty'>;
  readonly personalExtensions: Pick<PersonalExtensions, 'holderOf'>;
  readonly panelsSwitch: Pick<PanelsSwitch, 'get'>;
  readonly runbooks: Runbooks;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What others made and the captain adds. */
export function createPlugins(ground: PluginsGround) {
  const { db, host, ticker, paths, cards, personalStore, panelsSwitch, runbooks, broadcastEvent } = ground;
  const { personalExtensions } = ground;
  const homePlugins = new PluginInstaller({
    stagingDir: paths.pluginsStagingDir,
    pluginsDir: paths.pluginsDir,
    records: new PluginRecords(db, ticker.now),
    fetcher: new PluginFetcher(),
    cards,
    holderOf: (id) => personalExtensions.holderOf(id),
    areShown: () => panelsSwitch.get().enabled,
    compileFault: (id, dir, outputDir) => compileFault(id, dir, outputDir, host.app.version),
    emptyStore: (id) => personalStore.empty(id),
    runbooks,
    tell: (text) => broadcastEvent({ type: 'personalized', text }),
  });
  runbooks.followAdded(() => homePlugins.runbooks());
  return { homePlugins };
}

async function compileFault(
  extensionId: string,
  extensionDir: string,
  cacheRoot: string,
  builtFor: string,
): Promise<string | undefined> {
  try {
    for (const kind of ['panel', 'server'] as const) {
      if (!existsSync(join(extensionDir, PERSONAL_ENTRY_FILES[kind]))) continue;
      await compilePersonalModule({ extensionId, extensionDir, kind, cacheRoot, builtFor });
    }
  } catch (error) {
    if (error instanceof PersonalCompileError) return error.message;
    throw error;
  }
}
