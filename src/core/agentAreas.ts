import { type AccountsGround, createAccounts } from './accounts/createAccounts.ts';
import { startAccounts } from './accounts/startAccounts.ts';
import { type AxiGround, createAxi } from './axi/createAxi.ts';
import { createForges, type ForgesGround } from './forge/createForges.ts';
import { startForges } from './forge/startForges.ts';
import { createJobs, type JobsGround } from './jobs/createJobs.ts';
import { createProcesses, type ProcessesGround } from './processes/createProcesses.ts';
import { startProcesses } from './processes/startProcesses.ts';
import { createRunning } from './running/createRunning.ts';
import { startRunning } from './running/startRunning.ts';
import { createSessions, type SessionsGround } from './session/createSessions.ts';
import { Areas } from './wiring.ts';
import { createWorkspace, type WorkspaceGround } from './workspace/createWorkspace.ts';

type AgentGround = ProcessesGround &
  Omit<JobsGround & SessionsGround, 'agentPrograms'> &
  Omit<WorkspaceGround, 'forgeSignIns'> &
  ForgesGround &
  AxiGround &
  AccountsGround;

/**
 * What runs agents: on any computer, and without the saved record. It stands apart from the home's services, so that a
 * computer that only runs work loads nothing of them.
 */
export function agentAreas(ground: AgentGround) {
  return Areas.over(ground)
    .with(createProcesses, startProcesses)
    .with(createJobs)
    .with(createAxi)
    .with(createRunning, startRunning)
    .with(createSessions)
    .with(createForges, startForges)
    .with(createWorkspace)
    .with(createAccounts, startAccounts);
}
