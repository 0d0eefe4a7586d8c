import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { ComposerNoticeView } from '../../composer/ComposerNoticeView.tsx';
import { MainMessage } from '../../composer/MainMessage.tsx';
import { LAST_TURN_LANE, LastTurn } from '../../lastTurn/LastTurn.tsx';
import { SharingNotice } from './SharingNotice.tsx';
import { VoiceLine } from './VoiceLine.tsx';

/** The foot of the window: the last turn, the main message, and the notices under it. */
export function PromptDock() {
  return (
    // The last turn has its whole lane, filled or not: what stands above never moves for a message.
    <div className="window-prompt-dock" style={{ paddingTop: LAST_TURN_LANE }} data-prompt-dock>
      <div className="window-prompt">
        <LastTurn />
        <MainMessage />
      </div>
      <PromptNotices>
        <ComposerNoticeView />
        <VoiceLine />
        <SharingNotice />
      </PromptNotices>
    </div>
  );
}

/** What hangs under the main message. Its height lifts the message's foot, so that the two never meet. */
function PromptNotices({ children }: { readonly children?: ReactNode }) {
  const area = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = area.current;
    if (!element) return;
    const root = document.documentElement;
    const sizes = new ResizeObserver(() => {
      root.style.setProperty('--prompt-notices', `${element.offsetHeight}px`);
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return (
    <div ref={area} className="prompt-notices" data-prompt-notices>
      {children}
    </div>
  );
}
