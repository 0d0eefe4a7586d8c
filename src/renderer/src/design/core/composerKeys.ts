import type { KeyPress } from '../../../../shared/keyboard/chords.ts';

/** The old key code of presses that an input method is still working on. */
const IN_COMPOSITION = 229;

/** Whether a press belongs to an input method: its Enter confirms a word and never sends. */
export function isComposing(event: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>): boolean {
  return event.isComposing || event.keyCode === IN_COMPOSITION;
}

/** A press as the app's keyboard commands read it. */
export function keyPress(event: KeyboardEvent): KeyPress {
  return {
    key: event.key,
    code: event.code,
    meta: event.metaKey,
    ctrl: event.ctrlKey,
    alt: event.altKey,
    shift: event.shiftKey,
    composing: isComposing(event),
    repeat: event.repeat,
  };
}

/** Undo and redo on a Mac, on every keyboard layout. */
export function historyKey({
  key,
  code,
  meta,
  ctrl,
  alt,
  shift,
  composing,
}: KeyPress): 'undo' | 'redo' | undefined {
  if (!meta || ctrl || alt || composing) return undefined;
  const letter = /^[a-z]$/i.test(key) ? key.toLowerCase() : code === 'KeyZ' ? 'z' : key;
  if (letter !== 'z') return undefined;
  return shift ? 'redo' : 'undo';
}

export type Kill = 'kill-word-before' | 'kill-line-before' | 'kill-line-after';

/** What can be put back after a kill. Kills that follow straight on from each other join in the text's own order. */
export function joinKill(buffer: string, killed: string, kind: Kill, followsOn: boolean): string {
  if (!followsOn) return killed;
  return kind === 'kill-line-after' ? buffer + killed : killed + buffer;
}

const FENCE = /^ {0,3}(?:```|~~~)/gm;

/** Whether the caret stands in a fenced block of code. */
export function isInFence(text: string, caret: number): boolean {
  return (text.slice(0, caret).match(FENCE)?.length ?? 0) % 2 === 1;
}
