import { useEffect, useLayoutEffect } from 'react';
import { KeyHints } from '../../commands/KeyHints.tsx';
import { markShellPainted } from '../../design/index.ts';
import { FirstRunGate } from '../../firstRun/FirstRunGate.tsx';
import { CommandSearch } from '../../search/CommandSearch.tsx';
import { SettingsScreen } from '../../settings/SettingsScreen.tsx';
import { useShellStore } from '../../state/shell.ts';
import { PromptDock } from './PromptDock.tsx';
import { Stage } from './Stage.tsx';
import { TopBar } from './TopBar.tsx';
import './Window.css';

/**
 * The window's frame. Each place holds the parts that are there, and takes no room without them. A part that the focus
 * can move to is marked `data-window-region`.
 */
export function Window() {
  const view = useShellStore((state) => state.view);
  useLayoutEffect(() => {
    document.documentElement.dataset.windowView = view;
  }, [view]);
  useEffect(() => {
    const frame = requestAnimationFrame(markShellPainted);
    return () => cancelAnimationFrame(frame);
  }, []);
  return (
    <div className="window">
      <TopBar />
      <div className="window-home" inert={view !== 'home'}>
        <Stage />
        <div className="window-rail" data-rail="left" />
        <div className="window-rail" data-rail="right" />
        <PromptDock />
        <FirstRunGate />
      </div>
      {view === 'settings' && <SettingsScreen />}
      <KeyHints />
      <CommandSearch />
    </div>
  );
}
