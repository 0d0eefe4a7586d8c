/*
 * Puts together a database, a job manager and a crewmate's session over one data folder, and run
 * as a program of its own it opens that crewmate and sends it one prompt. Jobs and session refer
 * to each other: the session gets the job manager as its commands, and a job's exit goes back to
 * the session as a prompt.
 */
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { JobManager } from '../../src/core/jobs/jobManager.ts';
import { createModelRuntime } from '../../src/core/pi/modelRuntime.ts';
import { createPiSessionFactory } from '../../src/core/pi/sessionFactory.ts';
import type { ModelSession } from '../../src/core/session/contract.ts';
import { openDatabase } from '../../src/core/storage/database.ts';
import { JobStore } from '../../src/core/storage/jobStore.ts';

/** The parts of a home that one crewmate's work needs, on a data folder that outlives them. */
export async function startCrewHome(data: string, worktree: string) {
  const db = openDatabase(data);
  let session: ModelSession | undefined;
  const jobs = new JobManager({
    rows: new JobStore(db),
    now: Date.now,
    capMs: 200,
    overflowPath: (jobId) => join(data, `${jobId}.txt`),
    appendOverflow: appendFileSync,
    // Reads the session at the time of the exit, so it reaches the one opened last; before any is
    // open, the exit is told to nobody.
    onExit: ({ command, exitCode, tail }) =>
      void session?.prompt(`[job] ${command} (exit code ${exitCode})\n${tail}`),
  });
  const interrupted = jobs.reportInterrupted();
  const openCrewmate = async (resumeToken?: string) => {
    const stores = { authPath: join(data, 'auth.json'), modelsPath: join(data, 'models.json') };
    session = await createPiSessionFactory({ agentDir: join(data, 'agent') }).open({
      role: 'crewmate',
      owner: 't1',
      binding: { backend: 'pi', runtime: await createModelRuntime(stores) },
      model: { provider: 'standin', id: 'm1' },
      instructions: { base: 'You are crew.' },
      cwd: worktree,
      sessionsDir: join(data, 'sessions'),
      tools: [],
      commands: jobs,
      ...(resumeToken === undefined ? {} : { resumeToken }),
    });
    return session;
  };
  const stop = async () => {
    session?.dispose();
    await session?.closed();
    await jobs.stop();
    // Closed last, because the job manager's rows lie in this database and it has to have stopped
    // first.
    db.close();
  };
  return { interrupted, openCrewmate, stop };
}

const [data, worktree] = process.argv.slice(2);
// Importing the module for startCrewHome starts nothing; run by itself, it needs both folders as
// arguments.
if (import.meta.main && data && worktree) {
  const session = await (await startCrewHome(data, worktree)).openCrewmate();
  await session.prompt('serve the site');
}
