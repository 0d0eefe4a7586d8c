import { z } from 'zod';
import type { GoogleService } from '../../../shared/integrations/googleClient.ts';
import type { IntegrationActionSpec, IntegrationAnswer } from '../integrationBinding.ts';
import type { GoogleTool } from './googleTools.ts';

/** What an action does its work with. */
export interface GoogleDesk {
  /** Asks one tool, and reads its answer. Throws `GoogleRefusal` when Google refuses. */
  ask<Answer extends z.ZodType>(
    tool: GoogleTool,
    input: Readonly<Record<string, unknown>>,
    answer: Answer,
  ): Promise<z.output<Answer>>;
  /** Hands a file over to whoever made the call, and answers where it lies. */
  save(name: string, bytes: Uint8Array): Promise<string>;
}

/** Nothing was done, in words for the agent. */
export class GoogleRefusal extends Error {
  readonly refused: 'refused' | 'invalid';

  constructor(words: string, refused: 'refused' | 'invalid' = 'refused') {
    super(words);
    this.refused = refused;
  }
}

export interface GoogleAction {
  readonly spec: Omit<IntegrationActionSpec, 'unavailable'>;
  readonly service: GoogleService;
  readonly tools: readonly GoogleTool[];
  run(input: Readonly<Record<string, unknown>>, desk: GoogleDesk): Promise<IntegrationAnswer>;
}

/** A file of the captain's, as their browser shows it. */
export function googleFilePage({ id }: Readonly<Record<string, unknown>>): string | undefined {
  return typeof id === 'string' ? `https://drive.google.com/open?id=${encodeURIComponent(id)}` : undefined;
}

/** An action whose answer is served as JSON. */
export function googleAction<Input extends z.ZodType>({
  name,
  description,
  input: schema,
  page,
  tools,
  run,
}: {
  readonly name: string;
  readonly description: string;
  readonly input: Input;
  readonly page?: IntegrationActionSpec['page'];
  /** Those that it can't do without; the first one's service is the action's. */
  readonly tools: readonly [GoogleTool, ...GoogleTool[]];
  readonly run: (input: z.output<Input>, desk: GoogleDesk) => Promise<object>;
}): GoogleAction {
  const { $schema: _, ...input } = z.toJSONSchema(schema, {
    io: 'input',
    override: ({ jsonSchema }) => {
      // Agents read it, and a format says the same in a word.
      if (jsonSchema.format !== undefined) delete jsonSchema.pattern;
    },
  });
  const effect = tools.some(({ changes }) => changes) ? 'changes' : 'reads';
  const misfit = (given: unknown) => {
    const read = schema.safeParse(given);
    return read.success ? undefined : z.prettifyError(read.error);
  };
  return {
    spec: { name, effect, description, input, misfit, ...(page && { page }) },
    ...{ service: tools[0].service, tools },
    async run(given, desk) {
      const read = schema.safeParse(given);
      if (!read.success) return { text: z.prettifyError(read.error), refused: 'invalid' };
      try {
        return { text: JSON.stringify(await run(read.data, desk)) };
      } catch (error) {
        if (error instanceof GoogleRefusal) return { text: error.message, refused: error.refused };
        throw error;
      }
    },
  };
}
