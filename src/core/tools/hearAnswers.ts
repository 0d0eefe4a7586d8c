import type { Tool } from './boundTool.ts';

/** The tools, each answer of which is heard before the agent reads it. What fails then takes back no call that was made. */
export function hearAnswers<Call, One extends Tool<Call>>(
  tools: readonly (One & Tool<Call>)[],
  hear: (text: string) => void,
): readonly One[] {
  return tools.map((tool) => ({
    ...tool,
    run: async (args: unknown, call: Call) => {
      const result = await tool.run(args, call);
      try {
        hear(result.text);
      } catch (error) {
        console.error(`[tools] The answer of ${tool.name} was not heard:`, error);
      }
      return result;
    },
  }));
}
