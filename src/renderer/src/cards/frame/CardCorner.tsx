import { createContext, type MouseEvent, useContext, useEffect, useState } from 'react';
import type { CardLeave } from '../../../../shared/cards/leave.ts';
import {
  cardViewMaximize,
  cardViewPutEveryAside,
  cardViewRestore,
} from '../../../../shared/i18n/messages.ts';
import type { CommandId } from '../../../../shared/keyboard/commands.ts';
import { IconButton, KeyCap, MaximizeGlyph, MinusGlyph, RestoreGlyph } from '../../design/index.ts';
import { CommandKey } from '../../keys/CommandKey.tsx';
import { useShellStore } from '../../state/shell.ts';

/** What the stage lends a card that may fill the window. */
export interface CardSize {
  readonly maximized: boolean;
  readonly toggle: () => void;
}

/** Outside the stage a card keeps its size. */
export const CardSizeContext = createContext<CardSize | null>(null);

export interface CardCornerProps {
  readonly leave: CardLeave;
  readonly onLeave: () => void;
  /** What the control does while the Option or Alt key is held. */
  readonly onLeaveEvery?: () => void;
}

/** The controls at the end of a card's head: its size, and the way to leave it. */
export function CardCorner({ leave, onLeave, onLeaveEvery }: CardCornerProps) {
  const isEvery = useAltHeld() && onLeaveEvery !== undefined;
  const hint = useKeyCap('cards.minimize');
  return (
    <div className="card-corner">
      <CardSizeToggle />
      <IconButton
        label={isEvery ? cardViewPutEveryAside() : leave.label()}
        restWords={isEvery ? cardViewPutEveryAside() : leave.restWords()}
        hint={isEvery ? undefined : hint}
        data-key-command="cards.minimize"
        data-card-leave
        onClick={({ altKey }: MouseEvent) => (altKey && onLeaveEvery ? onLeaveEvery() : onLeave())}
      >
        <MinusGlyph />
      </IconButton>
    </div>
  );
}

export function CardSizeToggle() {
  const size = useContext(CardSizeContext);
  const key = useKeyCap('cards.maximize');
  if (!size) return null;
  const { maximized, toggle } = size;
  return (
    <IconButton
      label={maximized ? cardViewRestore() : cardViewMaximize()}
      hint={key ?? (maximized && <KeyCap>Esc</KeyCap>)}
      aria-keyshortcuts={maximized ? 'Escape' : undefined}
      data-key-command="cards.maximize"
      data-card-size-toggle={maximized ? 'restore' : 'maximize'}
      onClick={toggle}
    >
      {maximized ? <RestoreGlyph /> : <MaximizeGlyph />}
    </IconButton>
  );
}

/** The key of a command as it is drawn; nothing for a command without one. */
export function useKeyCap(command: CommandId) {
  const hasKey = useShellStore(({ bindings }) => bindings[command].length > 0);
  return hasKey ? <CommandKey command={command} /> : undefined;
}

function useAltHeld(): boolean {
  const [isHeld, setHeld] = useState(false);
  useEffect(() => {
    const page = new AbortController();
    const follow = ({ altKey }: KeyboardEvent) => setHeld(altKey);
    addEventListener('keydown', follow, { signal: page.signal });
    addEventListener('keyup', follow, { signal: page.signal });
    addEventListener('blur', () => setHeld(false), { signal: page.signal });
    return () => page.abort();
  }, []);
  return isHeld;
}
