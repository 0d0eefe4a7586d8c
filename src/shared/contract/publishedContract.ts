import { z } from 'zod';
import { errorWords } from '../common/errorWords.ts';
import {
  CORE_INVOKE_CHANNELS,
  CORE_PUSH_CHANNELS,
  declarationOf,
  declarationOfPush,
  HOME_CAPABILITIES,
} from '../ipc.ts';
import { workOrders } from '../link/workOrders.ts';
import { CONTRACT_CHANGES } from './contractChanges.ts';
import { PROTOCOL_VERSION, VIEW_FLOOR } from './version.ts';

export type JsonSchema = Readonly<Record<string, unknown>>;

export interface PublishedRequest {
  readonly effect: string;
  readonly reach: string;
  readonly request: JsonSchema;
  readonly response: JsonSchema;
}

export interface PublishedContract {
  readonly $schema: string;
  readonly protocolVersion: string;
  readonly viewFloor: number;
  readonly changes: readonly string[];
  readonly capabilities: readonly string[];
  readonly requests: Readonly<Record<string, PublishedRequest>>;
  readonly pushes: Readonly<Record<string, JsonSchema>>;
  /** What a home orders of a computer that runs its work. */
  readonly orders: Readonly<Record<string, Omit<PublishedRequest, 'reach'>>>;
}

/**
 * The core's side of the contract as JSON Schema, for clients that check a request before they send it. Each
 * shape stands on its own and admits exactly the requests that the home admits; answers and pushes are open, so
 * that a later home's fields do not trip their reader.
 */
export function publishedContract(): PublishedContract {
  return {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    protocolVersion: PROTOCOL_VERSION,
    viewFloor: VIEW_FLOOR,
    changes: CONTRACT_CHANGES.names,
    capabilities: HOME_CAPABILITIES,
    requests: Object.fromEntries(
      CORE_INVOKE_CHANNELS.map((channel) => {
        const { effect, reach, ...shapes } = declarationOf(channel);
        return [channel, { effect, reach, ...bothShapes(channel, shapes) }];
      }),
    ),
    pushes: Object.fromEntries(
      CORE_PUSH_CHANNELS.map((channel) => [
        channel,
        publishedShape(`${channel} push`, declarationOfPush(channel).payload, 'output'),
      ]),
    ),
    orders: Object.fromEntries(
      Object.entries(workOrders).map(([channel, { effect, ...shapes }]) => [
        channel,
        { effect, ...bothShapes(channel, shapes) },
      ]),
    ),
  };
}

function bothShapes(
  channel: string,
  { request, response }: { readonly request: z.ZodType; readonly response: z.ZodType },
): Pick<PublishedRequest, 'request' | 'response'> {
  return {
    request: publishedShape(`${channel} request`, request, 'input'),
    response: publishedShape(`${channel} response`, response, 'output'),
  };
}

/** One schema for the side it describes: what is sent, or what is answered. */
export function publishedShape(name: string, schema: z.ZodType, side: 'input' | 'output'): JsonSchema {
  try {
    const { $schema: _dialect, ...shape } = z.toJSONSchema(schema, { io: side, unrepresentable: 'throw' });
    return rewritten(shape, side === 'output');
  } catch (error) {
    const reason = errorWords(error);
    throw new Error(
      `${name} cannot be published: ${reason}. A core shape must be expressible as JSON Schema (docs/contract.md).`,
      { cause: error },
    );
  }
}

/** Keywords whose members are schemas by name, and not keywords themselves. */
const NAMED_SCHEMAS: ReadonlySet<string> = new Set(['properties', '$defs', 'patternProperties']);

function rewritten(schema: JsonSchema, open: boolean): JsonSchema {
  const kept = Object.entries(schema)
    .filter(([keyword, value]) => !(open && keyword === 'additionalProperties' && value === false))
    .filter(([keyword, value]) => !(keyword === 'prefixItems' && Array.isArray(value) && value.length === 0))
    .map(([keyword, value]) => [
      keyword,
      NAMED_SCHEMAS.has(keyword) && isRecord(value)
        ? Object.fromEntries(Object.entries(value).map(([name, member]) => [name, nested(member, open)]))
        : nested(value, open),
    ]);
  return oneType(Object.fromEntries(kept));
}

function nested(value: unknown, open: boolean): unknown {
  if (Array.isArray(value)) return value.map((member) => nested(member, open));
  return isRecord(value) ? rewritten(value, open) : value;
}

/** A schema of several types as a choice among schemas of one, which is what code made from schemas reads. */
function oneType(schema: JsonSchema): JsonSchema {
  const { type, ...rest } = schema;
  return Array.isArray(type)
    ? { anyOf: type.map((one) => ({ type: one, ...(one === 'null' ? {} : rest) })) }
    : schema;
}

function isRecord(value: unknown): value is JsonSchema {
  return typeof value === 'object' && value !== null;
}
