import type { ToolDefinition } from '@earendil-works/pi-coding-agent';
import { z } from 'zod';
import { backgroundJobReceipt } from '../jobs/backgroundJobReceipt.ts';
import { type CommandRunner, SYNC_CAP_MS } from '../jobs/jobManager.ts';
import type { TaskShell } from '../processes/hostEnv.ts';
import { type BoundTool, boundTool, checkedArguments } from '../tools/boundTool.ts';
import { parameterSchema } from '../tools/parameterSchema.ts';

const never = new AbortController().signal;

/** A bound tool as the in-process runtime takes it. A run that throws is a failed result with the same words. */
export function piToolOf({ name, label, description, parameters, run }: BoundTool): ToolDefinition {
  return {
    name,
    label,
    description,
    parameters: parameterSchema(parameters),
    // The runtime would bend a value until it fits; a call must be taken or refused as on the other runtime.
    prepareArguments: (args) => {
      checkedArguments(parameters, args);
      return args;
    },
    execute: async (_callId, args, signal = never) => {
      const { text, refusal, endsTurn } = await run(args, signal);
      return {
        content: [{ type: 'text', text }],
        details: refusal === undefined ? {} : { refusal },
        ...(endsTurn && { terminate: true }),
      };
    },
  };
}

export function piToolsOf(tools: readonly BoundTool[]): ToolDefinition[] {
  return tools.map(piToolOf);
}

export interface ShellToolOptions {
  readonly commands: CommandRunner;
  readonly ownerId: string;
  readonly cwd: string;
  readonly shell?: TaskShell;
}

/** The crewmate's shell, run by the host: what takes long goes on as a job. */
export function createShellTool({ commands, ...where }: ShellToolOptions): BoundTool {
  return boundTool({
    name: 'bash',
    label: 'Shell',
    description: `Runs a bash command in your working folder and answers its output. A command that takes longer than ${SYNC_CAP_MS / 1_000} seconds goes on as a background job: its result comes to you when it exits, so never wait or poll for it. End your turn when nothing else is left to do.`,
    parameters: z.object({
      command: z.string().trim().min(1, 'command is required').describe('The command line.'),
      background: z
        .boolean()
        .optional()
        .describe('True starts it as a background job at once, such as a server or a long build.'),
    }),
    run: async ({ command, background = false }, signal) => {
      const outcome = await commands.run({ ...where, command, background, signal });
      signal.throwIfAborted();
      if (outcome.kind === 'job') return backgroundJobReceipt(outcome.jobId, outcome.outputSoFar);
      const { exitCode, output } = outcome;
      if (exitCode === 0) return output || '(no output)';
      throw new Error(`${output}\n\nThe command failed with exit code ${exitCode}.`.trimStart());
    },
  });
}
