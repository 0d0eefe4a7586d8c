/*
 * Turns the main message into a target for given files: pictures and texts go to the store, while
 * paths are typed into the field at its selection and a folder becomes a draft. The refusal, the
 * view and the draft are looked up through `get` at the time of use; the actions picked at the
 * start are kept.
 */
import { composerWorkInFolder } from '../../../shared/i18n/messages.ts';
import type { FileDestination } from '../attachments/fileDestination.ts';
import { pathInsertion } from '../attachments/pathInsertion.ts';
import { MAIN_MESSAGE } from '../state/composer/composerSlice.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { isView } from '../state/home/place.ts';
import type { ShellState } from '../state/shellStore.ts';
import { typeInto } from './fieldEditing.ts';

/** The main message as a field that takes files. */
export function mainDestination(get: () => ShellState): FileDestination {
  const { attachPictures, attachText, showComposerNotice } = get();
  return {
    key: MAIN_MESSAGE,
    // A getter, so that a destination made earlier still answers with the refusal that holds now.
    get accepts() {
      return mainMessageRefusal(get()) === undefined;
    },
    get takesPaths() {
      // A place on this computer says nothing to another one.
      return !isView(get().thisMac);
    },
    applyImages: attachPictures,
    applyText: attachText,
    notice: (kind) => showComposerNotice({ kind }),
    insertPaths(paths) {
      // The window may have been drawn anew since the files were given.
      const field = mainField();
      if (!field) return;
      const { value, selectionStart, selectionEnd } = field;
      typeInto(
        field,
        pathInsertion(value, selectionStart, selectionEnd, paths),
        selectionStart,
        selectionEnd,
      );
    },
    offerFolder(path) {
      const { inputText, beginDraft, focusMainMessage } = get();
      // Ends in a space when the message is empty, to be typed on, and in a line break when words
      // are already there.
      beginDraft(`${composerWorkInFolder({ path })}${inputText === '' ? ' ' : '\n'}`);
      focusMainMessage();
    },
  };
}

export function mainField(): HTMLTextAreaElement | null {
  return document.querySelector<HTMLTextAreaElement>('[data-message-field="main-message"]');
}
