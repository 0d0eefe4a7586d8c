import { fileURLToPath } from 'node:url';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostCapabilities } from '../host.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import { AxiChannel, type ServesOps } from './taskChannel.ts';

export interface AxiGround {
  readonly host: Pick<HostCapabilities, 'app' | 'taskChannel'>;
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly closing: AsyncDisposableStack;
}

/** What an area serves to a task's commands, by the family of their ops; nothing that this task doesn't get. */
export type CommandPart = (taskId: string) => Readonly<Record<string, ServesOps<object>>>;

const COMMANDS = fileURLToPath(new URL('../../../resources/axi-bin', import.meta.url));
const NO_SHELL: TaskShell = { env: {}, path: [] };

/** The way from the tasks' shells into the app. A host that can't listen for them grants nothing. */
export function createAxi({ host, paths, closing }: AxiGround) {
  const parts: CommandPart[] = [];
  const channel =
    host.taskChannel &&
    AxiChannel.open({
      spawner: host.taskChannel,
      binDir: COMMANDS,
      version: host.app.version,
      keysDir: dataPath(paths.userData, 'task-channel'),
    });
  closing.defer(() => channel?.close());
  return {
    /** Areas add what their commands ask. */
    commandsServe: (part: CommandPart): void => void parts.push(part),
    taskCommands: {
      /** What the task's shell has around it, so that its commands reach the app. */
      shellOf: async (taskId: string): Promise<TaskShell> =>
        (await channel?.grant(taskId, Object.assign({}, ...parts.map((part) => part(taskId))))) ?? NO_SHELL,
      /** Whether the task's commands reach an area, by the family of its ops. */
      reach: (taskId: string, family: string): boolean =>
        channel !== undefined && parts.some((part) => Object.hasOwn(part(taskId), family)),
      withdraw: (taskId: string): void => channel?.withdraw(taskId),
    },
  };
}

export type AxiArea = ReturnType<typeof createAxi>;
