import { z } from 'zod';
import { kindWords } from './kindWords.ts';
import { ORDINARY_NOTE_READ_GUIDANCE } from './ordinaryNote.ts';
import type { PlainWords, SavedWake, WakeBody } from './wake.ts';

const card = z.object({ id: z.string(), title: z.string() });
const pictures = z
  .array(z.looseObject({ mimeType: z.string() }))
  .readonly()
  .optional();

/** The number of the captain's words, where they hold an approved merge. */
const guidanceMark = z.number().optional();

/** Opens what the captain typed to a crewmate itself. */
export const CREWMATE_TAB_STEER_LEAD = 'The user writes to you directly:\n';

/** Before the number that the captain's words go by while a merge is approved. */
export const GUIDANCE_MARK_WORDS = 'These words hold the merge that the user approved, as guidance mark';

/** What the captain does with a crewmate's cards, and says to it. */
export const CREWMATE_WORDS = {
  /** A task's brief with the pictures of the message that asked for it. */
  brief: kindWords(
    { words: z.string(), attachments: z.array(z.looseObject({})).readonly() },
    ({ words }) => words,
  ),
  'card-closed': kindWords(
    {
      card,
      /** The captain pressed Got it. */
      read: z.boolean().optional(),
      /** The card that this one repeats. */
      duplicateOf: z.string().optional(),
    },
    ({ card: { id, title }, read, duplicateOf }) => {
      if (!read) return `The user closed your card "${title}" (${id}) without choosing.`;
      const gotIt = `Got it on your note "${title}" (${id}).`;
      return duplicateOf === undefined ? `${gotIt} ${ORDINARY_NOTE_READ_GUIDANCE}` : gotIt;
    },
  ),
  'captain-continue': kindWords(
    { from: z.literal('task-card') },
    () => 'The user lets you go on with your task. Take it up where you left it.',
  ),
  'thread-reply': kindWords(
    {
      card,
      words: z.string(),
      /** The line in the card's thread. */
      messageId: z.number().optional(),
      /** The reply's own copies of the pictures sent with it. */
      attachments: pictures,
      guidance: guidanceMark,
    },
    ({ card: { id, title }, words, messageId, guidance: mark }) =>
      `${threadReplyLead(id, title)}${words}` +
      (messageId === undefined
        ? ''
        : `\n\nIt is message ${messageId} there. The card returns to them once that message has your answer in the thread.`) +
      markWords(mark),
  ),
  /** A steer of the captain's own, while a merge is approved. */
  'captain-words': kindWords(
    { words: z.string(), guidance: guidanceMark },
    ({ words, guidance: mark }) => words + markWords(mark),
  ),
  'crewmate-tab-line': kindWords(
    {
      words: z.string(),
      /** The line's own copies of the pictures sent with it. */
      attachments: pictures,
      guidance: guidanceMark,
    },
    ({ words, guidance: mark }) => CREWMATE_TAB_STEER_LEAD + words + markWords(mark),
  ),
};

/** Where the captain's own words stand in the text that is made of the wake; nothing for any other wake. */
export function replyWordsSpan({ facts }: SavedWake | PlainWords): { from: number; to: number } | undefined {
  const tabLine = CREWMATE_WORDS['crewmate-tab-line'].facts.safeParse(facts);
  if (facts?.kind === 'crewmate-tab-line' && tabLine.success)
    return spanAfter(CREWMATE_TAB_STEER_LEAD, tabLine.data.words);
  const steer = CREWMATE_WORDS['captain-words'].facts.safeParse(facts);
  if (facts?.kind === 'captain-words' && steer.success) return spanAfter('', steer.data.words);
  const reply = CREWMATE_WORDS['thread-reply'].facts.safeParse(facts);
  if (facts?.kind !== 'thread-reply' || !reply.success) return undefined;
  const { card, words } = reply.data;
  return spanAfter(threadReplyLead(card.id, card.title), words);
}

/**
 * The captain's own words with the number that they go by, which is asked for only where it is they who speak: what a click
 * says for them is none.
 */
export function withGuidanceMark(body: WakeBody, nextMark: () => number | undefined): WakeBody {
  if (typeof body === 'string') {
    const guidance = nextMark();
    return guidance === undefined ? body : { facts: { kind: 'captain-words', words: body, guidance } };
  }
  const { facts } = body;
  if (facts.kind !== 'thread-reply' && facts.kind !== 'crewmate-tab-line') return body;
  const guidance = nextMark();
  return guidance === undefined ? body : { ...body, facts: { ...facts, guidance } };
}

function markWords(mark: number | undefined): string {
  if (mark === undefined) return '';
  return `\n\n${GUIDANCE_MARK_WORDS} ${mark} until you say with check_change captainGuidance what they changed of the approved work.`;
}

function threadReplyLead(id: string, title: string): string {
  return `The user replied under your card "${title}" (${id}):\n`;
}

function spanAfter(lead: string, words: string): { from: number; to: number } {
  return { from: lead.length, to: lead.length + words.length };
}
