/*
 * Shows one of a fixed set of motions, with a few words if given, by sending an event. Words that
 * are too long are refused before anything is sent; after sending, the turn notes a reaction.
 */
import { z } from 'zod';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { EMOTE_WORDS_MAX, emoteWords, STEERWRIGHT_EMOTES } from '../../../shared/words/emotes.ts';
import { optionalText } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { EMOTE_TOOL_NAME } from './emoteToolName.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export const EMOTE_SHOWN = 'Shown. The user reads the words that you end the turn with.';

/** The steerwright's motions, each beside the words that a turn closes with. */
export function createEmoteTool(emit: (event: ZwEvent) => void): SteerwrightTool {
  return toolOfKind({
    kind: 'shows',
    name: EMOTE_TOOL_NAME,
    label: 'Emote',
    description: 'Shows a motion of yours with your answer.',
    parameters: z.object({
      emote: z.enum(STEERWRIGHT_EMOTES),
      words: optionalText.describe(
        `Up to ${EMOTE_WORDS_MAX} characters for the motion itself. Rarely needed.`,
      ),
    }),
    run: async ({ emote, words }, { took, turn }: SteerwrightCall) => {
      const clean = emoteWords(words);
      if (clean.kind === 'too-long') {
        throw new Error(`words has ${clean.length} characters, and an emote takes ${EMOTE_WORDS_MAX}.`);
      }
      // The text field is left out, not sent empty, when no words remain after emoteWords.
      emit({ type: 'steerwright_emote', emote, ...(clean.kind === 'words' && { text: clean.words }) });
      took({ kind: 'reaction' });
      // In a speaking turn the emote also ends the turn, so the closing words have to come with
      // it.
      return { text: EMOTE_SHOWN, endsTurn: turn.isSpeaking };
    },
  });
}
