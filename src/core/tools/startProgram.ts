import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText } from './fields.ts';

/** What a call lacks or gets wrong is answered by the owner of programs, in words. */
export const START_PROGRAM_TOOL = crewmateTool({
  name: 'start_program',
  label: 'Start program',
  description:
    'Starts a program: a short script that files one task for each piece of the same work in many places, and waits for their reports. Or lets one that your task started file more.',
  parameters: z.object({
    title: optionalText.describe('A few words that name the program.'),
    goal: optionalText.describe('What all of it must achieve.'),
    script: z.string().optional(),
    args: z.unknown().optional().describe('What the script is given.'),
    bound: z.number().optional().describe('How many tasks it may file at most.'),
    program: optionalText.describe('The key of a program that your task started, to raise its bound.'),
  }),
  bind: ({ onStartProgram }) =>
    onStartProgram && ((program, signal) => onStartProgram(givenFields(program), signal)),
});
