/*
 * Offers to take a message back while the shell's state allows it. The time it judges by is its
 * own state, renewed by a timer just after the deadline, so the button goes without any other
 * change.
 */
import { useEffect, useState } from 'react';
import { commandMessageTakeBack } from '../../../shared/i18n/messages.ts';
import { keyHint } from '../../../shared/keyboard/keyHint.ts';
import { IconButton, KeyCap, UndoGlyph } from '../design/index.ts';
import { revertControlFor } from '../state/composer/revertible.ts';
import { shellStore, useShellStore } from '../state/shell.ts';

/** Takes the newest message back; there for the minute in which that can be done. */
export function RevertControl({ askId }: { readonly askId: string | undefined }) {
  const [now, setNow] = useState(Date.now);
  const until = useShellStore((state) => {
    const control = revertControlFor(state, now);
    return control?.askId === askId ? control?.until : undefined;
  });
  const key = useShellStore(({ bindings, keySystem }) => keyHint('message.take-back', bindings, keySystem));
  useEffect(() => {
    if (until === undefined) return;
    // One millisecond more puts the new time past `until`, not on it: with 1000 ms left, it waits
    // 1001.
    const timer = setTimeout(() => setNow(Date.now()), until - Date.now() + 1);
    return () => clearTimeout(timer);
  }, [until]);
  if (until === undefined) return null;
  return (
    <span className="last-turn-revert">
      <IconButton
        size="sm"
        label={commandMessageTakeBack()}
        hint={key && <KeyCap>{key}</KeyCap>}
        onClick={(event) => {
          // The round around this button opens the conversation on a click, which this press must
          // not do as well.
          event.stopPropagation();
          void shellStore.getState().takeBackLast();
        }}
      >
        <UndoGlyph size={12} />
      </IconButton>
    </span>
  );
}
