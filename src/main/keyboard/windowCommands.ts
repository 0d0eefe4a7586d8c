import { type KeyPress, pressMatches } from '../../shared/keyboard/chords.ts';
import type { AnyCommandId, PanelCommandId } from '../../shared/keyboard/commands.ts';
import { isWindowCommand } from '../../shared/keyboard/commands.ts';
import type { Bindings, CommandKeys } from '../../shared/keyboard/keymap.ts';
import {
  boundCommand,
  commandKeys,
  nextKeys,
  type PressContext,
  panelCommandFor,
  runsOnPress,
} from '../../shared/keyboard/resolvePress.ts';
import type { OfferedKey } from '../../shared/keyboard/typing.ts';
import type { KeyChord, KeyDetail, WebWindow } from '../webview/webview.ts';

export interface WindowCommandOptions {
  /** The person's keys as they are now; the same object as long as they stay the same. */
  readonly bindings: () => Bindings;
  /** What the panels offer now, likewise. */
  readonly panels: () => readonly CommandKeys<PanelCommandId>[];
  readonly run: (command: AnyCommandId) => void;
}

export interface WindowCommands {
  /**
   * Takes a press that a document offers because nobody was typing there. It runs what it is bound to only when the
   * program saw that very press in that document, which still has the keyboard.
   */
  readonly offerWindowKey: (key: OfferedKey, frame: string | null) => void;
  /** While the keyboard settings record a key, each press goes to them alone; resolves when that holds. */
  readonly recordWindowKeys: (recording: boolean) => Promise<void>;
  /** Takes the keys that the person has now, and resolves when every document follows them. */
  readonly refresh: () => Promise<void>;
}

/** A press that was left to its document. */
interface Witness {
  readonly press: KeyPress;
  readonly bindings: Bindings;
  readonly frame: string | null;
}

/** The first press of a two-key shortcut, and what its focus was. */
interface TwoKeyWait {
  readonly press: KeyPress;
  readonly context: PressContext;
}

/** An offer comes at once or never: more than a hand types in that time need not be kept. */
const WITNESSES_KEPT = 32;
/** Held for the second key of a shortcut, and no key by themselves. */
const SWITCHES: ReadonlySet<string> = new Set(['Alt', 'AltGraph', 'Control', 'Meta', 'Shift']);
const ANYWHERE: PressContext = {};
const NOT_TYPING: PressContext = { notTyping: true };
const TYPED_CHARACTERS = Array.from({ length: 94 }, (_, place) => String.fromCharCode(33 + place));

/**
 * Hears the keys of one window before its documents do, and runs the window's commands. A key that works only where
 * nobody types is left to the document, which alone sees that, and runs when it comes back as an offer.
 */
export function followWindowCommands(window: WebWindow, options: WindowCommandOptions): WindowCommands {
  const { bindings, panels, run } = options;
  let witnesses: readonly Witness[] = [];
  let waiting: TwoKeyWait | null = null;
  let recording = false;
  let installed: readonly unknown[] = [];
  let installing: Promise<void> = Promise.resolve();

  const allKeys = (): readonly CommandKeys[] => [
    ...commandKeys(bindings()).filter(({ command }) => isWindowCommand(command)),
    ...panels(),
  ];

  const refresh = () => {
    const wanted = [bindings(), panels(), waiting, recording];
    if (!wanted.every((part, place) => part === installed[place])) {
      installed = wanted;
      // A window that has gone takes no keys.
      installing = window.takeKeys(recording ? 'all' : takenChords(allKeys(), waiting)).catch(() => {});
    }
    return installing;
  };

  const wait = (next: TwoKeyWait | null) => {
    if (next === null && waiting === null) return;
    waiting = next;
    const keys = next ? nextKeys(next.press, next.context, allKeys()) : [];
    window.push('amx:keyboard:next-keys', { keys });
    refresh();
  };

  const forget = () => {
    witnesses = [];
    wait(null);
  };

  /** Whether the press belongs to the window. A held key runs only what may repeat, and is the window's all the same. */
  const resolve = (press: KeyPress, context: PressContext): boolean => {
    const begun = waiting;
    if (begun && !press.repeat) {
      const second = nextKeys(begun.press, begun.context, allKeys()).find(({ key }) =>
        pressMatches(press, key),
      );
      wait(null);
      if (second) {
        run(second.command);
        return true;
      }
    }
    const command = boundCommand(press, context, bindings());
    if (command !== undefined && isWindowCommand(command)) {
      if (runsOnPress(command, press)) run(command);
      return true;
    }
    const panelCommand = panelCommandFor({ ...press, repeat: false }, context, panels());
    if (panelCommand !== undefined) {
      if (!press.repeat) run(panelCommand);
      return true;
    }
    if (press.repeat || nextKeys(press, context, allKeys()).length === 0) return false;
    wait({ press, context });
    return true;
  };

  const hear = ({ press, frame, taken: isTaken, typed: isTyped }: KeyDetail) => {
    if (recording) {
      window.push('amx:keyboard:recorded', press);
      return;
    }
    if (isTaken) {
      resolve(press, ANYWHERE);
    } else if (!press.composing && !press.repeat) {
      if (!SWITCHES.has(press.key)) wait(null);
      // A script of the document could offer what the person only typed there.
      if (!isTyped) witnesses = [...witnesses, { press, bindings: bindings(), frame }].slice(-WITNESSES_KEPT);
    }
    refresh();
  };

  window.on('key', hear);
  window.on('blur', forget);
  window.on('focus', refresh);
  window.on('document', ({ frame }) => {
    if (frame === null) forget();
    else witnesses = witnesses.filter((witness) => witness.frame !== frame);
  });
  refresh();

  return {
    offerWindowKey(key, frame) {
      const place = witnesses.findIndex(
        (witness) => witness.frame === frame && isSamePress(witness.press, key),
      );
      const witness = witnesses[place];
      if (witness === undefined) return;
      witnesses = witnesses.slice(place + 1);
      const stillThere = window.focused && window.focusedFrame === frame;
      if (stillThere && witness.bindings === bindings()) resolve(witness.press, NOT_TYPING);
    },
    recordWindowKeys(now) {
      recording = now;
      forget();
      return refresh();
    },
    refresh,
  };
}

/** Every press that the window takes from its documents, wherever the focus is. */
function takenChords(commands: readonly CommandKeys[], waiting: TwoKeyWait | null): readonly KeyChord[] {
  const first = commands.flatMap(({ keys }) => keys.filter(({ when }) => when === undefined));
  const second = waiting ? nextKeys(waiting.press, waiting.context, commands).map(({ key }) => key) : [];
  return [...first, ...second].flatMap(({ key, meta, ctrl, alt, shift }) => {
    const chord = {
      key,
      ...(meta && { meta }),
      ...(ctrl && { ctrl }),
      ...(alt && { alt }),
      ...(shift && { shift }),
    };
    return [chord, ...shiftedForms(chord)];
  });
}

/** A character reached with Shift may be typed as another one: each that the chord answers to counts. */
function shiftedForms(chord: KeyChord): readonly KeyChord[] {
  if (!chord.shift || !/^[^a-z]$/i.test(chord.key)) return [];
  const { meta = false, ctrl = false, alt = false } = chord;
  const held = { meta, ctrl, alt, shift: true, code: '', composing: false, repeat: false };
  return TYPED_CHARACTERS.filter((key) => key !== chord.key && pressMatches({ key, ...held }, chord)).map(
    (key) => ({ ...chord, key }),
  );
}

function isSamePress(press: KeyPress, offered: OfferedKey): boolean {
  const fields = ['key', 'code', 'meta', 'ctrl', 'alt', 'shift', 'composing', 'repeat'] as const;
  return fields.every((field) => press[field] === offered[field]);
}
