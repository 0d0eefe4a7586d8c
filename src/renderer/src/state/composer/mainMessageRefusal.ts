/*
 * Checks start-up, then the open gate, then a running recording, and returns the words for the
 * first that holds, else undefined.
 */
import { refuseGateOpen, refuseRecording, refuseStarting } from '../../../../shared/i18n/messages.ts';
import type { ShellState } from '../shellStore.ts';

/** Why the main message takes no words. */
export function mainMessageRefusal({ firstRun, firstRunSettled, recording }: ShellState): string | undefined {
  if (!firstRunSettled) return refuseStarting();
  if (firstRun?.gateOpen) return refuseGateOpen();
  return recording ? refuseRecording() : undefined;
}
