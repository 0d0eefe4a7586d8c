/*
 * Puts together what a computer needs to run crewmates for another one. The agent areas come up
 * first, over the work folder, and their services feed the working copies, the accounts and the
 * session host. Orders come in through the returned `answer`, made over the sessions and the
 * copies, and the session host gets `home` and `tasks` to work with. What needs an end is deferred
 * on `closing`, which undoes it in reverse order, so the order of the calls here also sets the
 * order of the shutdown.
 */
import type { PlacedSpec } from '../../shared/link/placedSession.ts';
import { noteFailedTurn } from '../accounts/failedTurn.ts';
import { agentAreas } from '../agentAreas.ts';
import { initOverflowDir } from '../attachments/overflow.ts';
import { ClaudeAuthBackend } from '../claude/signIn.ts';
import { createClock } from '../clock/createClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import { ownComputerName } from '../connection/ownName.ts';
import type { WorkHome } from '../connection/workLink.ts';
import { createCoreEventBus } from '../events.ts';
import { resolveCommitName, withCommitName } from '../git/commitName.ts';
import type { HostCapabilities } from '../host.ts';
import { FileJobRows } from '../jobs/fileJobRows.ts';
import type { CommandRunner } from '../jobs/jobManager.ts';
import { joinedShell } from '../processes/hostEnv.ts';
import { captureLoginPath } from '../processes/loginPath.ts';
import { createPageOpener } from '../windows/openExternal.ts';
import { orderAnswers } from './orderAnswers.ts';
import { OwnAccounts } from './ownAccounts.ts';
import type { PlacedTasks } from './placedTasks.ts';
import { SessionHost } from './sessionHost.ts';
import { workFolder } from './workFolder.ts';
import { WorkingCopies } from './workingCopies.ts';

/** What is deleted lies there for days already. */
const SWEEP_MS = 12 * 60 * TICK_PERIOD_MS;

/**
 * The caller owns `closing`, and nothing here disposes it. If a step of `createHelper` throws,
 * what was deferred until then ends only once the caller disposes the stack.
 */
export interface HelperGround {
  /** A host whose data folder is the work folder. */
  readonly host: HostCapabilities;
  readonly home: Pick<WorkHome, 'invoke'>;
  readonly tasks: PlacedTasks;
  readonly closing: AsyncDisposableStack;
  readonly onProblem: (line: string) => void;
}

/** What holds crewmates on a computer that runs work for another one: the same areas as at home, over its own folders. */
export async function createHelper({ host, home, tasks, closing, onProblem }: HelperGround) {
  const folder = workFolder(host.app.userDataDir);
  const { ticker } = createClock({ host });
  const events = createCoreEventBus();
  const stop = new AbortController();
  // Deferred first, so it runs last: the ticker still goes while the sessions close and the sweep
  // is taken off it.
  closing.defer(() => ticker.stop());
  const areas = agentAreas({
    ...{ host, paths: folder, ticker, events, closing },
    jobRows: new FileJobRows(folder.jobs),
    overflow: initOverflowDir(folder.overflow),
    pages: createPageOpener(host, events.emit),
    namingRule: () => null,
  });
  const { services } = areas;
  areas.start({ steerwright: { holdSeatFor: () => () => {} }, readingsHold: () => undefined });
  const sweep = () => tasks.sweep(ticker.now());
  // Runs once every 720 tick periods. What `register` returns is deferred, so the sweep is taken
  // off the ticker before the ticker stops.
  closing.defer(ticker.register('closed-placed-tasks', SWEEP_MS, sweep));
  ticker.start();
  // Awaited before the session host exists, so no order can start a command ahead of it.
  await captureLoginPath();

  const { workspace, jobs, agentPrograms, gitDoors, accounts } = services;
  const copies = new WorkingCopies({ folder, workspace, closing: stop.signal });
  const own = new OwnAccounts({
    ...services,
    // Asks anew at each call, with a backend made for it. A sign-in that is about to expire still
    // counts as one.
    hasClaudeLogin: async () => {
      const { state } = await new ClaudeAuthBackend({ keychain: host.keychain }).health();
      return state === 'healthy' || state === 'expiring';
    },
    computer: ownComputerName(host.app.packaged),
  });
  // Sessions run their commands through this wrapper, which tells the session host when a command
  // became a job. `sessions` is declared further down, which works because the body reads it only
  // when a command runs; one that became a job while the host is still being constructed would
  // throw.
  const commands: CommandRunner = {
    run: async (request) => {
      const outcome = await jobs.run(request);
      if (outcome.kind === 'job') sessions.jobsChanged(request.ownerId);
      return outcome;
    },
  };
  const gitShellOf = (task: string, { project }: Pick<PlacedSpec, 'project'>) =>
    gitDoors.shellOf(task, { origin: project?.origin ?? null, fork: () => project?.pushOrigin });
  const sessions: SessionHost = new SessionHost({
    ...{ tasks, copies, home, commands, jobs, onProblem },
    folder,
    factories: services.sessions,
    bind: (spec) => own.bind(spec),
    shellOf: async (task, cwd, spec) =>
      joinedShell([
        { env: withCommitName({}, await resolveCommitName(cwd)), path: [] },
        await gitShellOf(task, spec),
      ]),
    install: (cwd, shell) => workspace.installDependencies(cwd, shell),
    endLeftovers: async (task) => {
      gitDoors.withdraw(task);
      return agentPrograms.endFor(task);
    },
    noteFailure: (accountId, failure) => noteFailedTurn(accounts, accountId, failure),
    client: services.claudeTranscripts,
    now: ticker.now,
  });
  closing.defer(services.jobExits.subscribe((exit) => sessions.jobExit(exit)));
  // Jobs that an earlier run left open are told to their owners as lost, without an exit code or a
  // duration. One with `stoppedByQuit` set is told as 'quit', any other as 'crash'.
  for (const { id, ownerId, command, stoppedByQuit } of jobs.reportInterrupted()) {
    sessions.jobLost(ownerId, {
      ...{ jobId: id, command, exitCode: null, durationMs: 0, tail: '' },
      interrupted: stoppedByQuit ? 'quit' : 'crash',
    });
  }
  // Deferred last, so it runs first, while job exits are still heard. The abort comes before the
  // wait, so the working copies learn of the end before the sessions are closed.
  closing.defer(async () => {
    stop.abort(new Error('This computer stops its work.'));
    await sessions.close();
  });
  return { answer: orderAnswers(sessions, copies), copies };
}

export type Helper = Awaited<ReturnType<typeof createHelper>>;
