/*
 * Checks where the card rules end up once whole system prompts are built: one for the steerwright
 * and one for a crewmate on each of two runtimes. It then looks through the words of the tools, so
 * that what the prompts teach isn't told a second time there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildCrewmateSystemPrompt } from '../crew/spec/prompt.ts';
import { buildSteerwrightSystemPrompt } from '../steerwright/prompt.ts';
import { ANSWER_CARD_AUTHORING, CARD_REPLY } from './cardContract.ts';
import { createEmitCardTool } from './cardEmitSteerwright.ts';
import { CREWMATE_TOOLS } from './crewmateTools.ts';
import { parameterSchema } from './parameterSchema.ts';

/**
 * Copied by hand, so rewording one of these rules in the contract fails the test until this list
 * follows.
 */
const ONCE = [
  'An answer implying any captain next step, even optional, is a decision; only a pure fact is a note.',
  'A card sentence holds one fact in at most 25 words.',
  'One thing keeps one name, and takes its full name wherever two things share a number',
  'A sentence names who or what did the work',
  'Speak literally, without figures of speech.',
  'Number three or more actions in a row.',
];

const CHANGE = { intent: null, shape: null };

test('each rule for cards reaches each agent once, and what governs an answer only its brief', () => {
  const prompts = [
    buildSteerwrightSystemPrompt([{ name: 'emit_card' }]),
    buildCrewmateSystemPrompt('pi', CREWMATE_TOOLS, CHANGE),
    buildCrewmateSystemPrompt('claude', CREWMATE_TOOLS, CHANGE),
  ];
  for (const text of prompts) {
    // A text that occurs once splits into two pieces; a missing rule gives one, a repeated one
    // three.
    for (const rule of ONCE) assert.equal(text.split(rule).length, 2, rule);
  }
  for (const prompt of prompts)
    assert.ok(prompt.includes(CARD_REPLY) && !prompt.includes(ANSWER_CARD_AUTHORING));
  // The steerwright's prompt is the first, and must hold nothing from the parts for crewmates.
  assert.doesNotMatch(prompts[0] ?? '', /working copy|data-amx-demo/);

  const steerwrights = createEmitCardTool({
    lint: {},
    onCard: String,
    onReply: String,
    onCardRefused: () => {},
  });
  const told = [steerwrights, ...CREWMATE_TOOLS].map(({ description, parameters }) =>
    [description, JSON.stringify(parameterSchema(parameters))].join(' '),
  );
  // The lookbehind leaves each full stop on its sentence.
  for (const sentence of CARD_REPLY.split(/(?<=\.) /)) {
    assert.ok(!told.some((words) => words.includes(sentence)), sentence);
  }
});
