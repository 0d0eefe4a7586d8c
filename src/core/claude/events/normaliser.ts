import { type ClaudeSignals, type CutOff, classifyClaudeSignal } from '../../../shared/authFailure.ts';
import { compactionCall } from '../../session/compaction.ts';
import type { SessionEvent } from '../../session/contract.ts';
import { bareToolName } from '../../tools/toolNames.ts';
import type { ClientMessage, ClientMessageOf } from '../client/messages.ts';
import { canonicalClaudeModelId } from '../models.ts';
import { type ClientTotals, TurnUsage } from './turnUsage.ts';

/** What a failed turn says when the client gave no words of its own. */
export const STOPPED_EARLY_TEXT = 'Claude stopped before it finished its answer.';

/** One reading of a plan's allowance, as the client pushes it while it works. */
export interface ClaudeRateLimit {
  readonly status: 'allowed' | 'allowed_warning' | 'rejected';
  readonly utilization?: number;
  /** In milliseconds. */
  readonly resetsAt?: number;
  /** Such as "five_hour" or "seven_day". */
  readonly windowId?: string;
  /** Of a refusal: whether the session is answered on extra usage. */
  readonly usingOverage?: boolean;
}

export interface TurnFailure {
  readonly error: string;
  readonly cutOff?: CutOff;
  readonly contextOverflow?: true;
  readonly outputCapped?: true;
}

/** What one message of the client means to its session. */
export interface MessageOutcome {
  readonly events: readonly SessionEvent[];
  /** Of a result that failed. */
  readonly failure?: TurnFailure;
  /** Of a result that did not fail: its words, as given. */
  readonly finalText?: string;
  readonly rateLimit?: ClaudeRateLimit;
}

/** What the reading of one client process's messages remembers between them. */
export interface NormalizerState {
  readonly usage: TurnUsage;
  /** The calls begun and not yet answered, by id. */
  readonly calls: Map<string, string>;
  signals: ClaudeSignals;
  /** The last reading of the allowance. The client tells it only when it changes, and so once for many refusals. */
  allowance: Allowance;
  readonly now: () => number;
  /** The model that was last told to answer. */
  served: string | undefined;
  /** The model the session asked for, whose name stands for every mark that the client sets on it. */
  readonly asked: string | undefined;
  compacting: boolean;
}

type Allowance = Pick<ClaudeSignals, 'rateLimitStatus' | 'resetsAt' | 'overageStatus'>;

export function createNormalizerState(
  known: {
    readonly asked?: string | undefined;
    readonly served?: string | undefined;
    /** The totals of the conversation that this process resumes. */
    readonly totals?: ClientTotals | undefined;
    readonly now?: () => number;
  } = {},
): NormalizerState {
  return {
    usage: new TurnUsage(known.totals),
    calls: new Map(),
    signals: {},
    allowance: {},
    now: known.now ?? Date.now,
    served: known.served,
    asked: known.asked,
    compacting: false,
  };
}

/** Reads one message; the events carry `taskId`, and the state is brought up to date. */
export function zwEventsFromClaudeMessage(
  message: ClientMessage,
  taskId: string,
  state: NormalizerState,
): MessageOutcome {
  switch (message.type) {
    case 'stream_event':
      return { events: ofSubagent(message) ? [] : begun(message.event) };
    case 'assistant':
      return { events: ofSubagent(message) ? [] : saidIn(message, taskId, state) };
    case 'user':
      return { events: resultsOf(message, taskId, state) };
    case 'rate_limit_event':
      return readRateLimit(message.rate_limit_info, state);
    case 'result':
      return finishTurn(message, taskId, state);
    case 'system':
      return { events: noticed(message, taskId, state) };
  }
}

function ofSubagent(message: { readonly parent_tool_use_id?: string | null | undefined }): boolean {
  return typeof message.parent_tool_use_id === 'string';
}

function begun({ type }: ClientMessageOf<'stream_event'>['event']): readonly SessionEvent[] {
  return type === 'message_start' ? [{ type: 'request_started' }] : [];
}

/** Words are taken from whole messages: a stream that breaks is asked for again, and tells other words then. */
function saidIn(
  { message, error }: ClientMessageOf<'assistant'>,
  taskId: string,
  state: NormalizerState,
): readonly SessionEvent[] {
  if (error !== undefined) state.signals = { ...state.signals, assistantError: error };
  return message.content.flatMap((block): SessionEvent[] => {
    // The client's own words for a failure are no answer.
    if (block.type === 'text') return error ? [] : [{ type: 'assistant_delta', taskId, text: block.text }];
    if (block.type === 'thinking') return [{ type: 'thinking_delta', taskId, text: block.thinking }];
    if (block.type !== 'tool_use') return [];
    const toolName = bareToolName(block.name);
    state.calls.set(block.id, toolName);
    return [{ type: 'tool_start', taskId, callId: block.id, toolName }];
  });
}

/** A subagent's calls were never begun here, so their results end nothing. */
function resultsOf(
  { message }: ClientMessageOf<'user'>,
  taskId: string,
  state: NormalizerState,
): readonly SessionEvent[] {
  return message.content.flatMap((block): SessionEvent[] => {
    if (block.type !== 'tool_result') return [];
    const { tool_use_id: callId, is_error: isError = false } = block;
    const toolName = state.calls.get(callId);
    if (toolName === undefined) return [];
    state.calls.delete(callId);
    return [{ type: 'tool_end', taskId, callId, toolName, isError }];
  });
}

function readRateLimit(
  info: ClientMessageOf<'rate_limit_event'>['rate_limit_info'],
  state: NormalizerState,
): MessageOutcome {
  const { status, utilization, rateLimitType: windowId, overageStatus, isUsingOverage } = info;
  const resetsAt = info.resetsAt === undefined ? undefined : info.resetsAt * 1_000;
  state.allowance = { rateLimitStatus: status, resetsAt, overageStatus };
  state.signals = { ...state.signals, ...state.allowance };
  const rateLimit: ClaudeRateLimit = {
    status,
    ...(utilization === undefined ? {} : { utilization }),
    ...(resetsAt === undefined ? {} : { resetsAt }),
    ...(windowId === undefined ? {} : { windowId }),
    ...(status === 'rejected' && isUsingOverage !== undefined ? { usingOverage: isUsingOverage } : {}),
  };
  return { events: [], rateLimit };
}

function finishTurn(
  result: ClientMessageOf<'result'>,
  taskId: string,
  state: NormalizerState,
): MessageOutcome {
  const usage = state.usage.take(result);
  const events: readonly SessionEvent[] = [{ type: 'turn_end', taskId, ...(usage ? { usage } : {}) }];
  const signals = { ...allowanceBehind(result, state), ...state.signals };
  state.signals = {};
  // A cut turn never tells the end of its calls.
  state.calls.clear();
  const reading = classifyClaudeSignal({
    ...signals,
    resultSubtype: result.subtype,
    isError: result.is_error,
    terminalReason: result.terminal_reason,
    apiErrorStatus: result.api_error_status ?? undefined,
  });
  if (reading.kind === 'ok') {
    return { events, ...(result.result === undefined ? {} : { finalText: result.result }) };
  }
  const failure: TurnFailure = {
    error: failureWords(result),
    ...(reading.kind === 'cut-off' ? { cutOff: reading.cutOff } : {}),
    ...(result.terminal_reason === 'prompt_too_long' ? { contextOverflow: true } : {}),
    ...(signals.assistantError === 'max_output_tokens' ? { outputCapped: true } : {}),
  };
  return { events, failure };
}

/** The earlier reading that a refusal goes back to, as long as its window lasts. */
function allowanceBehind(result: ClientMessageOf<'result'>, state: NormalizerState): Allowance {
  const isRefused = result.api_error_status === 429 || state.signals.assistantError === 'rate_limit';
  const { resetsAt = 0 } = state.allowance;
  return isRefused && resetsAt > state.now() ? state.allowance : {};
}

function failureWords({ subtype, result, errors }: ClientMessageOf<'result'>): string {
  if (subtype === 'success') return result || STOPPED_EARLY_TEXT;
  return errors?.filter(Boolean).join('\n') || `The turn stopped before it finished (${subtype}).`;
}

function noticed(
  notice: ClientMessageOf<'system'>,
  taskId: string,
  state: NormalizerState,
): readonly SessionEvent[] {
  switch (notice.subtype) {
    case 'init':
      return notice.model === undefined ? [] : serve(notice.model, state);
    case 'model_refusal_fallback': {
      if (notice.scope === 'local') return [];
      const from = nameOf(notice.original_model, state);
      const category = notice.api_refusal_category ?? 'unknown';
      return serve(notice.fallback_model, state, { from, category });
    }
    case 'compact_boundary':
      return [{ type: 'context_compacted', turn: 'unknown' }];
    case 'status':
      return followCompaction(notice, taskId, state);
    case 'background_tasks_changed': {
      // What the client calls ambient, such as a watcher of its own, is no work that anybody waits for.
      const tasks = notice.tasks.filter((task) => !task.ambient);
      const named = tasks.map(({ task_id: id, description }) => ({ id, description }));
      return [{ type: 'background_work_changed', count: tasks.length, tasks: named }];
    }
    case 'session_state_changed':
      return [];
  }
}

function serve(
  named: string,
  state: NormalizerState,
  fallback?: { readonly from: string; readonly category: string },
): readonly SessionEvent[] {
  const model = nameOf(named, state);
  if (model === state.served) return [];
  state.served = model;
  return [{ type: 'model_served', model, ...(fallback ? { fallback } : {}) }];
}

function nameOf(model: string, { asked }: NormalizerState): string {
  const canonical = canonicalClaudeModelId(model);
  return asked !== undefined && canonicalClaudeModelId(asked) === canonical ? asked : canonical;
}

function followCompaction(
  { status, compact_result }: Extract<ClientMessageOf<'system'>, { subtype: 'status' }>,
  taskId: string,
  state: NormalizerState,
): readonly SessionEvent[] {
  const compacting = status === 'compacting';
  if (compacting === state.compacting) return [];
  state.compacting = compacting;
  const call = compactionCall(taskId);
  return [
    compacting
      ? { type: 'tool_start', ...call }
      : { type: 'tool_end', ...call, isError: compact_result === 'failed' },
  ];
}
