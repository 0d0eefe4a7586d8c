import { z } from 'zod';
import type { ContractStamp, RenewalCause } from '../../session/contract.ts';

/** The line that records under which contract a conversation was served, once for each change. */
export const contractRecordSchema = z.object({
  kind: z.literal('contract'),
  at: z.number(),
  version: z.string(),
  prompt_sha: z.string(),
  instructions_sha: z.string().optional(),
  tools_sha: z.string(),
  /** Absent on a record from before each tool was named. */
  tool_shas: z.record(z.string(), z.string()).optional(),
});
export type ContractRecord = z.infer<typeof contractRecordSchema>;

export function contractRecord(stamp: ContractStamp, at: number): ContractRecord {
  return {
    kind: 'contract',
    at,
    version: stamp.version,
    prompt_sha: stamp.promptSha,
    ...(stamp.instructionsSha === undefined ? {} : { instructions_sha: stamp.instructionsSha }),
    tools_sha: stamp.toolsSha,
    ...(stamp.tools === undefined ? {} : { tool_shas: { ...stamp.tools } }),
  };
}

/** The parts of a contract that differ from what a conversation was last served under. */
export function contractChanges(recorded: ContractRecord, present: ContractStamp): readonly RenewalCause[] {
  const changes: readonly (readonly [RenewalCause, boolean])[] = [
    ['version', recorded.version !== present.version],
    ['prompt', recorded.prompt_sha !== present.promptSha],
    ['instructions', recorded.instructions_sha !== present.instructionsSha],
    ['tools', toolsChanged(recorded, present)],
  ];
  return changes.flatMap(([part, changed]) => (changed ? [part] : []));
}

/** A stamp that names no tools says nothing of them; one that was recorded whole is compared whole. */
export function toolsChanged(recorded: ContractRecord, { tools, toolsSha }: ContractStamp): boolean {
  if (tools === undefined) return false;
  const { tool_shas: before } = recorded;
  if (before === undefined) return recorded.tools_sha !== toolsSha;
  const names = Object.keys(tools);
  return names.length !== Object.keys(before).length || names.some((name) => before[name] !== tools[name]);
}
