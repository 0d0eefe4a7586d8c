import type { z } from 'zod';
import type { HoldWay } from '../wakes/wake.ts';
import { unknownKeys } from './unknownKeys.ts';

/** A structured refusal beside the words the model reads; `ways` are calls that would get further. */
export interface ToolRefusal {
  /** What kind of call was refused. */
  readonly kind?: string;
  /** Or what holds the task that the call was about. */
  readonly refused?: string;
  readonly text: string;
  readonly ways?: readonly HoldWay[];
}

export interface ToolResult {
  readonly text: string;
  readonly refusal?: ToolRefusal;
  /** Nothing is left to say. A runtime that can end a turn there saves a request, and another asks once more. */
  readonly endsTurn?: boolean;
}

/**
 * A tool that can run. `run` gets the arguments as the model sent them and checks them before any callback runs; the
 * call tells it whatever else it may know.
 */
export interface Tool<Call> {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  readonly parameters: z.ZodObject;
  readonly run: (args: unknown, call: Call) => Promise<ToolResult>;
}

/**
 * A tool as a session is given it, served to both runtimes under the same name with the same words and parameters. Its
 * runs hear when the call is cancelled.
 */
export type BoundTool = Tool<AbortSignal>;

/** Runs with checked arguments; an answer that is only words needs no record. */
export type ToolRun<Parameters extends z.ZodObject, Call = AbortSignal> = (
  args: z.output<Parameters>,
  call: Call,
) => Promise<ToolResult | string>;

export interface ToolWords<Parameters extends z.ZodObject> {
  /** Lower snake case: what the model calls, and every event and record names. */
  readonly name: string;
  readonly label: string;
  /** Plain English, under `CLAUDE_TOOL_DESCRIPTION_CAP` characters like every description within the parameters. */
  readonly description: string;
  /** Whatever they don't name is refused; a value that its owner checks is declared as a record of unknowns. */
  readonly parameters: Parameters;
}

/** A tool whose callbacks are closed over when it is made. */
export function boundTool<Parameters extends z.ZodObject, Call = AbortSignal>(
  tool: ToolWords<Parameters> & { readonly run: ToolRun<Parameters, Call> },
): Tool<Call> {
  const { name, label, description, parameters, run } = tool;
  return {
    name,
    label,
    description,
    parameters,
    run: async (args, call) => {
      const answer = await run(checkedArguments(parameters, args), call);
      return typeof answer === 'string' ? { text: answer } : answer;
    },
  };
}

/**
 * What the model sent, shaped as the tool declares it. Throws words that name each misfit by its path, a key that the
 * tool doesn't know included.
 */
export function checkedArguments<Parameters extends z.ZodObject>(
  parameters: Parameters,
  args: unknown,
): z.output<Parameters> {
  const unknown = unknownKeys(parameters, args).map((path) => `${path}: this tool has no such field`);
  const parsed = parameters.safeParse(args);
  if (parsed.success && unknown.length === 0) return parsed.data;
  const misfits = (parsed.error?.issues ?? []).map(({ path, message }) =>
    path.length === 0 ? message : `${path.map(String).join('.')}: ${message}`,
  );
  throw new Error(`The call does not fit the tool. ${[...unknown, ...misfits].join('; ')}`);
}
