import { type ComponentPropsWithoutRef, type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { isComposing, isInFence } from './composerKeys.ts';
import './ComposerField.css';

export interface ComposerFieldProps
  extends Omit<ComponentPropsWithoutRef<'textarea'>, 'className' | 'onChange' | 'rows' | 'value'> {
  readonly messageField: 'main-message' | 'reply';
  readonly value: string;
  readonly onValue: (value: string) => void;
  /** How many lines the field grows to before it scrolls. */
  readonly lineCap: number;
  readonly canSend: boolean;
  /** `withKey` tells that Ctrl or ⌘ was held where Enter alone would have sent the message. */
  readonly onSend: (withKey?: boolean) => void;
  /** Told whether the text now takes more than one line. */
  readonly onWrapChange?: (wrapped: boolean) => void;
  /** Told whether the caret is now in a fenced block of code, where Enter begins a line. */
  readonly onFenceChange?: (inFence: boolean) => void;
  readonly ref?: Ref<HTMLTextAreaElement>;
}

/** The field of a message. It draws no frame and no focus ring of its own: the shell around it does. */
export function ComposerField({
  messageField,
  value,
  onValue,
  lineCap,
  canSend,
  onSend,
  onWrapChange,
  onFenceChange,
  onKeyDown,
  onSelect,
  ref,
  ...rest
}: ComposerFieldProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const said = useRef({ wrapped: false, inFence: false });
  useImperativeHandle<HTMLTextAreaElement | null, HTMLTextAreaElement | null>(ref, () => field.current, []);

  const report = (now: { readonly wrapped?: boolean; readonly inFence?: boolean }) => {
    const { wrapped = said.current.wrapped, inFence = said.current.inFence } = now;
    const before = said.current;
    said.current = { wrapped, inFence };
    if (wrapped !== before.wrapped) onWrapChange?.(wrapped);
    if (inFence !== before.inFence) onFenceChange?.(inFence);
  };
  const caretInFence = ({ value: text, selectionStart }: HTMLTextAreaElement) =>
    isInFence(text, selectionStart);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text decides what there is to measure.
  useLayoutEffect(() => {
    const element = field.current;
    if (element) report({ wrapped: takesLines(element), inFence: caretInFence(element) });
  }, [value]);

  return (
    <textarea
      {...rest}
      ref={field}
      rows={1}
      className="kit-composer-field"
      data-message-field={messageField}
      style={{ '--line-cap': lineCap }}
      value={value}
      onChange={({ target }) => onValue(target.value)}
      onSelect={(event) => {
        report({ inFence: caretInFence(event.currentTarget) });
        onSelect?.(event);
      }}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        const { key, shiftKey, ctrlKey, metaKey, altKey, nativeEvent } = event;
        if (event.defaultPrevented || key !== 'Enter' || isComposing(nativeEvent)) return;
        const always = ctrlKey || metaKey;
        const inFence = caretInFence(event.currentTarget);
        if (shiftKey || altKey || (!always && inFence)) return;
        event.preventDefault();
        if (canSend && !event.repeat) onSend(always && !inFence);
      }}
    />
  );
}

function takesLines(field: HTMLTextAreaElement): boolean {
  return field.scrollHeight > Number.parseFloat(getComputedStyle(field).lineHeight) * 1.5;
}
