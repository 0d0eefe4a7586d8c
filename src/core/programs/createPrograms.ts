/*
 * Ties the programs to the crew: it hands the stores and the supervisor's members to Programs,
 * together with a way to get a runner for one task, and builds ProgramStarts on the same tasks and
 * intake. The caller gets both.
 */
import type { CrewSupervisor } from '../crew/crewSupervisor.ts';
import type { HostCapabilities } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { ProgramStarts } from './programStarts.ts';
import { Programs } from './programs.ts';

export interface ProgramsGround {
  readonly host: Pick<HostCapabilities, 'programRunner'>;
  readonly agentPrograms: Pick<AgentPrograms, 'begin'>;
  readonly tasks: TaskService;
  readonly inbox: InboxStore;
  readonly decisions: DecisionStore;
  readonly runbooks: Runbooks;
  readonly supervisor: CrewSupervisor;
}

/** Scripts that do a task's work through the tasks that they file. */
export function createPrograms(ground: ProgramsGround) {
  const { host, agentPrograms, tasks, inbox, decisions, runbooks, supervisor } = ground;
  const { intake, ending, postures, holds } = supervisor.members;
  const programs = new Programs({
    ...{ tasks, inbox, decisions, intake, ending, postures, holds },
    async runner(taskId) {
      // Checked before begin, so nothing is begun on a host without a runner. As the method is
      // async, whoever asked gets a rejected promise and not an exception.
      if (!host.programRunner) throw new Error("this computer doesn't run scripts");
      // Marked like the programs of agents, it never outlives the app, whatever the script is at.
      const { env } = await agentPrograms.begin(`program ${taskId}`);
      return host.programRunner(env);
    },
  });
  return { programs, programStarts: new ProgramStarts({ tasks, intake, runbooks }) };
}
