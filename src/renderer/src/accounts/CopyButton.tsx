import { useEffect, useState } from 'react';
import {
  accountsCodeCopied,
  accountsCodeCopy,
  devicesJoinSetUpCopyFailed,
} from '../../../shared/i18n/messages.ts';
import { Button } from '../design/index.ts';
import { SettingError } from '../settings/SettingError.tsx';

const SAYS_COPIED_MS = 2_000;

/** Puts a text on the clipboard, and says whether that worked. */
export function CopyButton({ text }: { readonly text: string }) {
  const [state, setState] = useState<'copied' | 'failed' | 'idle'>('idle');
  useEffect(() => {
    if (state !== 'copied') return;
    const timer = setTimeout(() => setState('idle'), SAYS_COPIED_MS);
    return () => clearTimeout(timer);
  }, [state]);
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setState('copied'),
      () => setState('failed'),
    );
  return (
    <>
      <Button size="sm" onClick={() => void copy()}>
        {state === 'copied' ? accountsCodeCopied() : accountsCodeCopy()}
      </Button>
      <SettingError error={state === 'failed' ? devicesJoinSetUpCopyFailed() : null} surface="copy" />
    </>
  );
}
