import { z } from 'zod';
import { CAPTAIN_SAYS, kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/** The message's own copy of a picture; its owner says in further fields where the copy lies. */
const attachment = z.looseObject({
  kind: z.literal('image'),
  mimeType: z.string(),
  bytes: z.number(),
});
export type TurnAttachment = z.infer<typeof attachment>;

/** A part of a card that the captain pointed at, with what they say of it. */
const pointed = z.object({ excerpt: z.string(), comment: z.string(), line: z.string().optional() });
export type PointedNote = z.infer<typeof pointed>;

const cardChoice = {
  /** Whose card it is. */
  to: z.enum(['steerwright', 'crewmate']),
  /** A script in a card's body can choose too, and never speaks for the captain. */
  by: z.enum(['captain', 'script']),
  choice: z.object({ id: z.string(), label: z.string() }),
  card: z.object({ id: z.string(), title: z.string() }),
  /** The browser that the card was about is no longer there. */
  gone: z.enum(['stopped', 'quit']).optional(),
  /** What the script handed over with its choice. */
  value: z.json().optional(),
  /** What the captain sent with it: their answers, a line each, their notes on the card, and files pasted as text. */
  answers: z.array(z.string()).readonly().optional(),
  notes: z.array(pointed).readonly().optional(),
  files: z.string().optional(),
  /** The choice's own copies of the pictures sent with it. */
  attachments: z.array(attachment).readonly().optional(),
};

/** What the captain said and chose. */
export const CAPTAIN_WORDS = {
  'captain-turn': kindWords(
    {
      words: z.string(),
      /** A picture of the message could not be kept. */
      imagesDropped: z.boolean(),
      attachments: z.array(attachment).readonly().optional(),
      askId: z.string().optional(),
    },
    ({ words }) => `${CAPTAIN_SAYS}\n${words}`,
    { isCaptains: true },
  ),
  'card-choice': kindWords(cardChoice, choiceWords),
};

/** The captain's typed message, waiting on the steerwright's lane. */
export function captainTurn(
  words: string,
  imagesDropped: boolean,
  attachments?: readonly TurnAttachment[],
  askId?: string,
): TypedWake {
  return { facts: { kind: 'captain-turn', words, imagesDropped, attachments, askId } };
}

/** The captain's notes on a card as a model reads them, a line each. */
export function pointedNoteLines(notes: readonly PointedNote[]): readonly string[] {
  return notes.map(({ excerpt, comment, line }) => {
    const place = [excerpt === '' ? 'a part of it' : `"${excerpt}"`, ...(line ? [`(${line})`] : [])].join(
      ' ',
    );
    return `- on ${place}: ${comment || 'no comment'}`;
  });
}

/** The words followed by what was pointed at, each with what the captain says of it. */
export function withNotes(text: string, notes: readonly PointedNote[] = []): string {
  const lines = notes.length === 0 ? [] : ['Notes on the card:', ...pointedNoteLines(notes)];
  return [text, lines.join('\n')].filter((part) => part !== '').join('\n\n');
}

const GONE_WORDS = {
  stopped: 'The browser that this card was about has stopped: open the page anew before you ask again.',
  quit: 'The browser that this card was about ended when Ambrovex quit: open the page anew before you ask again.',
} as const;

type CardChoice = z.infer<z.ZodObject<typeof cardChoice>>;

function choiceWords(facts: CardChoice): string {
  const { to, by, choice, card, value } = facts;
  const onCard = `"${card.title}" (${card.id}).`;
  const chosen = `"${choice.label}" (${choice.id})`;
  if (by === 'captain') {
    const words =
      to === 'steerwright'
        ? `${CAPTAIN_SAYS}\n${choice.label}\nChoice on card ${onCard}`
        : `The user chose ${chosen} on your card ${onCard}`;
    const { gone } = facts;
    return [words, ...(gone ? [GONE_WORDS[gone]] : []), ...sentWith(facts)].join('\n');
  }
  const words =
    to === 'steerwright'
      ? `${OPERATIONAL} a script chose ${chosen} on card ${onCard}`
      : `A script chose ${chosen} on your card ${onCard}`;
  return value === undefined ? words : `${words}\nCard action value (JSON): ${JSON.stringify(value)}`;
}

function sentWith({ answers = [], notes = [], files, attachments = [] }: CardChoice): readonly string[] {
  return [
    ...(answers.length > 0 ? ['Answers sent with it:', ...answers] : []),
    ...(notes.length > 0 ? ['Notes on the card:', ...pointedNoteLines(notes)] : []),
    ...(files ? [files] : []),
    ...(attachments.length > 0 ? [`Pictures sent with it: ${attachments.length}.`] : []),
  ];
}
