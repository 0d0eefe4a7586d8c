import type { ZwModelUsage, ZwUsage } from '../../../shared/records/usage.ts';
import type { SessionEvent } from '../../session/contract.ts';
import type { ClientMessage, ClientMessageOf } from '../client/messages.ts';
import { canonicalClaudeModelId } from '../models.ts';
import type { ClaudeCallCost } from './callCost.ts';

type TurnEnd = Extract<SessionEvent, { type: 'turn_end' }>;

const FIGURES = ['input', 'output', 'cacheRead', 'cacheWrite', 'cost', 'reasoning'] as const;
/** Sums of prices differ in their last digits by the order they were added in. */
const NO_COST = 1e-9;

/** One model request as the client streamed it. */
interface ObservedRequest {
  id: string | undefined;
  readonly messageId: string | undefined;
  readonly model: string;
  isCompleted: boolean;
  /** It failed, or another model worked in it: its cost comes with the turn's. */
  isLeftToTurn: boolean;
  isCharged: boolean;
}

/**
 * Charges the requests of one client process as their costs are reported, ahead of the turn's end, and takes out of
 * the turn's usage what was charged. Whatever no report matches stays in the turn's usage.
 */
export class ClaudeCallUsage {
  readonly #charge: (usage: ZwUsage) => void;
  /** Of the open turn, by the scope that made them: the main conversation, or a subagent. */
  #requests: ObservedRequest[] = [];
  readonly #streaming = new Map<string | null, ObservedRequest>();
  #pending: ZwUsage[] = [];
  #charged: ZwUsage[] = [];

  constructor(charge: (usage: ZwUsage) => void) {
    this.#charge = charge;
  }

  /** Hears each message of the client, in order; charges go out between two requests of the main conversation. */
  observe(message: ClientMessage): void {
    if (message.type === 'stream_event') this.#follow(message);
    else if (message.type === 'assistant') this.#name(message);
    else if (message.type === 'user' && !message.parent_tool_use_id) this.#chargePending();
  }

  /** Takes the cost of a request that this process streamed to its end; any other report is not of this turn. */
  report({ requestId, model, ...counts }: ClaudeCallCost): void {
    const request = this.#requests.find(({ id }) => id === requestId);
    const matches = request && isSameModel(request.model, model);
    if (!matches || !request.isCompleted || request.isLeftToTurn || request.isCharged) return;
    request.isCharged = true;
    const usage = { ...counts, costSource: 'claude' } as const;
    this.#pending.push({ ...usage, models: [{ model: request.model, ...usage }] });
  }

  /** The turn's last events: the charges still to tell, then its own end less all that was charged. */
  settle(events: readonly SessionEvent[]): readonly SessionEvent[] {
    const late = this.#pending.splice(0);
    const charged = [...this.#charged.splice(0), ...late];
    this.#requests = [];
    if (charged.length === 0) return events;
    return events.flatMap((event): readonly SessionEvent[] => {
      if (event.type !== 'turn_end') return [event];
      const { type, taskId, usage } = event;
      const rest = usage && remainder(usage, charged);
      const ends = late.map((spent): TurnEnd => ({ type, taskId, usage: spent }));
      return [...ends, { type, taskId, ...(rest && { usage: rest }) }];
    });
  }

  #follow({ event, parent_tool_use_id: parent }: ClientMessageOf<'stream_event'>): void {
    const scope = parent ?? null;
    const request = this.#streaming.get(scope);
    if (event.type === 'message_start') {
      if (scope === null) this.#chargePending();
      const opened: ObservedRequest = {
        id: undefined,
        messageId: event.message.id,
        model: event.message.model ?? '',
        isCompleted: false,
        isLeftToTurn: false,
        isCharged: false,
      };
      this.#streaming.set(scope, opened);
      this.#requests.push(opened);
    } else if (event.type === 'message_delta' && request) {
      const others = event.usage?.iterations?.some(
        ({ model }) => model && !isSameModel(model, request.model),
      );
      request.isLeftToTurn ||= others ?? false;
    } else if (event.type === 'message_stop' && request) {
      request.isCompleted = true;
      this.#streaming.delete(scope);
    }
  }

  /** An answer's whole blocks carry the id that its cost is reported under. */
  #name({ parent_tool_use_id: parent, request_id: id, message, error }: ClientMessageOf<'assistant'>): void {
    const streaming = this.#streaming.get(parent ?? null);
    const request = streaming ?? this.#requests.findLast(({ messageId }) => messageId === message.id);
    if (request === undefined) return;
    request.id ??= id;
    request.isLeftToTurn ||= error !== undefined;
  }

  #chargePending(): void {
    for (const usage of this.#pending.splice(0)) {
      this.#charged.push(usage);
      this.#charge(usage);
    }
  }
}

function isSameModel(left: string, right: string): boolean {
  return canonicalClaudeModelId(left) === canonicalClaudeModelId(right);
}

/** What a turn spent beyond the charges; nothing when they cover it. */
function remainder(usage: ZwUsage, charged: readonly ZwUsage[]): ZwUsage | undefined {
  const charges = charged.flatMap(({ models = [] }) => models);
  const models = usage.models?.flatMap((part) => {
    const rest = less(
      part,
      charges.filter(({ model }) => isSameModel(model, part.model)),
    );
    return rest ? [{ ...rest, model: part.model }] : [];
  });
  if (models === undefined) return less(usage, charges);
  if (models.length === 0) return undefined;
  const sums = FIGURES.flatMap((figure) => {
    const known = models.flatMap((part) => part[figure] ?? []);
    return known.length === 0 ? [] : [[figure, known.reduce((sum, count) => sum + count, 0)] as const];
  });
  return { ...Object.fromEntries(sums), costSource: 'claude', models };
}

function less<Usage extends Omit<ZwModelUsage, 'model'>>(
  usage: Usage,
  charges: readonly ZwModelUsage[],
): Omit<ZwModelUsage, 'model'> | undefined {
  const rest = FIGURES.flatMap((figure) => {
    const total = usage[figure];
    if (total === undefined) return [];
    const left = charges.reduce((sum, charge) => sum - (charge[figure] ?? 0), total);
    return [[figure, left < NO_COST ? 0 : left] as const];
  });
  if (rest.every(([, left]) => left === 0)) return undefined;
  return { ...Object.fromEntries(rest), ...(usage.costSource && { costSource: usage.costSource }) };
}
