import { Fragment, type ReactNode, useSyncExternalStore } from 'react';
import { currentLanguage, onLanguageChange } from '../../../../shared/i18n/language.ts';

/**
 * Draws everything anew, from the start, when the page's language changes: a word is worded when it is drawn. What the
 * shell's store holds stays.
 */
export function LanguageRoot({ children }: { readonly children: ReactNode }) {
  const language = useSyncExternalStore(onLanguageChange, currentLanguage);
  return <Fragment key={language}>{children}</Fragment>;
}
