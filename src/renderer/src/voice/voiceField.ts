import { shellStore } from '../state/shell.ts';
import { shownEntry } from '../state/stack/stack.ts';

type TextControl = HTMLInputElement | HTMLTextAreaElement;

/** A field that takes what is said, for as long as it is the very field that the captain spoke into. */
export interface VoiceField {
  insert(text: string): void;
}

const MAIN_MESSAGE = '[data-message-field="main-message"]';

/** The text field that has the keyboard, else the main message. */
export function fieldForVoice(): VoiceField {
  const focused = document.activeElement;
  const isField = focused instanceof HTMLTextAreaElement || isTextInput(focused);
  const field = isField && !focused.readOnly && !focused.disabled ? focused : mainMessage();
  const place = placeOf(field);
  return {
    insert(text) {
      // What has the place of a card's field by now may belong to another card.
      const isSame = field?.isConnected && placeOf(field) === place;
      const target = isSame ? field : mainMessage();
      if (target) insertVoiceTranscript(target, text);
    },
  };
}

/** Puts words where the caret is, with a space on either side where the words there need one. */
export function insertVoiceTranscript(field: TextControl, text: string): void {
  const { value } = field;
  const from = field.selectionStart ?? value.length;
  const to = field.selectionEnd ?? value.length;
  const [before, after] = [value.slice(0, from), value.slice(to)];
  const said = `${/\S$/.test(before) ? ' ' : ''}${text}${/^\S/.test(after) ? ' ' : ''}`;
  // The page's own state follows the field as it follows typing.
  const prototype = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
  Object.getOwnPropertyDescriptor(prototype.prototype, 'value')?.set?.call(field, before + said + after);
  field.setSelectionRange(from + said.length, from + said.length);
  field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: said }));
}

function isTextInput(element: Element | null): element is HTMLInputElement {
  return element instanceof HTMLInputElement && /^(?:text|search|url)$/.test(element.type);
}

function mainMessage(): TextControl | undefined {
  return document.querySelector<HTMLTextAreaElement>(MAIN_MESSAGE) ?? undefined;
}

/** The card whose field it is. */
function placeOf(field: Element | undefined): string | undefined {
  return field?.closest('[data-card-layer]') ? shownEntry(shellStore.getState())?.id : undefined;
}
