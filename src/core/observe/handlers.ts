import { handlers } from '../dispatcher/handlers.ts';
import type { PanelMountsHolder } from '../personal/building/panelMountsHolder.ts';
import type { PanelsSwitch } from '../preferences/panelsSwitch.ts';
import type { CrewLiveText } from '../tasks/transcript/crewLiveText.ts';
import { OBSERVE_DISABLED_MESSAGE, type ObserveService } from './observeService.ts';

export interface ObserveAnswers {
  readonly observe: Pick<ObserveService, 'enabled' | 'list' | 'detail'>;
  readonly crewLiveText: Pick<CrewLiveText, 'read'>;
  readonly panelsSwitch: Pick<PanelsSwitch, 'get'>;
  readonly panelMounts: Pick<PanelMountsHolder, 'newest'>;
}

export function observeHandlers({ observe, crewLiveText, panelsSwitch, panelMounts }: ObserveAnswers) {
  return handlers({
    'amx:observe:enabled': () => observe.enabled,
    'amx:observe:sessions': async () => ({
      sessions: await observe.list(),
      panels: {
        ...panelsSwitch.get(),
        mounts: panelMounts.newest.filter(({ kind }) => kind !== 'builtin'),
      },
    }),
    'amx:observe:session': (id) => observe.detail(id),
    'amx:observe:live': (id) => {
      if (!observe.enabled) throw new Error(OBSERVE_DISABLED_MESSAGE);
      return { id, text: crewLiveText.read(id, null).text };
    },
  });
}
