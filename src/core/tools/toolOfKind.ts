import type { z } from 'zod';
import { boundTool, type Tool, type ToolRun, type ToolWords } from './boundTool.ts';

/**
 * What the steerwright does with a tool. One that "looks" changes nothing, and so acts for nobody's message. One that
 * "shows" brings the captain an answer, and is all that a turn may use which only owes one. Every other "acts"; one that
 * "files" files work by that, which can be that of an automation's run.
 */
export type ToolKind = 'looks' | 'shows' | 'acts' | 'files';

/** A tool of the steerwright's. */
export interface ToolOfKind<Call> extends Tool<Call> {
  readonly kind: ToolKind;
}

export function toolOfKind<Parameters extends z.ZodObject, Call>({
  kind,
  ...tool
}: ToolWords<Parameters> & {
  readonly kind: ToolKind;
  readonly run: ToolRun<Parameters, Call>;
}): ToolOfKind<Call> {
  return { ...boundTool(tool), kind };
}
