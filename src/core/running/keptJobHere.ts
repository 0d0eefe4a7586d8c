import { lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { type CommandOutcome, folderMade, runTaskCommand } from './taskCommand.ts';

export interface KeptJobHost {
  readonly keptRoot: string;
  readonly agentPrograms: Pick<AgentPrograms, 'begin'>;
  readonly limitMs?: number;
}

export interface KeptJobOrder {
  readonly action: 'check' | 'remove';
  readonly command: string;
  readonly folder: string;
  readonly taskId: string;
}

/**
 * Runs the check or the removal of a job that outlived its task, in the job's own folder. A removal that worked takes the
 * folder along, so no order may name any other.
 */
export async function runKeptJobHere(
  { keptRoot, agentPrograms, limitMs }: KeptJobHost,
  { action, command, folder, taskId }: KeptJobOrder,
): Promise<CommandOutcome> {
  refuseOthers(keptRoot, folder);
  const cwd = folderMade(folder);
  const outcome = await runTaskCommand(agentPrograms, taskId, { command, cwd }, limitMs);
  if (action === 'remove' && outcome.outcome === 'ran') {
    // The command itself may have put a link in its place.
    refuseOthers(keptRoot, folder);
    await rm(folder, { recursive: true, force: true });
  }
  return outcome;
}

/** Only a folder that lies in the root itself is a job's. */
function refuseOthers(keptRoot: string, folder: string): void {
  const isDirect =
    resolve(folder) === folder && dirname(folder) === resolve(keptRoot) && basename(folder) !== '';
  if (isDirect && !lstatSync(folder, { throwIfNoEntry: false })?.isSymbolicLink()) return;
  throw new Error(`${folder} is not a kept job's folder.`);
}
