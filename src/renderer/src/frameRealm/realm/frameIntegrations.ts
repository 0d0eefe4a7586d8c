import type { PanelIntegrations } from '../../../../shared/panels/contract.ts';
import { panelEventKey } from '../../../../shared/panels/frameConfig.ts';
import type { PanelEventEntry } from '../../../../shared/panels/panelEvents.ts';
import type { FrameBridge } from '../frameBridge.ts';

/** The integrations that a panel may use. Their events come through its own store. */
export function frameIntegrations(
  bridge: Pick<FrameBridge, 'action' | 'on' | 'store'>,
): Pick<PanelIntegrations, 'on'> {
  return {
    on(name, event, listener) {
      const key = panelEventKey(name, event);
      const read = () => bridge.store({ op: 'get', key }).then((entry) => eventEntry(entry));
      const complain = (error: unknown) => console.warn(`integrations.on "${name}" ${event}:`, error);
      let seen: number | undefined;
      let isOver = false;
      // What was there before is no news; what comes meanwhile waits for that to be known.
      let turn = read().then((entry) => {
        seen = entry?.at;
      }, complain);
      const end = bridge.on('store', (changed) => {
        if (changed !== key) return;
        turn = turn.then(read).then((entry) => {
          // It may have stopped listening while the event was read.
          if (isOver || !entry || entry.at === seen) return;
          seen = entry.at;
          listener(entry.items);
        }, complain);
      });
      return () => {
        isOver = true;
        end();
      };
    },
  };
}

function eventEntry(value: unknown): PanelEventEntry | undefined {
  const entry: Partial<PanelEventEntry> = Object(value);
  return typeof entry.at === 'number' ? { at: entry.at, items: entry.items ?? [] } : undefined;
}
