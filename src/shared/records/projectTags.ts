import { z } from 'zod';

/** A tag that a project's tasks can carry. */
export const projectTagSchema = z.object({
  id: z.string(),
  projectId: z.string(),
  name: z.string(),
  /** Which tasks qualify, in words. */
  description: z.string(),
  /** Counts the versions of the description, from 1. */
  revision: z.int(),
});
export type ProjectTag = z.infer<typeof projectTagSchema>;

/** A tag as lists show it. */
export const projectTagViewSchema = projectTagSchema.extend({
  /** How many tasks carry it. */
  tasks: z.int(),
});
export type ProjectTagView = z.infer<typeof projectTagViewSchema>;

export const projectTagChangeSchema = z.discriminatedUnion('op', [
  z.strictObject({
    op: z.literal('add'),
    projectId: z.string(),
    name: z.string(),
    description: z.string().optional(),
  }),
  z.strictObject({
    op: z.literal('edit'),
    projectId: z.string(),
    tagId: z.string(),
    name: z.string().optional(),
    description: z.string().optional(),
  }),
  z.strictObject({ op: z.literal('remove'), projectId: z.string(), tagId: z.string() }),
]);
export type ProjectTagChange = z.infer<typeof projectTagChangeSchema>;

/** What a change of a project's tags did, with the tags as they are after it. */
export const projectTagChangeResultSchema = z.object({
  tags: z.array(projectTagViewSchema),
  done: z.object({
    op: z.enum(['add', 'edit', 'remove']),
    name: z.string(),
    /** The name before a rename. */
    was: z.string().optional(),
    /** The description is another one now. */
    described: z.boolean().optional(),
    /** How many tasks a removal took it off. */
    tasks: z.int().optional(),
  }),
});
export type ProjectTagChangeResult = z.infer<typeof projectTagChangeResultSchema>;

/** Whether a person takes two names for the same tag: case and spaces make no difference. */
export function sameTagName(one: string, other: string): boolean {
  return folded(one) === folded(other);
}

export function byTagName(one: Pick<ProjectTag, 'name'>, other: Pick<ProjectTag, 'name'>): number {
  return one.name.localeCompare(other.name, 'en', { numeric: true });
}

function folded(name: string): string {
  return name.normalize('NFKC').replace(/\s+/g, ' ').trim().toLowerCase();
}
