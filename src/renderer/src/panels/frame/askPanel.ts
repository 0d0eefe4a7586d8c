import { pluginHost } from '../host/pluginHost.ts';
import { openPanel } from '../rails/openPanels.ts';
import { railFolds } from '../rails/railFolds.ts';
import { railStore } from '../rails/railStore.ts';
import { type AskedVia, pushPanelAsk } from './panelAsks.ts';

/** A panel that was folded has its page a moment later. */
const FRAMES_WAITED = 30;

/** Runs a header button or a command of a panel's. A folded panel opens to hear of what the window doesn't do itself. */
export function askPanel(
  panelId: string,
  { name, takesKeyboard = false }: { readonly name: string; readonly takesKeyboard?: boolean | undefined },
  via: AskedVia,
): void {
  const panel = pluginHost.sidePanels.list().find(({ id }) => id === panelId);
  const act = panel?.acts?.[name];
  if (act) {
    act();
    return;
  }
  if (panel) openPanel(panel);
  if (takesKeyboard) {
    bringOutOfMore(panelId);
    giveKeyboard(panelId, FRAMES_WAITED);
  }
  pushPanelAsk(panelId, name, via);
}

/** Nobody types into a panel that its rail has no room for. */
function bringOutOfMore(panelId: string): void {
  const { left = [], right = [] } = railFolds.get() ?? {};
  if ([...left, ...right].includes(panelId)) railStore.pick(panelId, pluginHost.sidePanels.list());
}

function giveKeyboard(panelId: string, frames: number): void {
  const page = document.querySelector<HTMLElement>(`[data-side-panel="${CSS.escape(panelId)}"] iframe`);
  if (page?.checkVisibility()) page.focus();
  else if (frames > 0) requestAnimationFrame(() => giveKeyboard(panelId, frames - 1));
}
