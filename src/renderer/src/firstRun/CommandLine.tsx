import { CopyButton } from '../accounts/CopyButton.tsx';

/** A command to run on another computer. */
export function CommandLine({ name, command }: { readonly name: string; readonly command: string }) {
  return (
    <span className="gate-command" data-gate-command={name}>
      <code dir="ltr">{command}</code>
      <CopyButton text={command} what="command" />
    </span>
  );
}
