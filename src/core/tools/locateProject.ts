/*
 * Wraps a lookup given by the caller as a tool that an agent can call with a project's name. The
 * tool adds only its words and its schema; the search and the wording of the answer are the
 * lookup's.
 */
import { z } from 'zod';
import { required } from './fields.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/** Finds a project that the captain named, in words. */
export function createLocateProjectTool<Call>(
  locate: (name: string, call: Call) => Promise<string>,
): ToolOfKind<Call> {
  return toolOfKind({
    kind: 'looks',
    name: 'locate_project',
    label: 'Locate project',
    description:
      'Finds a project that the captain named, among those set up here and on the code hosts that they are signed in to. One that is only on a host is set up by its clone origin, with app_change "project-setup".',
    parameters: z.object({
      name: required('name').describe('As the captain wrote it: a name, owner/name, or an address.'),
    }),
    // The name is trimmed and has text by now, since a blank one fails the schema.
    run: ({ name }, call: Call) => locate(name, call),
  });
}
