import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import type { BoundTool } from './boundTool.ts';

/**
 * The longest answer that a model is handed whole. Up to this length the Claude Code client takes a tool's
 * answer without counting it, and past it the client would save the answer to a file of its own.
 */
export const ANSWER_WHOLE_MAX_CHARACTERS = 50_000;

/** The tools with each longer answer written whole to a file in the folder, and named to the model instead. */
export function serveAnswerFiles(tools: readonly BoundTool[], folder: string): readonly BoundTool[] {
  return tools.map((tool) => ({
    ...tool,
    run: async (args, signal) => {
      const result = await tool.run(args, signal);
      if (result.text.length <= ANSWER_WHOLE_MAX_CHARACTERS) return result;
      const file = join(folder, `${tool.name}-${randomUUID()}.txt`);
      writeOwnerOnlyFile(file, result.text);
      return { ...result, text: answerFileWords(file, result.text.length) };
    },
  }));
}

function answerFileWords(file: string, length: number): string {
  return `The answer has ${length} characters, more than can be handed over at once. All of it is in ${file}: read the parts that you need there, or ask for less.`;
}
