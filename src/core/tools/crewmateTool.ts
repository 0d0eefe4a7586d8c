import type { z } from 'zod';
import { type BoundTool, boundTool, type Tool, type ToolRun, type ToolWords } from './boundTool.ts';
import { type CrewCall, crewCall } from './crewCall.ts';
import type { CrewmateToolDelegate } from './crewmateToolDelegate.ts';

/** One tool of a crewmate, declared once for both runtimes. */
export interface CrewmateTool extends ToolWords<z.ZodObject> {
  /** The runnable tool, or nothing when the delegate lacks a callback that it needs. */
  readonly bind: (delegate: CrewmateToolDelegate) => BoundTool | undefined;
}

/**
 * Declares a tool. Its `bind` answers what runs, a whole tool when the parameters depend on the delegate, or
 * nothing when a callback is absent.
 */
export function crewmateTool<Parameters extends z.ZodObject>(
  tool: ToolWords<Parameters> & {
    readonly bind: (
      delegate: CrewmateToolDelegate,
    ) => ToolRun<Parameters, CrewCall> | Tool<CrewCall> | undefined;
  },
): CrewmateTool {
  return {
    ...tool,
    bind: (delegate) => {
      const bound = tool.bind(delegate);
      const served = typeof bound === 'function' ? boundTool({ ...tool, run: bound }) : bound;
      return served && { ...served, run: (args, signal) => served.run(args, crewCall(signal)) };
    },
  };
}

export function bindTool(tool: CrewmateTool, delegate: CrewmateToolDelegate): BoundTool | undefined {
  return tool.bind(delegate);
}

/** Exactly the tools that the delegate can answer, in the order of the list. */
export function bindTools(
  tools: readonly CrewmateTool[],
  delegate: CrewmateToolDelegate,
): readonly BoundTool[] {
  return tools.flatMap((tool) => bindTool(tool, delegate) ?? []);
}
