import { type RefObject, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { CONVERSE_TEXT_MAX_CHARS } from '../../../shared/cards/limits.ts';
import { characterCount } from '../../../shared/common/utf8.ts';
import { formatNumber } from '../../../shared/i18n/language.ts';
import {
  attachmentAddFiles,
  composerField,
  composerPlaceholder,
  composerReplaceKeys,
  composerReplacesLast,
  composerSend,
  composerSendsInCode,
  composerWayBack,
  designMessageTooLong,
  feedbackHint,
} from '../../../shared/i18n/messages.ts';
import { keyHint } from '../../../shared/keyboard/keyHint.ts';
import { chordLabel } from '../../../shared/keyboard/keyWords.ts';
import { isFeedbackRequest } from '../../../shared/words/feedbackRequest.ts';
import { FileStatus, PendingChips, TextChips } from '../attachments/FileChips.tsx';
import { useFileDrop } from '../attachments/useFileDrop.ts';
import { type FileIntake, useFileIntake } from '../attachments/useFileIntake.ts';
import {
  ComposerCount,
  ComposerCountAnnouncer,
  ComposerField,
  type ComposerHint,
  ComposerShell,
  focusWithRing,
  HintLine,
  IconButton,
  isComposing,
  KeyCap,
  PictureChips,
  PlusGlyph,
  SendGlyph,
} from '../design/index.ts';
import { canSubmit } from '../state/composer/composerSlice.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { editByKey, revealCaret } from './fieldEditing.ts';
import { mainDestination } from './mainDestination.ts';
import './MainMessage.css';

/** How many lines the message grows to before it scrolls. */
const LINE_CAP = 8;

/** The one field in which the captain writes to the steerwright, with the pictures and files that go along. */
export function MainMessage() {
  const message = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  /** The words that the person's own typing made. */
  const typed = useRef<string>(null);
  const hintId = useId();
  const [inFence, setInFence] = useState(false);
  const text = useShellStore((state) => state.inputText);
  const held = useShellStore((state) => mainMessageRefusal(state) !== undefined);
  const canSend = useShellStore(canSubmit);
  const bindings = useShellStore((state) => state.bindings);
  const { setInputText, submit, recallLast, showComposerNotice } = shellStore.getState();
  const intake = useFileIntake(mainDestination(shellStore.getState), ambrovex.files);
  const { isOver, handlers } = useFileDrop(intake);
  useStoredCaret(field, typed);
  useAskedFocus(field);
  usePromptGrowth(message);

  const length = characterCount(text);
  const hint = useFieldHint(text, length, inFence);

  return (
    <div ref={message} className="main-message" data-files-over={isOver || undefined} {...handlers}>
      <ComposerShell size="main-message">
        <div className="main-message-matter">
          <div className="main-message-line">
            <div className="main-message-words" data-window-region="main-message">
              <ComposerField
                ref={field}
                messageField="main-message"
                aria-label={composerField()}
                aria-describedby={hint ? hintId : undefined}
                disabled={held}
                dir={text === '' ? undefined : 'auto'}
                value={text}
                lineCap={LINE_CAP}
                canSend={canSend}
                onSend={(asNew = false) => void submit({ asNew })}
                onValue={(value) => {
                  typed.current = value;
                  setInputText(value, field.current?.selectionEnd);
                }}
                onSelect={({ currentTarget: { value, selectionEnd } }) => {
                  // While words of the store's own are still to be drawn, the caret in the old ones says nothing.
                  if (value === shellStore.getState().inputText) setInputText(value, selectionEnd);
                }}
                onPaste={(event) => {
                  // Each key in a field with a megabyte takes seconds.
                  if (!growsTooLong(event.currentTarget, event.clipboardData.getData('text/plain'))) return;
                  event.preventDefault();
                  showComposerNotice({ kind: 'refused', words: tooLongWords() });
                }}
                onKeyDown={(event) => {
                  editByKey(event, bindings, recallLast);
                  // With the field left, the keys are the window's again.
                  if (event.key === 'Escape' && !isComposing(event.nativeEvent)) event.currentTarget.blur();
                }}
                onFenceChange={setInFence}
              />
              {text === '' && <Placeholder isHeld={held} />}
            </div>
            <IconButton label={attachmentAddFiles()} disabled={!intake.enabled} onClick={intake.onPick}>
              <PlusGlyph />
            </IconButton>
            <span className="main-message-send" data-ready={canSend || undefined}>
              <IconButton
                label={composerSend()}
                hint={<KeyCap>↵</KeyCap>}
                disabled={!canSend}
                onClick={() => {
                  void submit();
                  field.current?.focus();
                }}
              >
                <SendGlyph />
              </IconButton>
            </span>
          </div>
          <div className="main-message-foot">
            {hint && <HintLine id={hintId} hint={hint} />}
            <ComposerCount length={length} max={CONVERSE_TEXT_MAX_CHARS} />
          </div>
          <Chips intake={intake} />
        </div>
      </ComposerShell>
      <ComposerCountAnnouncer length={length} max={CONVERSE_TEXT_MAX_CHARS} />
      <FileStatus intake={intake} />
    </div>
  );
}

/** What the message holds besides its words. */
function Chips({ intake }: { readonly intake: FileIntake }) {
  const pictures = useShellStore((state) => state.attachments);
  const texts = useShellStore((state) => state.pastes);
  const { removePicture, removeText } = shellStore.getState();
  if (pictures.length + texts.length + intake.pending.length === 0) return null;
  return (
    <div className="main-message-chips">
      <PictureChips pictures={pictures} onRemoveAttachment={removePicture} />
      <TextChips texts={texts} onRemove={removeText} />
      <PendingChips intake={intake} />
    </div>
  );
}

/** Stands where the words will: with the keyboard elsewhere, it names the key that leads here. */
function Placeholder({ isHeld }: { readonly isHeld: boolean }) {
  const key = useShellStore(({ bindings, keySystem }) => keyHint('focus.main-message', bindings, keySystem));
  return (
    <span className="main-message-placeholder" aria-hidden="true">
      <span className="main-message-prompt">{composerPlaceholder()}</span>
      {key && !isHeld && (
        <span className="main-message-way-back">
          {wordsWithKey((fill) => composerWayBack({ key: fill }), key).map((part) =>
            typeof part === 'string' ? part : <KeyCap key={part.key}>{part.key}</KeyCap>,
          )}
        </span>
      )}
    </span>
  );
}

/** Whether the field would hold more than can be sent with these words in place of what is selected. */
function growsTooLong({ value, selectionStart, selectionEnd }: HTMLTextAreaElement, words: string): boolean {
  const text = value.slice(0, selectionStart) + words + value.slice(selectionEnd);
  return text.length > CONVERSE_TEXT_MAX_CHARS && characterCount(text) > CONVERSE_TEXT_MAX_CHARS;
}

function tooLongWords(): string {
  return designMessageTooLong({ max: formatNumber(CONVERSE_TEXT_MAX_CHARS) });
}

function useFieldHint(text: string, length: number, inFence: boolean): ComposerHint | undefined {
  const system = useShellStore((state) => state.keySystem);
  const replacing = useShellStore((state) => state.replacing);
  if (length > CONVERSE_TEXT_MAX_CHARS) {
    return { kind: 'too-long', parts: [tooLongWords()] };
  }
  const send = chordLabel({ key: 'Enter', [system === 'mac' ? 'meta' : 'ctrl']: true }, system);
  if (replacing !== null && !inFence) {
    const keys = composerReplaceKeys({ send: '\n', sendNew: '\n' }).split('\n');
    const [before = '', between = '', after = ''] = keys;
    const parts = [`${composerReplacesLast()} · ${before}`, { key: '↵' }, between, { key: send }, after];
    return { kind: 'replaces', parts };
  }
  if (!inFence) return isFeedbackRequest(text) ? { kind: 'command', parts: [feedbackHint()] } : undefined;
  return { kind: 'code', parts: wordsWithKey((fill) => composerSendsInCode({ key: fill }), send) };
}

/** A message's words with its key apart, to be drawn as one. */
function wordsWithKey(word: (fill: string) => string, key: string): ComposerHint['parts'] {
  const [before = '', after = ''] = word('\n').split('\n');
  return [before, { key }, after].filter((part) => typeof part !== 'string' || part.trim() !== '');
}

/** Puts the caret where an operation of the store left it; typing has it there already. */
function useStoredCaret(field: RefObject<HTMLTextAreaElement | null>, typed: RefObject<string | null>): void {
  const caret = useShellStore((state) => state.inputCaret);
  const text = useShellStore((state) => state.inputText);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new words may bring the same caret.
  useLayoutEffect(() => {
    const element = field.current;
    if (!element) return;
    if (element.selectionEnd !== caret) element.setSelectionRange(caret, caret);
    if (text !== typed.current) revealCaret(element);
  }, [caret, text]);
}

let servedFocus = 0;

/** Takes the focus whenever it is asked to; drawing the window anew is no new asking. */
function useAskedFocus(field: RefObject<HTMLTextAreaElement | null>): void {
  const asked = useShellStore((state) => state.mainMessageFocus);
  useEffect(() => {
    if (asked === servedFocus) return;
    servedFocus = asked;
    // A card that fills the window covers the message.
    document.querySelector<HTMLElement>('[data-card-size-toggle="restore"]')?.click();
    requestAnimationFrame(() => field.current && focusWithRing(field.current));
  }, [asked, field]);
}

/** Tells the page how far the message has grown over one line, for what stands above it. */
function usePromptGrowth(message: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = message.current;
    if (!element) return;
    const sizes = new ResizeObserver(() => {
      const oneLine = Number.parseFloat(getComputedStyle(element).minHeight);
      const growth = Math.max(0, element.offsetHeight - oneLine);
      document.documentElement.style.setProperty('--prompt-growth', `${growth}px`);
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [message]);
}
