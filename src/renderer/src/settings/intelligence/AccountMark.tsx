import type { ReactNode } from 'react';
import { useRestWords } from '../../design/index.ts';

/** A mark beside an account's name. Its words show when the pointer rests on it or the keyboard reaches it. */
export function AccountMark({ words, children }: { readonly words: string; readonly children: ReactNode }) {
  const { trigger, words: shown } = useRestWords<HTMLSpanElement>(words, { isName: true });
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: The keyboard has to reach what the pointer can rest on. */}
      <span {...trigger} className="account-mark" role="img" aria-label={words} tabIndex={0}>
        {children}
      </span>
      {shown}
    </>
  );
}
