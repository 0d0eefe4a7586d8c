import { type ComponentPropsWithoutRef, type RefObject, useImperativeHandle, useRef, useState } from 'react';
import { editedSecret, shownSecret } from './secretText.ts';
import './TextField.css';

/** What a form reads from a field that it doesn't control, when it is sent. */
export interface SecretFieldHandle {
  readonly value: string;
  focus(): void;
}

type InputProps = Omit<
  ComponentPropsWithoutRef<'input'>,
  'className' | 'defaultValue' | 'onChange' | 'type' | 'value'
>;

/**
 * Either the caller holds the secret through value and onValue, or the field holds it and a form
 * reads it through handle.
 */
export type SecretFieldProps = InputProps &
  (
    | { readonly value: string; readonly onValue: (value: string) => void; readonly handle?: undefined }
    | {
        readonly handle: RefObject<SecretFieldHandle | null>;
        readonly value?: undefined;
        readonly onValue?: undefined;
      }
  );

/** A masked line of text that keeps the line breaks of a pasted secret. */
export function SecretField({ value, onValue, handle, onPaste, ...rest }: SecretFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const [held, setHeld] = useState('');
  const secret = value ?? held;
  const change = onValue ?? setHeld;
  // Rebuilt whenever the secret changes, or the handle would go on giving an old value.
  useImperativeHandle(handle, () => ({ value: secret, focus: () => input.current?.focus() }), [secret]);
  return (
    <input
      autoComplete="off"
      spellCheck={false}
      {...rest}
      ref={input}
      type="password"
      className="kit-field"
      value={shownSecret(secret)}
      onChange={({ target }) =>
        change(editedSecret(secret, target.value, target.selectionStart ?? target.value.length))
      }
      onPaste={(event) => {
        // The caller's handler goes first and can take over the paste by preventing the default.
        onPaste?.(event);
        const text = event.clipboardData.getData('text/plain');
        if (event.defaultPrevented || !/[\r\n]/.test(text)) return;
        // The browser would drop the line breaks.
        event.preventDefault();
        const { selectionStart, selectionEnd } = event.currentTarget;
        const start = selectionStart ?? secret.length;
        const end = selectionEnd ?? start;
        // Offsets in the shown text index the secret, so both must have the same length. Pasting
        // three characters over 1 to 3 of "abcd" keeps "a" and "d" and puts the caret at 4.
        change(secret.slice(0, start) + text + secret.slice(end));
        const caret = start + text.length;
        // Waits a frame, so that the caret is set after the new value is drawn.
        requestAnimationFrame(() => input.current?.setSelectionRange(caret, caret));
      }}
    />
  );
}
