import { z } from 'zod';
import type { ToolWords } from '../../src/core/tools/boundTool.ts';

/** The Claude Code client cuts a description of this length or more without a word. */
export const CLAUDE_TOOL_DESCRIPTION_CAP = 2_048;

/** Where a list of tools has descriptions that the client would cut; a union's members go by their kind. */
export function longDescriptions(tools: readonly ToolWords<z.ZodObject>[]): readonly string[] {
  return tools.flatMap(({ name, description, parameters }) => [
    ...(description.length < CLAUDE_TOOL_DESCRIPTION_CAP ? [] : [name]),
    ...longWithin(z.toJSONSchema(parameters, { io: 'input' }), name),
  ]);
}

type Schema = z.core.JSONSchema.BaseSchema;

function longWithin(schema: z.core.JSONSchema._JSONSchema, path: string): readonly string[] {
  if (typeof schema === 'boolean') return [];
  const { description = '', properties = {}, items, anyOf = [], oneOf = [], allOf = [] } = schema;
  const own = description.length < CLAUDE_TOOL_DESCRIPTION_CAP ? [] : [path];
  return [
    ...own,
    ...Object.entries(properties).flatMap(([key, value]) => longWithin(value, `${path}.${key}`)),
    ...[items ?? []].flat().flatMap((item) => longWithin(item, `${path}[]`)),
    ...[...anyOf, ...oneOf, ...allOf].flatMap((member, index) =>
      longWithin(member, `${path}.${memberName(member, index)}`),
    ),
  ];
}

function memberName(member: z.core.JSONSchema._JSONSchema, index: number): string {
  if (typeof member === 'boolean') return String(index);
  const kind: Schema['properties'] = member.properties;
  const constant = typeof kind?.kind === 'object' ? kind.kind.const : member.const;
  return constant === undefined ? String(index) : String(constant);
}
