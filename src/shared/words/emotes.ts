// Waits for the crew on stage.

/** The most characters of the words under an emote. */
export const EMOTE_WORDS_MAX = 40;

/** The words of the replies that the app gives by itself, exactly as the captain approved them. */
export const AUTOMATIC_EMOTE_WORDS = { nod: 'Got it', tuck: 'Noted', tick: 'All set' } as const;

export type EmoteWords =
  | { readonly kind: 'none' }
  | { readonly kind: 'too-long'; readonly length: number }
  | { readonly kind: 'words'; readonly words: string };

/** An emote's words made clean, or why it has none. */
export function emoteWords(raw: string | null | undefined): EmoteWords {
  const words = (raw ?? '')
    .replace(/\s+/g, ' ')
    .replace(/\p{Cc}/gu, '')
    .replace(/ +/g, ' ')
    .trim();
  if (words === '') return { kind: 'none' };
  const length = [...words].length;
  return length > EMOTE_WORDS_MAX ? { kind: 'too-long', length } : { kind: 'words', words };
}
