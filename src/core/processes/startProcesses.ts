import type { AgentPrograms } from './agentPrograms.ts';

/** The start itself has better things to do first. */
const LOOK_AFTER_MS = 1_000;

export interface StartedProcesses {
  readonly agentPrograms: Pick<AgentPrograms, 'endLeftovers'>;
  readonly closing: AsyncDisposableStack;
}

/** What the last run left goes on asking models until it is ended, whether or not an agent starts again. */
export function startProcesses({ agentPrograms, closing }: StartedProcesses): void {
  const look = setTimeout(() => void agentPrograms.endLeftovers(), LOOK_AFTER_MS);
  closing.defer(() => clearTimeout(look));
}
