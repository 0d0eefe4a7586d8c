import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { appearanceSchema } from '../../../shared/records/appearance.ts';
import { keep, readKept } from '../common/windowStorage.ts';
import { wearLook } from '../design/wearLook.ts';
import type { ShellStore } from '../state/shellStore.ts';

const LAST_LOOK = 'ambrovex.look';

export interface AppearancePushes {
  readonly settings: Pick<SteerwrightApi['settings'], 'onShellPreferences'>;
}

/**
 * Draws the page in the saved look and keeps it so, until the returned function is called. The look that the window
 * last wore is put on at once, so that it opens in it, and not in the usual one for a moment.
 */
export function followAppearance(
  store: ShellStore,
  api: AppearancePushes,
  root: HTMLElement = document.documentElement,
): () => void {
  const last = readKept(localStorage, LAST_LOOK, appearanceSchema);
  if (last) wearLook(root, last);
  let worn = store.getState().appearance;
  const ends = [
    store.subscribe(({ appearance }) => {
      if (appearance === worn) return;
      worn = appearance;
      wearLook(root, appearance);
      keep(localStorage, LAST_LOOK, appearance);
    }),
    api.settings.onShellPreferences(({ appearance }) => store.getState().applyAppearance(appearance)),
  ];
  void store.getState().loadAppearance();
  return () => {
    for (const end of ends) end();
  };
}
