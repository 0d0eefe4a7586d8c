import { errorWords } from '../../../../shared/common/errorWords.ts';
import type { PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import type { PluginHost } from '../host/pluginHost.ts';
import { PersonalPlugins } from './personalPlugins.ts';
import type { HeardPanels } from './personalSnapshot.ts';

export interface SnapshotSource {
  readonly list: () => Promise<PersonalSnapshot>;
  readonly onSnapshot: (listener: (snapshot: PersonalSnapshot) => void) => () => void;
}

export interface StartedPlugins {
  /** Reads them again, after the window may have missed a push. */
  readonly refresh: () => Promise<void>;
  readonly stop: () => void;
}

/**
 * Keeps the window's panels as the home last said. An answer that a push has overtaken is dropped: it would bring back a panel
 * that has gone.
 */
export function startPersonalPlugins(
  host: Pick<PluginHost, 'registerPlugin'>,
  source: SnapshotSource,
  warn: (message: string) => void,
  heard: (heard: HeardPanels | null) => void = () => {},
): StartedPlugins {
  const plugins = new PersonalPlugins(host, warn);
  let newest = 0;
  const take = (snapshot: PersonalSnapshot) => {
    plugins.apply(snapshot);
    heard({ snapshot, leftOut: plugins.leftOut });
  };
  const end = source.onSnapshot((snapshot) => {
    newest += 1;
    take(snapshot);
  });
  const refresh = async () => {
    newest += 1;
    const asked = newest;
    try {
      const snapshot = await source.list();
      if (asked === newest) take(snapshot);
    } catch (error) {
      warn(`the panels can't be read: ${errorWords(error)}`);
    }
  };
  void refresh();
  return {
    refresh,
    stop() {
      newest += 1;
      end();
      plugins.clear();
      heard(null);
    },
  };
}
