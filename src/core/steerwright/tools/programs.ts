/*
 * Gives the steerwright one tool, which starts a program and notes it on the turn. The arguments
 * go to the starter with the origin of the call, and the program that comes back supplies the id,
 * the title line and the text of the answer.
 */
import { z } from 'zod';
import { crewStartedLine } from '../../../shared/i18n/messages.ts';
import { titleAndKey } from '../../../shared/records/task.ts';
import type { ProgramStarts } from '../../programs/programStarts.ts';
import { optionalText } from '../../tools/fields.ts';
import { programFields } from '../../tools/startProgram.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface ProgramToolOwners {
  readonly programStarts: Pick<ProgramStarts, 'start'>;
}

/** Has a script run many crewmates. */
export function programTools({ programStarts }: ProgramToolOwners): readonly SteerwrightTool[] {
  return [
    toolOfKind({
      kind: 'files',
      name: 'start_program',
      label: 'Start program',
      description:
        'Starts a program: a short script that files one task for each piece of the same work in many places, and waits for their reports. You hear once it has ended, not of each task. For a few tasks, spawn crewmates instead.',
      parameters: z.object({
        ...programFields,
        user_words: z.string().optional().describe("The captain's own words for it, word for word."),
        repo_id: optionalText.describe('The project folder that the work is in, by its repo_id.'),
        premium_ask: z
          .boolean()
          .optional()
          .describe('True when the captain asked for premium models. Only then may the script ask for them.'),
      }),
      // Only these three arguments get new names; the fields of programFields pass on as they are
      // in asked. Left out, user_words becomes an empty string, while repo_id and premium_ask stay
      // undefined.
      run: async (
        { user_words: userWords = '', repo_id: repoId, premium_ask: premiumAsk, ...asked },
        { origin, took }: SteerwrightCall,
      ) => {
        const program = await programStarts.start(
          { ...asked, userWords, repoId, premiumAsk },
          { origin: origin() },
        );
        const line = crewStartedLine({ title: program.title });
        // Waits for the start to resolve, so one that throws leaves no work on the turn. The
        // program's id serves both as the reference and as the single piece of work.
        took({ kind: 'work', ref: program.id, work: [program.id], started: true, line });
        return `Started ${titleAndKey(program)}.`;
      },
    }),
  ];
}
