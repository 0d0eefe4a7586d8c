/** The most characters of the words under an emote. */
export const EMOTE_WORDS_MAX = 40;

/** The words of the replies that the app gives by itself, exactly as the captain approved them. */
export const AUTOMATIC_EMOTE_WORDS = { nod: 'Got it', tuck: 'Noted', tick: 'All set' } as const;

/** The motions with which the steerwright may answer. */
export const STEERWRIGHT_EMOTES = [
  'nod',
  'salute',
  'wave',
  'bow',
  'cheer',
  'wink',
  'ponder',
  'shrug',
  'thanks',
  'laugh',
] as const;
export type SteerwrightEmote = (typeof STEERWRIGHT_EMOTES)[number];

/** Every motion that answers the captain: the steerwright's own, and those of the app. */
export type ReplyEmote = SteerwrightEmote | keyof typeof AUTOMATIC_EMOTE_WORDS;

export function isReplyEmote(emote: string): emote is ReplyEmote {
  return Object.hasOwn(AUTOMATIC_EMOTE_WORDS, emote) || STEERWRIGHT_EMOTES.some((own) => own === emote);
}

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
