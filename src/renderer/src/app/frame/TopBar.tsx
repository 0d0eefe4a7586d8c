import { commandCommandsSearch } from '../../../../shared/i18n/messages.ts';
import { keyHint } from '../../../../shared/keyboard/keyHint.ts';
import { IconButton, KeyCap, SearchGlyph } from '../../design/index.ts';
import { useShellStore } from '../shell.ts';
import { ViewPill } from './ViewPill.tsx';

export function TopBar() {
  return (
    <header className="window-top-bar" data-topbar>
      <div className="window-top-bar-start">
        <ViewPill />
      </div>
      <div className="window-top-bar-end">
        <SearchButton />
      </div>
    </header>
  );
}

function SearchButton() {
  const open = useShellStore((state) => state.openCommandSearch);
  const key = useShellStore(({ bindings, keySystem }) => keyHint('commands.search', bindings, keySystem));
  return (
    <IconButton
      label={commandCommandsSearch()}
      hint={key && <KeyCap>{key}</KeyCap>}
      data-key-command="commands.search"
      onClick={open}
    >
      <SearchGlyph />
    </IconButton>
  );
}
