import type { ReactNode } from 'react';
import { useRestWords } from '../design/index.ts';

export interface RestingWordsProps {
  /** What the words stand for in full; without it they are plain words. */
  readonly rest: string | undefined;
  /** Said in place of what is drawn, with the rest after it. */
  readonly words: string;
  /** The keyboard can reach it, and then shows the rest. */
  readonly focusable: boolean;
  readonly children?: ReactNode;
}

/** Short words that say all when the pointer or the keyboard rests on them. */
export function RestingWords({ rest, words, focusable, children = words }: RestingWordsProps) {
  const { trigger, words: label } = useRestWords<HTMLSpanElement>(rest, { isName: true });
  if (rest === undefined) return <span>{children}</span>;
  return (
    <>
      <span {...trigger} role="img" aria-label={`${words} · ${rest}`} tabIndex={focusable ? 0 : undefined}>
        {children}
      </span>
      {label}
    </>
  );
}
