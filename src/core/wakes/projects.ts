import { z } from 'zod';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/** Says in a setup's wake that nothing was added. */
export const SETUP_CARD_FAILED_WORDS = 'could not be added, and nothing was registered';

/** What became of the captain's projects. */
export const PROJECT_WORDS = {
  'project-setup': kindWords(
    {
      outcome: z.enum(['added', 'already-added', 'failed']),
      name: z.string(),
      /** Why it failed. */
      reason: z.string().optional(),
    },
    ({ outcome, name, reason }) => {
      const project = `${OPERATIONAL} the project "${name}"`;
      if (outcome === 'failed')
        return `${project} ${SETUP_CARD_FAILED_WORDS}: ${reason ?? 'no reason is known'}`;
      return outcome === 'added'
        ? `${project} was added.`
        : `${project} was there already, and stays as it is.`;
    },
  ),
  'project-change': kindWords(
    {
      outcome: z.enum(['moved', 'declined']),
      /** The names of the repositories. */
      repos: z.array(z.string()).readonly(),
      /** The name of the project that they are in, or would have been; none where it would have been one of their own. */
      project: z.string().optional(),
    },
    ({ outcome, repos, project }) => {
      const into = project === undefined ? 'a project of its own' : `the project "${project}"`;
      return outcome === 'moved'
        ? `${OPERATIONAL} ${repos.join(', ')} moved to ${into}. Its open tasks have keys of that project now.`
        : `${OPERATIONAL} the captain chose not to move ${repos.join(', ')} to ${into} now.`;
    },
  ),
  'team-queue-left': kindWords(
    { name: z.string(), files: z.array(z.string()).readonly() },
    ({ name, files }) =>
      `${OPERATIONAL} the project "${name}" still holds files of the merge queue that the app needs no more: ${files.join(', ')}. ` +
      'Nothing uses them. Propose their removal to the captain when it fits other work there.',
  ),
};

/** Told once for the same files. */
export function teamQueueLeftWake(
  { id, name }: { readonly id: string; readonly name: string },
  files: readonly string[],
): TypedWake {
  return { facts: { kind: 'team-queue-left', name, files }, once: `team-queue-left:${id}:${files.join()}` };
}
