import { CONVERSE_TEXT_MAX_CHARS } from '../../../../shared/cards/limits.ts';
import { characterCount, utf8ByteLength } from '../../../../shared/common/utf8.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import {
  PASTED_FILE_MAX_BYTES,
  PASTED_FILES_MAX,
  type PastedFile,
  TURN_IMAGES_MAX,
} from '../../../../shared/records/attachment.ts';
import type { CaptainTurn } from '../../../../shared/records/conversation.ts';
import type { HeldPicture, HeldText, MessageNotice } from '../../attachments/fileDestination.ts';
import { isPreparing } from '../../attachments/intakeStore.ts';
import { failureWords } from '../../common/failureWords.ts';
import { changesOff, changesOffWords, isView } from '../home/place.ts';
import type { ShellState } from '../shellStore.ts';
import type { Slice } from '../slice.ts';
import { messageAim } from '../stack/messageAim.ts';
import { mainMessageRefusal } from './mainMessageRefusal.ts';
import { revertible } from './revertible.ts';
import { takePictures } from './takePictures.ts';

/** The key of the main message among the fields that take files. */
export const MAIN_MESSAGE = 'main';

export type ComposerNotice =
  | { readonly kind: MessageNotice }
  /** The home didn't take the message, in its own words. */
  | { readonly kind: 'refused'; readonly words: string };

interface Matter {
  readonly inputText: string;
  readonly attachments: readonly HeldPicture[];
  readonly pastes: readonly HeldText[];
}

/** A message on its way to the home. */
export interface OutgoingMessage extends Matter {
  /** What `lastTurnSeq` is once the home has told of it. */
  readonly seq: number;
}

export interface ComposerSlice extends Matter {
  /** Where the caret stands in the words. */
  readonly inputCaret: number;
  readonly composerNotice: ComposerNotice | null;
  /** The captain's newest message, while what is written is to take its place. */
  readonly replacing: string | null;
  /** A new value asks the field to take the focus. */
  readonly mainMessageFocus: number;
  /** The messages that the home has yet to answer for, oldest first. */
  readonly outgoing: readonly OutgoingMessage[];

  /** Goes home, and puts the focus in the main message. */
  readonly focusMainMessage: () => void;
  /** Replaces the words; the caret stands after them unless it is told. */
  readonly setInputText: (text: string, caret?: number) => void;
  /** Puts a starting sentence in front of what is typed, in the place of the one that was put there before. */
  readonly beginDraft: (sentence: string) => void;
  /** Brings the newest message's words back into an empty field, and answers whether it did. */
  readonly recallLast: () => boolean;

  readonly attachPictures: (pictures: readonly HeldPicture[]) => void;
  readonly removePicture: (id: string) => void;
  readonly attachText: (file: PastedFile) => void;
  readonly removeText: (id: string) => void;
  readonly showComposerNotice: (notice: ComposerNotice) => void;
  readonly dismissComposerNotice: () => void;

  /**
   * Sends the message, in place of the one that it was brought back from unless it goes `asNew`. The field is free for the
   * next one at once; what the home doesn't take comes back into it.
   */
  readonly submit: (how?: { readonly asNew?: boolean }) => Promise<void>;
  /** Takes the newest message back, while that can be done. */
  readonly takeBackLast: () => Promise<void>;
}

export interface ComposerApi {
  readonly conversation: Pick<SteerwrightApi['conversation'], 'send' | 'takeBack'>;
}

/** Whether the main message can go as it stands. */
export function canSubmit(state: ShellState): boolean {
  const { inputText, attachments, pastes } = state;
  return (
    (inputText.trim() !== '' || attachments.length + pastes.length > 0) &&
    (inputText.length <= CONVERSE_TEXT_MAX_CHARS || characterCount(inputText) <= CONVERSE_TEXT_MAX_CHARS) &&
    mainMessageRefusal(state) === undefined
  );
}

export const composerSlice: Slice<ComposerSlice, ComposerApi> = ({ set, get, api, now }) => {
  let begun = '';
  let texts = 0;

  const refuse = (words: string) => set({ composerNotice: { kind: 'refused', words } });

  return {
    inputText: '',
    inputCaret: 0,
    attachments: [],
    pastes: [],
    composerNotice: null,
    replacing: null,
    mainMessageFocus: 0,
    outgoing: [],

    focusMainMessage: () =>
      set(({ mainMessageFocus }) => ({ view: 'home', mainMessageFocus: mainMessageFocus + 1 })),
    setInputText: (inputText, inputCaret = inputText.length) =>
      set({ inputText, inputCaret, ...(inputText === '' && { replacing: null }) }),
    beginDraft(sentence) {
      const { inputText } = get();
      const stands = begun !== '' && inputText.startsWith(begun);
      if (stands && begun === sentence) return;
      const rest = stands ? inputText.slice(begun.length) : inputText;
      begun = sentence;
      set({ inputText: sentence + rest, inputCaret: sentence.length });
    },
    recallLast() {
      const { inputText, outgoing, lastTurn, setInputText } = get();
      const words = outgoing.at(-1)?.inputText ?? lastTurn?.you ?? '';
      if (inputText !== '' || words === '') return false;
      setInputText(words);
      const replacing = outgoing.length > 0 ? undefined : revertible(get(), now())?.askId;
      set({ replacing: replacing ?? null });
      return true;
    },

    attachPictures(offered) {
      const { attachments } = get();
      const { taken, refused } = takePictures(attachments, offered);
      set({
        attachments: [...attachments, ...taken],
        ...(refused && { composerNotice: { kind: 'pictures-max' } }),
      });
    },
    removePicture: (id) =>
      set(({ attachments }) => ({ attachments: attachments.filter((picture) => picture.id !== id) })),
    attachText(file) {
      const { pastes, showComposerNotice } = get();
      if (utf8ByteLength(file.text) > PASTED_FILE_MAX_BYTES) {
        showComposerNotice({ kind: 'file-too-big' });
      } else if (pastes.length >= PASTED_FILES_MAX) {
        showComposerNotice({ kind: 'texts-max' });
      } else {
        texts += 1;
        set({ pastes: [...pastes, { ...file, id: `text-${texts}` }] });
      }
    },
    removeText: (id) => set(({ pastes }) => ({ pastes: pastes.filter((text) => text.id !== id) })),
    showComposerNotice: (composerNotice) => set({ composerNotice }),
    dismissComposerNotice: () => set({ composerNotice: null }),

    async submit({ asNew = false } = {}) {
      const state = get();
      const { inputText, attachments, pastes, thisMac, firstRun, lastTurnSeq } = state;
      const replaces = asNew ? undefined : (state.replacing ?? undefined);
      if (!canSubmit(state)) return;
      if (isPreparing(MAIN_MESSAGE)) return set({ composerNotice: { kind: 'files-preparing' } });
      if (isView(thisMac) && changesOff(thisMac)) return refuse(changesOffWords(thisMac));
      if (attachments.length > TURN_IMAGES_MAX) return set({ composerNotice: { kind: 'pictures-max' } });
      if (pastes.length > PASTED_FILES_MAX) return set({ composerNotice: { kind: 'texts-max' } });

      const seq = (state.outgoing.at(-1)?.seq ?? lastTurnSeq) + 1;
      const message: OutgoingMessage = {
        inputText,
        attachments,
        pastes,
        seq: Math.max(seq, lastTurnSeq + 1),
      };
      begun = '';
      set({
        ...EMPTY,
        outgoing: [...state.outgoing, message],
        // The hint for beginners ends with their first message, before the home says so.
        ...(firstRun?.firstTurnAt === null && { firstRun: { ...firstRun, firstTurnAt: now() } }),
      });
      get().showNewestRound();
      try {
        await api.conversation.send({
          ...turnOf(message),
          ...messageAim(state),
          ...(replaces !== undefined && { replaces }),
        });
      } catch (error) {
        set((current) => ({
          ...broughtBack(message, current),
          ...(replaces !== undefined && { replacing: replaces }),
        }));
        refuse(failureWords(error));
      } finally {
        set(({ outgoing }) => ({ outgoing: outgoing.filter((other) => other !== message) }));
      }
    },
    async takeBackLast() {
      const askId = revertible(get(), now())?.askId;
      if (askId === undefined || changesOff(get().thisMac)) return;
      const taken = await api.conversation.takeBack(askId).catch(() => undefined);
      if (taken === undefined || (taken.outcome === 'refused' && taken.reason !== 'taken-back')) return;
      set(({ lastTurn, replacing }) => ({
        ...(lastTurn?.askId === askId && { lastTurn: { ...lastTurn, takenBack: true } }),
        ...(replacing === askId && { replacing: null }),
      }));
    },
  };
};

const EMPTY = {
  inputText: '',
  inputCaret: 0,
  attachments: [],
  pastes: [],
  composerNotice: null,
  replacing: null,
} as const;

function turnOf({ inputText, attachments, pastes }: Matter): CaptainTurn {
  return {
    text: inputText.trim(),
    ...(attachments.length > 0 && {
      images: attachments.map(({ name, mimeType, data }) => ({ ...(name && { name }), mimeType, data })),
    }),
    ...(pastes.length > 0 && {
      files: pastes.map(({ name, text }) => ({ ...(name && { name }), text })),
    }),
  };
}

/** The field with a message that wasn't taken in front of what has been written since. */
function broughtBack(message: Matter, state: ComposerSlice): Partial<ShellState> {
  const before = state.inputText === '' ? message.inputText : `${message.inputText}\n`;
  return {
    inputText: before + state.inputText,
    inputCaret: before.length + state.inputCaret,
    attachments: [...message.attachments, ...state.attachments],
    pastes: [...message.pastes, ...state.pastes],
  };
}
