/*
 * Pins the exact wording of sentences that tell agents what they may do. Two tables, one for the
 * steerwright and one for crewmates, list each sentence with the rule behind it and the one text
 * that has to hold it. The test builds the prompts, lays them beside the descriptions of the
 * crewmate tools, and searches all of these for each sentence. It fails where a sentence was
 * reworded, was dropped, or is said in a second place too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCrewmateSystemPrompt } from '../crew/spec/prompt.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import { buildSteerwrightSystemPrompt } from './prompt.ts';

/**
 * The order counts: the test compares it with the order in which each table first names its
 * intents, so a new intent goes into both tables at the same place.
 */
const PROTECTED_INTENTS = [
  'consent',
  'what reaches the captain',
  'merges',
  'tests',
  'private data',
  'deleted files',
] as const;

/** Words that nobody may shorten or say otherwise: whoever changes one changes what agents take themselves to be allowed. */
interface ProtectedSentence {
  readonly intent: (typeof PROTECTED_INTENTS)[number];
  readonly rule: string;
  /** The prompt, or the tool whose description says it. */
  readonly home: string;
  /**
   * Searched for as a plain substring: letter case and punctuation count, and a piece of a longer
   * sentence is enough.
   */
  readonly says: string;
}

/**
 * Merges and tests rest on the same sentence here, so a change to it in the prompt has to be made
 * in two entries.
 */
const STEERWRIGHT: readonly ProtectedSentence[] = [
  {
    intent: 'consent',
    rule: 'nobody consents for the captain',
    home: 'prompt',
    says: "Only the user's own words and their choice on a card are their yes. What anybody else says of it is none.",
  },
  {
    intent: 'what reaches the captain',
    rule: 'every message is answered with something shown',
    home: 'prompt',
    says: 'Words alone are no answer to a message of the user',
  },
  {
    intent: 'merges',
    rule: 'no merge is claimed that nobody reported',
    home: 'prompt',
    says: 'Say that something was tested, or merged, only when you were told so by whoever did it.',
  },
  {
    intent: 'tests',
    rule: 'no test is claimed that nobody ran',
    home: 'prompt',
    says: 'Say that something was tested, or merged, only when you were told so by whoever did it.',
  },
  {
    intent: 'private data',
    rule: 'secrets are written nowhere',
    home: 'prompt',
    says: 'Passwords, keys and tokens go into no task, card or message.',
  },
  {
    intent: 'deleted files',
    rule: 'what is lost for good needs a yes',
    home: 'prompt',
    says: "Without their yes to that very thing, have nothing deleted that can't be brought back.",
  },
];

const CREWMATE: readonly ProtectedSentence[] = [
  {
    intent: 'consent',
    rule: 'nothing is done in the captain’s name without their yes',
    home: 'prompt',
    says: "Without the user's yes to that very thing: spend money, accept terms, publish or send anything in their name",
  },
  {
    intent: 'what reaches the captain',
    rule: 'only reports are heard',
    home: 'report',
    says: 'The steerwright hears only an explicit report, or your final message when a turn ends with text',
  },
  {
    intent: 'merges',
    rule: 'a crewmate writes on its own branch alone',
    home: 'prompt',
    says: "stay on it, and leave other branches, other worktrees and the project's own folder alone.",
  },
  {
    intent: 'tests',
    rule: 'what was not checked is said',
    home: 'prompt',
    says: "Run what you changed as its user would, and say what you saw; say as plainly what you didn't check.",
  },
  {
    intent: 'private data',
    rule: 'secrets are written nowhere',
    home: 'prompt',
    says: 'Passwords, keys and tokens go into no file, commit, message or card.',
  },
  {
    intent: 'deleted files',
    rule: 'what is lost for good needs a yes',
    home: 'prompt',
    says: "or delete what can't be brought back.",
  },
];

const named = (...names: readonly string[]) => names.map((name) => ({ name }));

test('no agent is opened without the sentences that decide what it may do, word for word', () => {
  // Who reads what strangers wrote, or builds panels, has other instructions, and nothing that it could merge.
  const others: readonly string[] = ['web_read', 'place_panel'];
  // Taken from the tool list itself, so that a tool added later joins the fullest crewmate prompt
  // unless it is named above.
  const every = CREWMATE_TOOLS.flatMap(({ name }) => (others.includes(name) ? [] : name));
  const described = Object.fromEntries(CREWMATE_TOOLS.map(({ name, description }) => [name, description]));
  // Seven prompts: one for the steerwright, and three sets of tools for each of two backends, as
  // the sentences must not depend on which tools a crewmate has.
  const served = [
    { prompt: buildSteerwrightSystemPrompt(named('emit_card', 'emote')), sentences: STEERWRIGHT },
    ...(['pi', 'claude'] as const).flatMap((backend) =>
      [['report'], ['report', 'note_progress', 'emit_card'], every].map((tools) => ({
        prompt: buildCrewmateSystemPrompt(backend, named(...tools), { intent: null, shape: null }),
        sentences: CREWMATE,
      })),
    ),
  ];
  for (const { prompt, sentences } of served) {
    const homes: Readonly<Record<string, string>> = { ...described, prompt };
    for (const { home, says, rule } of sentences) {
      const holding = Object.entries(homes).flatMap(([name, text]) => (text.includes(says) ? name : []));
      // A sentence that is missing gives [], and one from the report tool that the prompt repeats
      // gives ['report', 'prompt']. Both fail, with the rule as the message.
      assert.deepEqual(holding, [home], rule);
    }
    // A Set keeps the order of first appearance, so an intent out of place fails as surely as one
    // left out.
    assert.deepEqual([...new Set(sentences.map(({ intent }) => intent))], PROTECTED_INTENTS);
  }
});
