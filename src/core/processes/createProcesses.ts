import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostCapabilities } from '../host.ts';
import { AgentPrograms } from './agentPrograms.ts';

export interface ProcessesGround {
  readonly host: Pick<HostCapabilities, 'agentKeeper'>;
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly closing: AsyncDisposableStack;
}

/** The programs that run for agents. They end behind the sessions and jobs that started them. */
export function createProcesses({ host, paths, closing }: ProcessesGround) {
  const folder = dataPath(paths.userData, 'agent-programs');
  const agentPrograms = new AgentPrograms({ folder, keeper: host.agentKeeper });
  closing.defer(() => agentPrograms.close());
  return { agentPrograms };
}
