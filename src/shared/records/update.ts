import { z } from 'zod';
import { updateChannelSchema } from './updateChannel.ts';

/** What the crew's work does around this computer's own update. */
export const updateWorkSchema = z.object({
  /** Running work stops where nothing is lost; after the restart, each turn that it stopped starts again. */
  state: z.enum(['saving', 'resuming']),
  /** The titles of the tasks that are waited for. */
  tasks: z.array(z.string()),
});
export type UpdateWork = z.infer<typeof updateWorkSchema>;

/** How an offered update installs here. */
export const updateInstallSchema = z.object({
  /** The system asks for a password first. */
  asksPassword: z.boolean(),
  /** The app ends for it, and starts again. */
  restarts: z.boolean(),
});

/** How far a copy that runs from source is behind the branch that it follows. */
export const updateSourceSchema = z.object({
  branch: z.string(),
  /** How many commits it lacks. */
  behind: z.int().nonnegative(),
  /** Why it can't move forward: edits that are not committed, or commits of its own. */
  held: z.enum(['edited', 'ahead']).optional(),
});

/** Where this computer's own update stands. */
export const updateStatusSchema = z.object({
  /** What runs: a version, or a short commit. */
  currentVersion: z.string(),
  channel: updateChannelSchema,
  /** The person can change the channel here. */
  channelChoice: z.boolean().optional(),
  /** The newest that the last read found. */
  latestVersion: z.string().nullable(),
  updateAvailable: z.boolean(),
  /** "ready" means that only a restart is missing. */
  phase: z.enum(['idle', 'checking', 'downloading', 'ready', 'installing', 'error']),
  /** How far the download is. */
  percent: z.number().min(0).max(100).optional(),
  /** When the last read that got an answer ended. */
  checkedAt: z.number().optional(),
  /** What it found, in words. */
  notice: z.string().optional(),
  problem: z.string().optional(),
  /** Absent where nothing can be installed. */
  install: updateInstallSchema.optional(),
  /** The command of the package manager that owns this installation. */
  upgradeCommand: z.string().optional(),
  work: updateWorkSchema.optional(),
  source: updateSourceSchema.optional(),
});
export type UpdateStatus = z.infer<typeof updateStatusSchema>;

export const updateInstallResultSchema = z.discriminatedUnion('ok', [
  /** The app is being replaced. */
  z.object({ ok: z.literal(true) }),
  /** `later`: the update was put off, and nothing failed. */
  z.object({ ok: z.literal(false), problem: z.string(), later: z.boolean().optional() }),
]);
export type UpdateInstallResult = z.infer<typeof updateInstallResultSchema>;
