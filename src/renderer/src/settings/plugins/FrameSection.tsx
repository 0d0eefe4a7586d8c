/*
 * Shows a plugin's page in a frame that fills its Settings tab. What the section reads goes
 * through `usePanelView` into the frame's state, and keys pressed in the frame come back through
 * `onKey`. Content and state are memoized, so that a render for another reason hands `FrameView`
 * the same objects.
 */
import { useMemo, useRef } from 'react';
import type { OfferedKey } from '../../../../shared/keyboard/typing.ts';
import type { PanelViewState } from '../../../../shared/panels/frameConfig.ts';
import { ignored } from '../../common/ignored.ts';
import { FrameView, type ShownFrame } from '../../frameRealm/FrameView.tsx';
import { frameLook } from '../../frameRealm/frameLook.ts';
import { frameHome } from '../../panels/frame/frameHome.ts';
import { mountedPage } from '../../panels/frame/mountedPage.ts';
import { usePanelView } from '../../panels/frame/usePanelView.ts';
import type { PluginSection } from '../../panels/host/pluginHost.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './FrameSection.css';

/** A plugin's section of Settings. It shows what its plugin reads, and can ask for nothing else. */
export function FrameSection({ section }: { readonly section: PluginSection }) {
  const { id, label, frame, reads } = section;
  const { theme, colors } = useShellStore(({ appearance }) => frameLook(appearance));
  const shown = useRef<ShownFrame>(null);
  const view = usePanelView(reads);
  // `keys` stays empty, so `view` is the one thing that can change the state.
  const state = useMemo((): PanelViewState => ({ view, keys: {} }), [view]);
  const content = useMemo(
    () => frame && mountedPage({ kind: 'panel', id, ...frame, reads: [...reads], fill: true }),
    [id, frame, reads],
  );
  // Stands after the hooks, since React needs them to run in the same order on each render. A
  // section without a `frame` shows nothing.
  if (!content) return null;
  const onKey = (press: OfferedKey) => {
    // Escape leaves Settings for home and is not offered on. Other keys go out with the frame's
    // name, or null while there is no frame element.
    if (press.key === 'Escape') shellStore.getState().setView('home');
    else ambrovex.keyboard.offer(press, shown.current?.element()?.name ?? null).catch(ignored);
  };
  return (
    <div className="settings-frame" data-settings-frame={id}>
      <FrameView
        ref={shown}
        content={content}
        spec={{ pluginId: section.pluginId, reads, onKey }}
        title={label}
        theme={theme}
        colors={colors}
        width="panel"
        isHeld={false}
        minHeight={0}
        fills
        state={state}
        home={frameHome}
      />
    </div>
  );
}
