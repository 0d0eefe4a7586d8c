import type { ElicitResult } from '@modelcontextprotocol/client';
import { z } from 'zod';
import { isRecord } from '../../../shared/common/isRecord.ts';
import type { IntegrationConfirming } from '../integrationAsk.ts';

/** A server's question that a plain yes answers. */
export interface McpQuestion {
  readonly question: string;
  /** The server's name for it. */
  readonly key: string;
  /** The field that says yes; empty where agreeing is all that is asked. */
  readonly property: string;
}

const questionSchema = z.object({ question: z.string(), key: z.string(), property: z.string() });

/** A call and the question that it came to, as it is kept until the captain answers. */
const confirmStateSchema = z.object({
  tool: z.string(),
  /** As JSON text. */
  args: z.string(),
  key: z.string(),
  property: z.string(),
  /** What the captain said yes to before the same call came to this question. */
  before: z.array(questionSchema).optional(),
});
export type ConfirmState = z.infer<typeof confirmStateSchema>;

/** The state of a kept question; nothing when it doesn't read as one. */
export function readConfirmState(state: string): ConfirmState | undefined {
  try {
    return confirmStateSchema.parse(JSON.parse(state));
  } catch {
    return undefined;
  }
}

/** Nobody reads more than that on a card, and whoever agrees has to have read it. */
const QUESTION_MAX_CHARACTERS = 10_000;

/** The question, if a yes can answer it. Whoever must give words of their own can't do that on a card. */
export function questionIn(key: string, params: unknown): McpQuestion | undefined {
  if (!isRecord(params) || typeof params.message !== 'string') return undefined;
  if (params.message.length > QUESTION_MAX_CHARACTERS) return undefined;
  const { message: question, mode = 'form', requestedSchema: form = {} } = params;
  if (mode !== 'form' || !isRecord(form)) return undefined;
  const fields = Object.entries(isRecord(form.properties) ? form.properties : {});
  const [field] = fields;
  if (field === undefined) return { question, key, property: '' };
  const [property, schema] = field;
  const isYesOrNo = fields.length === 1 && isRecord(schema) && schema.type === 'boolean';
  return isYesOrNo ? { question, key, property } : undefined;
}

export function yesTo({ property }: McpQuestion): ElicitResult {
  return { action: 'accept', content: property === '' ? {} : { [property]: true } };
}

export function isSameQuestion(one: McpQuestion, other: McpQuestion): boolean {
  return one.question === other.question && one.key === other.key && one.property === other.property;
}

/** The questions of this very call that the captain has said yes to. */
export function agreedTo(
  confirmed: IntegrationConfirming | undefined,
  tool: string,
  args: string,
): readonly McpQuestion[] {
  const state = confirmed && readConfirmState(confirmed.state);
  if (!state || state.tool !== tool || state.args !== args) return [];
  const { key, property, before = [] } = state;
  return [...before, { question: confirmed.question, key, property }];
}

export function confirmingOf(
  { question, key, property }: McpQuestion,
  call: Pick<ConfirmState, 'tool' | 'args'>,
  agreed: readonly McpQuestion[],
): IntegrationConfirming {
  const state: ConfirmState = { ...call, key, property, ...(agreed.length > 0 && { before: [...agreed] }) };
  return { question, state: JSON.stringify(state) };
}
