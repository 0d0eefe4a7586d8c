/*
 * Draws the bar along the top of the window: the view pill at the start, the project focus in the
 * middle, and the controls at the end. The buttons hold no state of their own; they read the
 * shell's store and call its actions, and other parts of the window react to that. The sound
 * control is loaded apart and joins the row later.
 */
import {
  commandCommandsSearch,
  settingsClose,
  settingsScreenTitle,
} from '../../../../shared/i18n/messages.ts';
import { late, useLate } from '../../common/late.ts';
import { CloseGlyph, IconButton, KeyCap, SearchGlyph, SettingsGlyph } from '../../design/index.ts';
import { CommandKey } from '../../keys/CommandKey.tsx';
import { useShellStore } from '../../state/shell.ts';
import { ProjectFocus } from '../projectFocus/ProjectFocus.tsx';
import { useHasPainted } from './useHasPainted.ts';
import { ViewPill } from './ViewPill.tsx';

const SOUND_CONTROL = late(async () => (await import('../../ambient/SoundControl.tsx')).SoundControl);

export function TopBar() {
  // Held back until the first paint, so that the bar does not wait for the sound code. Until the
  // part is there, its place is simply left out.
  const SoundControl = useLate(SOUND_CONTROL, useHasPainted());
  return (
    <header className="window-top-bar" data-topbar>
      <div className="window-top-bar-start">
        <ViewPill />
      </div>
      <ProjectFocus />
      <div className="window-top-bar-end">
        {SoundControl && <SoundControl hint={<CommandKey command="ambient.play" />} />}
        <SearchButton />
        <SettingsButton />
      </div>
    </header>
  );
}

function SearchButton() {
  const open = useShellStore((state) => state.openCommandSearch);
  return (
    <IconButton
      label={commandCommandsSearch()}
      hint={<CommandKey command="commands.search" />}
      data-key-command="commands.search"
      onClick={open}
    >
      <SearchGlyph />
    </IconButton>
  );
}

/** Opens Settings, and leaves them where they are open. */
function SettingsButton() {
  // This reads the view that is asked for, not the one that is drawn. Window keeps the home up
  // until the Settings code is there, so the button can already offer to close while the home
  // still shows.
  const isOpen = useShellStore(({ view }) => view === 'settings');
  const open = useShellStore((state) => state.openSettings);
  const setView = useShellStore((state) => state.setView);
  if (isOpen) {
    return (
      <IconButton label={settingsClose()} hint={<KeyCap>Esc</KeyCap>} onClick={() => setView('home')}>
        <CloseGlyph />
      </IconButton>
    );
  }
  // The action is called through a function of its own, so that the click event does not reach
  // openSettings as an argument.
  return (
    <IconButton
      label={settingsScreenTitle()}
      hint={<CommandKey command="settings.open" />}
      data-key-command="settings.open"
      onClick={() => open()}
    >
      <SettingsGlyph />
    </IconButton>
  );
}
