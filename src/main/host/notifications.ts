import type { HostNotice, HostNotifications } from '../../core/host.ts';
import type { ShownNotice, WebView } from '../webview/webview.ts';

export interface CardNotices extends HostNotifications {
  /** The card whose notice was clicked, answered once. */
  takeNotifiedCard(): string | null;
}

/**
 * Shows notices through the system, the newest of each card, or of each title where it names none. A click brings the
 * app's window to the front, and the card of the notice in it.
 */
export function cardNotices(webView: Pick<WebView, 'windows' | 'canNotify' | 'showNotice'>): CardNotices {
  const shown = new Map<string, ShownNotice>();
  let notifiedCard: string | null = null;

  const comeForward = (cardId: string | undefined) => {
    const window = webView.windows[0];
    // The app ends with its last window: a notice that is clicked later leads nowhere.
    if (window === undefined) return;
    if (cardId !== undefined) notifiedCard = cardId;
    window.show().catch((error) => console.error('[ambrovex] the window did not come forward:', error));
    if (cardId !== undefined) window.push('amx:cards:notified', {});
  };

  return {
    get supported() {
      return webView.canNotify;
    },
    takeNotifiedCard() {
      const taken = notifiedCard;
      notifiedCard = null;
      return taken;
    },
    show({ title, body, cardId }: HostNotice) {
      const key = cardId ?? title;
      shown.get(key)?.close();
      const notice = webView.showNotice({
        title,
        body,
        onClick: () => comeForward(cardId),
        onClose: () => {
          if (shown.get(key) === notice) shown.delete(key);
        },
      });
      shown.set(key, notice);
    },
  };
}
