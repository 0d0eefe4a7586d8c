import type { AgentPrograms } from './agentPrograms.ts';

/** What the last run left goes on asking models until it is ended, whether or not an agent starts again. */
export function startProcesses({ agentPrograms }: { readonly agentPrograms: AgentPrograms }): void {
  void agentPrograms.endLeftovers();
}
