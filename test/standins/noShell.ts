import type { CommandRunner } from '../../src/core/jobs/jobManager.ts';

/** For a crewmate that runs no commands. */
export const NO_SHELL: CommandRunner = {
  run: async ({ command }) => Promise.reject(new Error(`No shell runs here, so nothing ran: ${command}`)),
};
