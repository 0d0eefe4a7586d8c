/*
 * Declares what a program is started with and the tool that passes it on. The fields are exported
 * apart from the tool, which spreads them into its own parameters and adds the key of a running
 * program. A call goes through the schema and then straight to the delegate's onStartProgram,
 * whose answer is the tool's answer.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText } from './fields.ts';

/**
 * This goes out as the description of the script field, so it is the contract that a script's
 * writer works from. Whoever changes what a script can call or expect has to change these words
 * too.
 */
const SCRIPT = `JavaScript: the body of an async function, which returns the program's result as JSON. It has args, the language, and:
await task(prompt, { label, after, from, intelligence }): files a task, one part of the program, and answers with its report once that is finished; null when it was dropped. The prompt is all that its crewmate knows. label names the part for later calls; after lists labels of parts that must finish first; from is the label of the part on whose branch it builds, without which it starts at the project's default branch; intelligence is "low", "medium", "high" or "premium".
await ask(question): your steerwright's answer. await log(text), await phase(name): a line on the program's record.
Start parts that don't need one another together, with Promise.all. What a part changes stays on its branch, and nothing is merged: end with a part that has all of them in after and brings their changes together, and return { branch: its label }. There are no files, no network, no clock and no chance: after a restart it runs again from its first line and is told the same.`;

/** What a program is started with, by whomever. */
export const programFields = {
  title: optionalText.describe('A few words that name the program.'),
  goal: optionalText.describe('What all of it must achieve.'),
  script: z.string().optional().describe(SCRIPT),
  args: z.unknown().optional().describe('What the script is given as args.'),
  bound: z.number().optional().describe('How many tasks it may file at most.'),
};

/** What a call lacks or gets wrong is answered by the owner of programs, in words. */
export const START_PROGRAM_TOOL = crewmateTool({
  name: 'start_program',
  label: 'Start program',
  description:
    'Starts a program: a short script that files one task for each piece of the same work in many places, and waits for their reports. Or lets one that your task started file more.',
  parameters: z.object({
    ...programFields,
    program: optionalText.describe('The key of a program that your task started, to raise its bound.'),
  }),
  // Without onStartProgram nothing is bound. Every field is optional, so even an empty call gets
  // through the schema, and onStartProgram has to answer for what is lacking.
  bind: ({ onStartProgram }) =>
    onStartProgram && ((program, call) => onStartProgram(givenFields(program), call)),
});
