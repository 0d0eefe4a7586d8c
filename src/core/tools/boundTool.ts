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
 * name with the same words and parameters. `run` gets the arguments as the model sent them; it parses them
 * with `parameters` before any callback runs.
 */
export interface BoundTool {
  readonly name: string;
  readonly label: string;
  readonly description: string;
  readonly parameters: z.ZodObject;
  readonly run: (args: unknown, signal: AbortSignal) => Promise<ToolResult>;
}
