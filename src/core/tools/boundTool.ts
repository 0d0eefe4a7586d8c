import type { z } from 'zod';

/** A structured refusal beside the words the model reads; `ways` are calls that would get further. */
export interface ToolRefusal {
  readonly kind: string;
  readonly text: string;
  readonly ways?: readonly ToolWay[];
}

export interface ToolWay {
  readonly label: string;
  readonly tool: string;
  readonly args: Readonly<Record<string, unknown>>;
}

export interface ToolResult {
  readonly text: string;
  readonly refusal?: ToolRefusal;
}

/**
 * A tool that can run: declared once, bound to its callbacks, and served to both runtimes under the same
 * name with the same words and parameters. `run` gets the arguments as the model sent them and checks them
 * before any callback runs.
 */
export interface BoundTool {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  readonly parameters: z.ZodObject;
  readonly run: (args: unknown, signal: AbortSignal) => Promise<ToolResult>;
}

/** Runs with checked arguments; an answer that is only words needs no record. */
export type ToolRun<Parameters extends z.ZodObject> = (
  args: z.output<Parameters>,
  signal: AbortSignal,
) => Promise<ToolResult | string>;

export interface ToolWords<Parameters extends z.ZodObject> {
  /** Lower snake case: what the model calls, and every event and record names. */
  readonly name: string;
  readonly label: string;
  /** Plain English, under `CLAUDE_TOOL_DESCRIPTION_CAP` characters like every description within the parameters. */
  readonly description: string;
  readonly parameters: Parameters;
}

/** A tool whose callbacks are closed over when it is made. */
export function boundTool<Parameters extends z.ZodObject>(
  tool: ToolWords<Parameters> & { readonly run: ToolRun<Parameters> },
): BoundTool {
  const { name, label, description, parameters, run } = tool;
  return {
    name,
    label,
    description,
    parameters,
    run: async (args, signal) => {
      const answer = await run(checkedArguments(parameters, args), signal);
      return typeof answer === 'string' ? { text: answer } : answer;
    },
  };
}

/** What the model sent, when it fits the tool; else it throws words that name each misfit by its path. */
export function checkedArguments<Parameters extends z.ZodObject>(
  parameters: Parameters,
  args: unknown,
): z.output<Parameters> {
  const parsed = parameters.safeParse(args);
  if (parsed.success) return parsed.data;
  const misfits = parsed.error.issues.map(({ path, message }) =>
    path.length === 0 ? message : `${path.map(String).join('.')}: ${message}`,
  );
  throw new Error(`The call does not fit the tool. ${misfits.join('; ')}`);
}
