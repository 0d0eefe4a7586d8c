/*
 * Shows at most one strip about keys: the keys that may follow a chord already begun, or the key
 * of a control the person just clicked. The store's `nextKeys` decides which. The first is worked
 * out from the store on each render. The second keeps the clicked command in its own state until a
 * timer clears it, and holds its last words in a ref so that the strip can leave with them.
 */
import { useEffect, useRef, useState } from 'react';
import { shellKeyNotTyping, shellKeyReminder, shellNextKeys } from '../../../shared/i18n/messages.ts';
import { sameChord } from '../../../shared/keyboard/chords.ts';
import { type CommandId, isCommandId, KEYBOARD_COMMANDS } from '../../../shared/keyboard/commands.ts';
import type { KeyBinding } from '../../../shared/records/keymap.ts';
import { motionToken, usePopoverPresence } from '../design/index.ts';
import { BindingCaps } from '../keys/CommandKey.tsx';
import { NoticeStrip } from '../notices/NoticeStrip.tsx';
import { remindsOf } from '../state/keys/keyReminders.ts';
import { useShellStore } from '../state/shell.ts';
import { SHELL_COMMANDS } from './shellCommands.ts';
import './KeyHints.css';

/** How long a reminder stays where its token can't be read. */
const HOLD_FALLBACK_MS = 5_000;

/**
 * The smaller of this and the number of shortcuts goes to the style sheet: two shortcuts get two
 * columns, five get three.
 */
const COLUMNS_MAX = 3;

/** What the window tells of its keys: those that may follow the one just pressed, or the key of what was clicked. */
export function KeyHints() {
  // Going from one to the other unmounts it with its state, so a reminder that was up when a chord
  // began doesn't come back afterwards.
  const begun = useShellStore((state) => state.nextKeys.length > 0);
  return <div className="key-hints">{begun ? <NextKeys /> : <KeyReminder />}</div>;
}

function NextKeys() {
  const nextKeys = useShellStore((state) => state.nextKeys);
  const bindings = useShellStore((state) => state.bindings);
  const shortcuts = nextKeys.flatMap(({ key, command }) => {
    if (!isCommandId(command) || !SHELL_COMMANDS[command]) return [];
    // Of a command's bindings, the first whose second chord is this key is taken. Bindings of a
    // single chord never match.
    const binding = bindings[command].find(({ second }) => second && sameChord(second, key));
    return binding ? [{ command, binding }] : [];
  });
  // `nextKeys` can hold entries of which none is left here, and then no strip is drawn at all.
  if (shortcuts.length === 0) return null;
  return (
    <NoticeStrip width="max-content" role="status" aria-label={shellNextKeys()}>
      <ul className="next-keys" style={{ '--columns': Math.min(shortcuts.length, COLUMNS_MAX) }}>
        {shortcuts.map(({ command, binding }) => (
          <li key={command}>
            <BindingCaps binding={binding} isBegun />
            <span>{KEYBOARD_COMMANDS[command].label()}</span>
          </li>
        ))}
      </ul>
    </NoticeStrip>
  );
}

/** After a click on a control that has a key, says the key, until the person has pressed it once. */
function KeyReminder() {
  const [clicked, setClicked] = useState<{ readonly command: CommandId } | null>(null);
  const strip = useRef<HTMLDivElement>(null);
  /** What it said last, which stays while it leaves. */
  const shown = useRef<{ readonly command: CommandId; readonly binding: KeyBinding }>(null);
  const reminders = useShellStore((state) => state.keyReminders);
  const binding = useShellStore(({ bindings }) => clicked && bindings[clicked.command][0]);

  useEffect(() => {
    const hear = (event: MouseEvent) => {
      // `detail` is 0 when a control is clicked through the keyboard, so such clicks bring no
      // reminder.
      const command = event.detail > 0 ? commandOf(event.target) : undefined;
      // A new object for each click: a second click on the same control runs the timer's effect
      // again, and the hold starts afresh.
      if (command) setClicked({ command });
    };
    // Heard in the capture phase, so a control that stops its click from bubbling is noticed too.
    addEventListener('click', hear, { capture: true });
    return () => removeEventListener('click', hear, { capture: true });
  }, []);
  useEffect(() => {
    if (!clicked) return;
    const hold = motionToken(document.documentElement, '--hold-key-reminder') || HOLD_FALLBACK_MS;
    const timer = setTimeout(() => setClicked(null), hold);
    return () => clearTimeout(timer);
  }, [clicked]);

  // The binding is null before a click and undefined for a command without one: `!= null` rules
  // out both.
  const isShown = clicked !== null && binding != null && remindsOf(clicked.command, reminders);
  if (isShown) shown.current = { command: clicked.command, binding };
  if (!usePopoverPresence(isShown, strip, null) || !shown.current) return null;
  const { command, binding: keys } = shown.current;
  return (
    <div ref={strip}>
      <NoticeStrip width="max-content" role="status" data-key-reminder={command}>
        <BindingCaps binding={keys} />
        {keys.when === 'not-typing' && <span>{shellKeyNotTyping()}</span>}
        <span>{shellKeyReminder()}</span>
      </NoticeStrip>
    </div>
  );
}

/** The command whose control was clicked. */
function commandOf(target: EventTarget | null): CommandId | undefined {
  // A click may land on something inside the control, so the marked element is looked for upwards
  // from there.
  const control = target instanceof Element ? target.closest<HTMLElement>('[data-key-command]') : null;
  const command = control?.dataset.keyCommand ?? '';
  return isCommandId(command) ? command : undefined;
}
