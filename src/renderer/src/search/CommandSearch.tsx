/*
 * Draws command search as a modal dialog over a backdrop, for as long as its presence lasts.
 * Whether it is open lives in the shell store, while the panel inside holds the query.
 */
import { useRef } from 'react';
import { commandCommandsSearch } from '../../../shared/i18n/messages.ts';
import { usePopoverPresence } from '../design/index.ts';
import { useShellStore } from '../state/shell.ts';
import { SearchPanel } from './SearchPanel.tsx';
import './CommandSearch.css';

/** Every command of the window by its name, over everything else. */
export function CommandSearch() {
  const open = useShellStore((state) => state.commandSearchOpen);
  const close = useShellStore((state) => state.closeCommandSearch);
  const panel = useRef<HTMLDivElement>(null);
  if (!usePopoverPresence(open, panel, null)) return null;
  return (
    <div
      className="command-search-backdrop"
      data-open={open}
      onPointerDown={({ target, currentTarget }) => {
        // Presses inside the dialog bubble up to here as well, so only one that lands on the
        // backdrop itself closes the search.
        if (target === currentTarget) close();
      }}
    >
      <div
        ref={panel}
        className="command-search"
        role="dialog"
        aria-modal="true"
        aria-label={commandCommandsSearch()}
        data-command-search
      >
        <SearchPanel open={open} />
      </div>
    </div>
  );
}
