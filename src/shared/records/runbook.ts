import { z } from 'zod';
import { DELIVERIES, RIGORS } from './workShape.ts';

const names = z.array(z.string());

/** The work that a passage is for: each axis lists the values that it serves. Without an axis it serves all of them. */
export const runbookConditionSchema = z.strictObject({
  project: names.optional(),
  backend: names.optional(),
  kind: names.optional(),
  place: names.optional(),
  delivery: names.optional(),
  care: names.optional(),
});
export type RunbookCondition = z.infer<typeof runbookConditionSchema>;

/** A crewmate's work, by which its passages and skills are chosen. */
export const runbookWorkSchema = z.strictObject({
  project: z.string(),
  backend: z.enum(['pi', 'claude']),
  kind: z.string(),
  /** On a project, or on what the person keeps in the app itself. */
  place: z.enum(['project', 'personal']),
  /** Only what ends in a pull request is delivered as one. */
  delivery: z.enum(DELIVERIES),
  /** How careful a change must be; "none" for work that ships nothing. */
  care: z.enum(['none', ...RIGORS]),
});
export type RunbookWork = z.infer<typeof runbookWorkSchema>;

/** Only the declared values are compared; words are never judged. An empty list serves nothing. */
export function runbookMatches(condition: RunbookCondition | undefined, work: RunbookWork): boolean {
  const axes: readonly (keyof RunbookWork)[] = ['project', 'backend', 'kind', 'place', 'delivery', 'care'];
  return axes.every((axis) => condition?.[axis]?.includes(work[axis]) ?? true);
}

/** How commits and changes are named. */
export const namingRuleSchema = z.object({
  /** The regular expression that a name matches. */
  pattern: z.string().min(1),
  /** What a name has to look like, in a sentence. */
  message: z.string().min(1),
  /** How the app names what it makes itself, with "{summary}" where the summary goes. */
  compose: z.string().includes('{summary}'),
  /** The footers of a commit that are kept, such as "Refs:"; without a list, all that the app knows. */
  footers: z.array(z.string().min(1)).optional(),
});

/** It can name a folder. */
const id = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/);
const file = z.string().min(1);
const forWork = z.object({ when: runbookConditionSchema.optional() });

/** The `runbook.json` of a folder of guidance. Every path in it names a file or a folder in there. */
export const runbookManifestSchema = z.object({
  id,
  name: z.string().trim().min(1).max(80),
  description: z.string().max(300),
  author: z.string().max(80),
  version: z.string().max(40),
  /** It is off until the person turns it on. */
  startsOff: z.boolean().default(false),
  /** The passage for the steerwright. */
  steerwright: file.optional(),
  /** The passages for crewmates. */
  crew: z.array(forWork.extend({ file })).default([]),
  /** Folders with a `SKILL.md` and its files. */
  skills: z.array(forWork.extend({ folder: file })).default([]),
  panels: z.array(file).default([]),
  /** Wakes that the host sends while the runbook is on, such as "heartbeat". */
  wakes: names.default([]),
  naming: namingRuleSchema.optional(),
});
export type RunbookManifest = z.infer<typeof runbookManifestSchema>;

/** Which built-in to copy, and what the copy is called. */
export const runbookCopySchema = z.strictObject({
  of: z.string().min(1),
  id,
  name: z.string().trim().min(1).max(80),
});
export type RunbookCopy = z.infer<typeof runbookCopySchema>;

export const runbookViewSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  /** Who made it. */
  author: z.string(),
  enabled: z.boolean(),
  source: z.enum(['builtin', 'yours', 'installed']),
  /** The folder of one that the person can edit. */
  path: z.string().optional(),
  /** Why it can't be used. */
  error: z.string().optional(),
});
export type RunbookView = z.infer<typeof runbookViewSchema>;
