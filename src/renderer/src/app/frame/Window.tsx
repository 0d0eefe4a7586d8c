/*
 * Lays out the whole window and decides when its heavier parts are loaded. Conditions in the
 * shell's store ask for the gate, the task summary, the pictures, Settings and the stopped notice,
 * while the side panels wait for the first frame. Each such part is undefined until its code is
 * there, so each is checked before it is drawn. The view that is drawn can lag behind the one in
 * the store while Settings loads.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import { KeyHints } from '../../commands/KeyHints.tsx';
import { late, useLate } from '../../common/late.ts';
import { markShellPainted } from '../../design/index.ts';
import { CommandSearch } from '../../search/CommandSearch.tsx';
import { isGateOpen } from '../../state/home/firstRunSlice.ts';
import { useShellStore } from '../../state/shell.ts';
import { PromptDock } from './PromptDock.tsx';
import { Stage } from './Stage.tsx';
import { TopBar } from './TopBar.tsx';
import './Window.css';

const FIRST_RUN = late(async () => (await import('../../firstRun/FirstRunGate.tsx')).FirstRunGate);
const TASK_SUMMARY = late(async () => (await import('../../records/TaskSummary.tsx')).TaskSummary);
const PICTURE_VIEWER = late(
  async () => (await import('../../cards/pictures/PictureViewer.tsx')).PictureViewer,
);
/**
 * Unlike its neighbours, this one calls what it imports: startPanels runs as part of the loading,
 * and what it gives is drawn as a component. Asking for it is therefore what starts the panels.
 */
const RAILS = late(async () => (await import('../../panels/startPanels.ts')).startPanels());
const SETTINGS = late(async () => (await import('../../settings/SettingsScreen.tsx')).SettingsScreen);

const COMMAND_NOTICE = late(async () => (await import('./CommandStoppedNotice.tsx')).CommandStoppedNotice);

/**
 * The window's frame. Each place holds the parts that are there, and takes no room without them. A part that the focus
 * can move to is marked `data-window-region`.
 */
export function Window() {
  const FirstRunGate = useLate(FIRST_RUN, useShellStore(isGateOpen));
  const TaskSummary = useLate(
    TASK_SUMMARY,
    useShellStore((state) => state.peekedTask !== null),
  );
  const PictureViewer = useLate(
    PICTURE_VIEWER,
    useShellStore((state) => state.viewedPictures !== null),
  );
  // The notice checks the same state again for itself, so it draws nothing once the command is
  // well, even if its code stays loaded.
  const CommandStoppedNotice = useLate(
    COMMAND_NOTICE,
    useShellStore(({ thisMac }) => thisMac.role === 'home' && thisMac.command !== undefined),
  );
  const wanted = useShellStore((state) => state.view);
  // If 'settings' is wanted but its code is not there yet, view is still 'home', so the home stays
  // in use and not inert behind an empty screen.
  const SettingsScreen = useLate(SETTINGS, wanted === 'settings');
  // The home stays as it is until Settings can take its place.
  const view = SettingsScreen ? wanted : 'home';
  const [isPainted, setPainted] = useState(false);
  // Each panel is a process of its own: the window itself comes first.
  const Rails = useLate(RAILS, isPainted);
  // A layout effect runs before the browser paints, so styles that go by this attribute change
  // together with the view.
  useLayoutEffect(() => {
    document.documentElement.dataset.windowView = view;
  }, [view]);
  // Runs once per mount. The flag is never set back, so the panels are asked for once the frame
  // has come and stay asked for.
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      markShellPainted();
      setPainted(true);
    });
    return () => cancelAnimationFrame(frame);
  }, []);
  // Only the home goes inert behind Settings. The top bar lies outside it, which keeps the button
  // that closes Settings within reach, and so do the command search and the overlays.
  return (
    <div className="window">
      <TopBar />
      <main className="window-home" inert={view !== 'home'}>
        <Stage />
        <div className="window-rail" data-rail="left" />
        <div className="window-rail" data-rail="right" />
        {Rails && <Rails />}
        <PromptDock />
        {FirstRunGate && <FirstRunGate />}
      </main>
      {view === 'settings' && SettingsScreen && <SettingsScreen />}
      {TaskSummary && <TaskSummary />}
      {PictureViewer && <PictureViewer />}
      {CommandStoppedNotice && <CommandStoppedNotice />}
      <KeyHints />
      <CommandSearch />
    </div>
  );
}
