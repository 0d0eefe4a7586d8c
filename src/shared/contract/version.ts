import { CONTRACT_CHANGES, protocolVersionOf } from './contractChanges.ts';

/** The version of the contract that this build speaks. */
export const PROTOCOL_VERSION = protocolVersionOf(CONTRACT_CHANGES);

/** The oldest major whose views may still change things on this home. */
export const VIEW_FLOOR = 16;

interface ProtocolVersion {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
}

/** A contract version, or nothing for a text that is none: whoever sent it speaks no gate. */
export function readProtocolVersion(version: string | null | undefined): ProtocolVersion | undefined {
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)$/.exec(version ?? '') ?? [];
  return major === undefined
    ? undefined
    : { major: Number(major), minor: Number(minor), patch: Number(patch) };
}

/** Whether a peer on that version speaks what came with the gate. */
export function speaksSince(version: string | null | undefined, gate: string): boolean {
  const spoken = readProtocolVersion(version);
  const since = readProtocolVersion(gate);
  if (!spoken || !since) return false;
  return (spoken.major - since.major || spoken.minor - since.minor || spoken.patch - since.patch) >= 0;
}
