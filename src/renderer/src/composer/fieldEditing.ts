import type { KeyboardEvent } from 'react';
import { KEYBOARD_COMMANDS } from '../../../shared/keyboard/commands.ts';
import type { Bindings } from '../../../shared/keyboard/keymap.ts';
import { boundCommand, runsOnPress } from '../../../shared/keyboard/resolvePress.ts';
import { joinKill, type Kill, keyPress } from '../design/index.ts';
import { killRange } from './killRange.ts';

const KILLS: Readonly<Record<string, Kill>> = {
  'message.delete-to-line-start': 'kill-line-before',
  'message.delete-to-line-end': 'kill-line-after',
  'message.delete-word-before': 'kill-word-before',
};

/** What was last deleted by a key, in any field, and how that field was left. */
let killed = { words: '', field: '', value: '', caret: -1 };

/**
 * Runs the editing command that a key is bound to in a message field. `recall` brings the last message back, and
 * answers whether there was room for it: without room, the key only moves the caret.
 */
export function editByKey(
  event: KeyboardEvent<HTMLTextAreaElement>,
  bindings: Bindings,
  recall?: () => boolean,
): void {
  const field = event.currentTarget;
  const press = keyPress(event.nativeEvent);
  const command = boundCommand(press, { field: recall ? 'main-message' : 'reply' }, bindings);
  if (!command || KEYBOARD_COMMANDS[command].scope === 'window') return;
  const runs = runsOnPress(command, press);
  if (command === 'message.recall') {
    if (runs && recall?.()) event.preventDefault();
    return;
  }
  event.preventDefault();
  if (!runs) return;
  const kill = KILLS[command];
  if (kill) killWords(field, kill);
  else if (command === 'message.put-back') {
    typeInto(field, killed.words, field.selectionStart, field.selectionEnd);
  }
}

/** Puts words in place of a part of the field as if they were typed, so that the field's own undo takes them back. */
export function typeInto(field: HTMLTextAreaElement, words: string, start: number, end: number): void {
  if (words === '' && start === end) return;
  field.focus({ preventScroll: true });
  field.setSelectionRange(start, end);
  document.execCommand(words === '' ? 'delete' : 'insertText', false, words);
  revealCaret(field);
}

/** Scrolls to the caret, as the browser does for the person's own typing, and whenever a field takes the focus. */
export function revealCaret(field: HTMLTextAreaElement): void {
  if (document.activeElement !== field || field.scrollHeight <= field.clientHeight) return;
  field.blur();
  field.focus();
}

function killWords(field: HTMLTextAreaElement, kill: Kill): void {
  const { value, selectionStart, selectionEnd } = field;
  const { start, end } =
    selectionStart === selectionEnd
      ? killRange(value, selectionStart, kill)
      : { start: selectionStart, end: selectionEnd };
  if (start === end) return;
  const followsOn =
    killed.field === field.dataset.messageField && killed.value === value && killed.caret === selectionStart;
  const words = joinKill(killed.words, value.slice(start, end), kill, followsOn);
  typeInto(field, '', start, end);
  killed = {
    words,
    field: field.dataset.messageField ?? '',
    value: field.value,
    caret: field.selectionStart,
  };
}
