import { shellThen } from '../../../shared/i18n/messages.ts';
import type { CommandId } from '../../../shared/keyboard/commands.ts';
import { chordLabel } from '../../../shared/keyboard/keyWords.ts';
import type { KeyBinding } from '../../../shared/records/keymap.ts';
import { KeyCap } from '../design/index.ts';
import { useShellStore } from '../state/shell.ts';
import './CommandKey.css';

/** The first key of a command, for beside what does the same. Draws nothing for a command without keys. */
export function CommandKey({ command }: { readonly command: CommandId }) {
  const binding = useShellStore(({ bindings }) => bindings[command][0]);
  return binding && <BindingCaps binding={binding} />;
}

export interface BindingCapsProps {
  readonly binding: KeyBinding;
  /** Its first key is pressed, and waits for the second. */
  readonly isBegun?: boolean;
}

/** The keys of a binding as they are pressed, one after the other. */
export function BindingCaps({ binding, isBegun = false }: BindingCapsProps) {
  const system = useShellStore((state) => state.keySystem);
  const { second } = binding;
  return (
    <span className="binding-caps" dir="ltr">
      <KeyCap lit={isBegun}>{chordLabel(binding, system)}</KeyCap>
      {second && (
        <>
          <span>{shellThen()}</span>
          <KeyCap>{chordLabel(second, system)}</KeyCap>
        </>
      )}
    </span>
  );
}
