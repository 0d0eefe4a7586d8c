/*
 * Decides whether a key may be given to a command, and words the refusal for the person.
 * bindingProblem first turns the binding into the keys of the system in use, then asks in order
 * whether the key already has a job of its own, whether it is needed for typing, and whether
 * another command has it. keysClash is the test behind the last question, and bindingWarning
 * covers keys that are allowed at a cost. All of them depend on the command's scope, and on
 * whether the binding has a `when`, which is treated as working only while nothing is typed.
 */
import {
  keyboardAnywhereTwoKeys,
  keyboardKeyAccent,
  keyboardKeyArrows,
  keyboardKeyCloses,
  keyboardKeyClosesWindow,
  keyboardKeyCopies,
  keyboardKeyCuts,
  keyboardKeyDown,
  keyboardKeyHides,
  keyboardKeyLeft,
  keyboardKeyLineEnd,
  keyboardKeyLineStart,
  keyboardKeyMinimizes,
  keyboardKeyMoves,
  keyboardKeyPageDown,
  keyboardKeyPastes,
  keyboardKeyQuits,
  keyboardKeyRedoes,
  keyboardKeyRight,
  keyboardKeySelectsAll,
  keyboardKeySends,
  keyboardKeyTaken,
  keyboardKeyTypes,
  keyboardKeyUndoes,
  keyboardKeyUp,
  keyboardStopsTyping,
  keyboardStopsTypingCharacter,
  keyboardTwoKeysStart,
} from '../i18n/messages.ts';
import type { KeyBinding, KeyChord } from '../records/keymap.ts';
import { chordsOverlap, type KeySystem } from './chords.ts';
import {
  type AnyCommandId,
  type CommandId,
  type CommandScope,
  isCommandId,
  KEYBOARD_COMMANDS,
} from './commands.ts';
import type { CommandKeys } from './keymap.ts';
import { bindingLabel, chordLabel } from './keyWords.ts';
import { parseSuggestedKey } from './suggestedKey.ts';
import { systemKeys } from './systemKeys.ts';

type Sentence = (fills: { readonly key: string }) => string;

/** What a key does already, for whom. */
interface OwnJob {
  /**
   * A system left out has no such job: ⌘Q is refused on a Mac, and this table says nothing of it
   * for Ctrl.
   */
  readonly keys: Readonly<Partial<Record<KeySystem, string>>>;
  readonly job: Sentence;
  /** Whether a command may have the key while nothing is being typed. */
  readonly sharedWhenNotTyping?: true;
  /** The command that does the very same, which may take it. */
  readonly sameAs?: CommandId;
}

/**
 * Keys are written as glyphs and parsed at each check. Within one system no key stands in two
 * rows, so the order of rows doesn't matter; ⌃V pastes under Ctrl but pages down on a Mac.
 */
const OWN_JOBS: readonly OwnJob[] = [
  { keys: { mac: '⌘Q' }, job: keyboardKeyQuits },
  { keys: { mac: '⌘W', ctrl: '⌃W' }, job: keyboardKeyClosesWindow },
  { keys: { mac: '⌘H' }, job: keyboardKeyHides },
  { keys: { mac: '⌘M' }, job: keyboardKeyMinimizes },
  { keys: { mac: '⌘C', ctrl: '⌃C' }, job: keyboardKeyCopies },
  { keys: { mac: '⌘X', ctrl: '⌃X' }, job: keyboardKeyCuts, sharedWhenNotTyping: true },
  { keys: { mac: '⌘V', ctrl: '⌃V' }, job: keyboardKeyPastes, sharedWhenNotTyping: true },
  { keys: { mac: '⇧⌘Z', ctrl: '⇧⌃Z' }, job: keyboardKeyRedoes, sharedWhenNotTyping: true },
  { keys: { ctrl: '⌃Y' }, job: keyboardKeyRedoes, sharedWhenNotTyping: true, sameAs: 'message.put-back' },
  { keys: { mac: '⌘Z', ctrl: '⌃Z' }, job: keyboardKeyUndoes, sharedWhenNotTyping: true },
  {
    keys: { mac: '⌘A', ctrl: '⌃A' },
    job: keyboardKeySelectsAll,
    sharedWhenNotTyping: true,
    sameAs: 'move.start',
  },
  { keys: { mac: '⌃A' }, job: keyboardKeyLineStart, sharedWhenNotTyping: true, sameAs: 'move.start' },
  { keys: { mac: '⌃E' }, job: keyboardKeyLineEnd, sharedWhenNotTyping: true, sameAs: 'move.end' },
  { keys: { mac: '⌃N' }, job: keyboardKeyDown, sharedWhenNotTyping: true, sameAs: 'move.down' },
  { keys: { mac: '⌃P' }, job: keyboardKeyUp, sharedWhenNotTyping: true, sameAs: 'move.up' },
  { keys: { mac: '⌃F' }, job: keyboardKeyRight, sharedWhenNotTyping: true, sameAs: 'move.right' },
  { keys: { mac: '⌃B' }, job: keyboardKeyLeft, sharedWhenNotTyping: true, sameAs: 'move.left' },
  { keys: { mac: '⌃V' }, job: keyboardKeyPageDown, sharedWhenNotTyping: true, sameAs: 'move.page-down' },
];

/**
 * Looked up by key name alone, so held modifiers, a `when` or the command make no difference:
 * ⌘Enter is refused just as Enter is.
 */
const NAMED_JOBS: Readonly<Record<string, Sentence>> = {
  Enter: keyboardKeySends,
  Tab: keyboardKeyMoves,
  Escape: keyboardKeyCloses,
  Dead: keyboardKeyAccent,
};

/**
 * Why a command can't take a key, as a sentence for the person; undefined where it can. `others` are the keys that
 * the person gave other commands.
 */
export function bindingProblem(
  binding: KeyBinding,
  command: AnyCommandId,
  others: readonly CommandKeys[] = [],
  system: KeySystem = 'mac',
): string | undefined {
  const [pressed = binding] = systemKeys([binding], system);
  const { second, when } = pressed;
  const anywhere = scopeOf(command) === 'window';
  // Two keys in a row are for window commands only, and the first must hold ⌘ or ⌃ or have a
  // `when`; otherwise typing that first letter would begin the sequence.
  if (second) {
    if (!anywhere) return keyboardAnywhereTwoKeys();
    if (!pressed.meta && !pressed.ctrl && when === undefined) return keyboardTwoKeysStart();
  }
  // The first reason found is the one shown. The second key is checked as if nothing were being
  // typed, so jobs that are shared then don't bar it, and it is never put to typingProblem.
  return (
    ownJobProblem(pressed, command, system, when !== undefined) ??
    (second && ownJobProblem(second, command, system, true)) ??
    typingProblem(pressed, command, system) ??
    takenProblem(pressed, command, others, system)
  );
}

/** What a key held with ⌥ alone stops typing on a Mac, where every such key types something. */
export function bindingWarning(
  binding: KeyBinding,
  command: AnyCommandId,
  system: KeySystem,
  character: string,
): string | undefined {
  const { key: name, alt, meta, ctrl, when } = binding;
  // Only ⌥, with or without ⇧, on a window command that also works while typing takes a character
  // away.
  if (system !== 'mac' || !alt || meta || ctrl || when !== undefined || scopeOf(command) !== 'window') {
    return undefined;
  }
  const key = chordLabel(binding, system);
  // If the key types just its own letter, one name is enough; if O types ø, the sentence names
  // both.
  return character.toLowerCase() === name.toLowerCase()
    ? keyboardStopsTyping({ key })
    : keyboardStopsTypingCharacter({ key, character });
}

/** Whether one press would have to run two commands: where both work, and at the same moment. */
export function keysClash(
  one: KeyBinding,
  command: AnyCommandId,
  other: KeyBinding,
  otherCommand: AnyCommandId,
): boolean {
  if (!chordsOverlap(one, other)) return false;
  // Two sequences are apart only if their second keys differ: ⌘K S and ⌘K T can live together, but
  // ⌘K alone clashes with both, as they share the first press.
  if (one.second && other.second && !chordsOverlap(one.second, other.second)) return false;
  const [scope, otherScope] = [scopeOf(command), scopeOf(otherCommand)];
  // In a message field, its own commands are the ones that work while typing.
  if (scope !== 'window' && otherScope === 'window') return other.when === undefined;
  // The mirror of the case above, so the order of the two commands doesn't change the answer.
  if (otherScope !== 'window' && scope === 'window') return one.when === undefined;
  // Both are window commands or both belong to message fields; a `when` on one doesn't keep them
  // apart.
  return true;
}

function ownJobProblem(
  chord: KeyChord,
  command: AnyCommandId,
  system: KeySystem,
  notTyping: boolean,
): string | undefined {
  const key = chordLabel(chord, system);
  const named = NAMED_JOBS[chord.key];
  if (named) return named({ key });
  // Under Ctrl both ⌘ and ⌃ with an arrow are refused; on a Mac ⌃ with an arrow passes.
  if (chord.key.startsWith('Arrow') && (chord.meta || (system === 'ctrl' && chord.ctrl))) {
    return keyboardKeyArrows({ key });
  }
  const own = OWN_JOBS.find(({ keys, sharedWhenNotTyping, sameAs }) => {
    const taken = parseSuggestedKey(keys[system] ?? '');
    if (!taken || !chordsOverlap(taken, chord)) return false;
    // Two ways past a job: being the command that does the same, or sharing the key while nothing
    // is typed. Under Ctrl, ⌃Y is free for message.put-back, and for another command only with a
    // `when`.
    return command !== sameAs && !(notTyping && sharedWhenNotTyping);
  });
  return own?.job({ key });
}

/** A key that types, or that moves the cursor, can't be taken from the text fields. */
function typingProblem(binding: KeyBinding, command: AnyCommandId, system: KeySystem): string | undefined {
  const { key, meta, ctrl, alt, when } = binding;
  if (meta || ctrl || when !== undefined || /^F\d+$/.test(key)) return undefined;
  const types = key.length === 1;
  // A window command needs ⌥ here, so plain G and plain PageDown are both refused. A message
  // field's command may have PageDown, but no key that types one character, even with ⌥.
  if (scopeOf(command) === 'window' ? alt : !types) return undefined;
  return keyboardKeyTypes({ key: chordLabel(binding, system) });
}

function takenProblem(
  binding: KeyBinding,
  command: AnyCommandId,
  others: readonly CommandKeys[],
  system: KeySystem,
): string | undefined {
  // The command's own keys must not be among `others`: nothing here skips them, and it would be
  // told that it clashes with itself.
  const taken = others.find((other) =>
    other.keys.some((key) => keysClash(binding, command, key, other.command)),
  );
  if (!taken) return undefined;
  const name = isCommandId(taken.command) ? KEYBOARD_COMMANDS[taken.command].label() : taken.command;
  return keyboardKeyTaken({ key: bindingLabel(binding, system), command: name });
}

/**
 * A panel's command has no entry to read a scope from and counts as working anywhere in the
 * window.
 */
function scopeOf(command: AnyCommandId): CommandScope {
  return isCommandId(command) ? KEYBOARD_COMMANDS[command].scope : 'window';
}
