/*
 * Writes a given text to the clipboard and moves a button through idle, copying, copied and
 * failed, with labels taken from a table by what is being copied. The copied label goes back to
 * idle by itself, while a failure stays, its error below the button, until the next click.
 */
import { useEffect, useState } from 'react';
import {
  accountsCopyCodeButton,
  accountsCopyCodeCopying,
  devicesJoinSetUpCopy,
  devicesJoinSetUpCopyFailed,
  settingsDevicesCopied,
  settingsDevicesCopyLink,
} from '../../../shared/i18n/messages.ts';
import { Button } from '../design/index.ts';
import { SettingError } from '../settingRows/SettingError.tsx';

const SAYS_COPIED_MS = 2_000;

const WORDS = {
  code: { idle: accountsCopyCodeButton, copying: accountsCopyCodeCopying },
  command: { idle: devicesJoinSetUpCopy, copying: devicesJoinSetUpCopy },
  link: { idle: settingsDevicesCopyLink, copying: settingsDevicesCopyLink },
} as const;

interface CopyButtonProps {
  readonly text: string;
  readonly what: keyof typeof WORDS;
}

/** Puts a text on the clipboard, and says whether that worked. */
export function CopyButton({ text, what }: CopyButtonProps) {
  const [state, setState] = useState<'copied' | 'copying' | 'failed' | 'idle'>('idle');
  // A new click within the two seconds leaves the copied state, and the cleanup then stops the old
  // timer, which would otherwise set idle in the middle of the next copy.
  useEffect(() => {
    if (state !== 'copied') return;
    const timer = setTimeout(() => setState('idle'), SAYS_COPIED_MS);
    return () => clearTimeout(timer);
  }, [state]);
  const copy = () => {
    setState('copying');
    navigator.clipboard.writeText(text).then(
      () => setState('copied'),
      () => setState('failed'),
    );
  };
  const words = { ...WORDS[what], copied: settingsDevicesCopied, failed: WORDS[what].idle };
  return (
    <>
      <Button size="sm" onClick={copy}>
        {words[state]()}
      </Button>
      <SettingError error={state === 'failed' ? devicesJoinSetUpCopyFailed() : null} surface="copy" />
    </>
  );
}
