import { type Said, type SaidLine, said, saidLine } from '../i18n/said.ts';
import type { FeedTone } from '../records/feedLine.ts';

export interface SignedOut {
  /** The person or the computer that was signed in. */
  readonly who: string;
  readonly provider: string;
  /** What became of the login that the provider's own program keeps there. */
  readonly login?: 'signed-out' | 'kept' | 'not-signed-out' | undefined;
}

/** The Activity line for a sign-in that ended on a computer. */
export function deviceSignedOutLine({
  who,
  provider,
  login,
}: SignedOut): SaidLine & { readonly kind: FeedTone } {
  const line = (fact: Said, kind: FeedTone = 'info') => ({ kind, ...saidLine(fact) });
  switch (login) {
    case 'signed-out':
      return line(said('deviceWordsSignedOut', { who, provider }));
    case 'kept':
      return line(said('deviceWordsSignInKept', { who, provider }));
    case 'not-signed-out':
      return line(said('deviceWordsSignInLeft', { who, provider }), 'warn');
    default:
      return line(said('deviceWordsSignInEnded', { who, provider }));
  }
}
