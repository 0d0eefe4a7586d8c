import { KeyCap } from '../core/KeyCap.tsx';
import './VoiceInput.css';

export interface ComposerHint {
  /** Such as "command", or "too-long" for what keeps a message from being sent. */
  readonly kind: string;
  /** Words and keys in their order; a key is given as this desktop labels it. */
  readonly parts: readonly (string | { readonly key: string })[];
}

/** The one line under the main message. The field names it as its description by the id. */
export function HintLine({ id, hint }: { readonly id: string; readonly hint: ComposerHint }) {
  return (
    <p id={id} className="kit-hint-line" data-voice-input-hint={hint.kind}>
      {hint.parts.map((part, place) =>
        typeof part === 'string' ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a hint are drawn anew with it.
          <span key={place}>{part}</span>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above.
          <KeyCap key={place} size="sm">
            {part.key}
          </KeyCap>
        ),
      )}
    </p>
  );
}
