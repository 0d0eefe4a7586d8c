import { railStore } from '../rails/railStore.ts';
import { type AskedVia, pushPanelAsk } from './panelAsks.ts';

/** A panel that was folded has its page a moment later. */
const FRAMES_WAITED = 30;

/** Runs a header button or a command of a panel's. A folded panel opens to hear of it. */
export function askPanel(
  panelId: string,
  { name, takesKeyboard = false }: { readonly name: string; readonly takesKeyboard?: boolean | undefined },
  via: AskedVia,
): void {
  if (railStore.isCollapsed(panelId)) railStore.toggleCollapsed(panelId);
  if (takesKeyboard) giveKeyboard(panelId, FRAMES_WAITED);
  pushPanelAsk(panelId, name, via);
}

function giveKeyboard(panelId: string, frames: number): void {
  const page = document.querySelector<HTMLElement>(`[data-side-panel="${CSS.escape(panelId)}"] iframe`);
  if (page) page.focus();
  else if (frames > 0) requestAnimationFrame(() => giveKeyboard(panelId, frames - 1));
}
