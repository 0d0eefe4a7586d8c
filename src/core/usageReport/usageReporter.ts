import { randomBytes } from 'node:crypto';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { UsageReportFormat } from '../../shared/records/usageConnection.ts';
import type { RecordedUsage } from '../storage/usage/usageStore.ts';
import { claudeCodeLogs, claudeCodeMetrics, claudeCodeOrigin } from './formats/claudeCode.ts';
import {
  chatSpan,
  type SpanPlace,
  standardMetrics,
  standardOrigin,
  standardTraces,
  type ToolRun,
  toolSpan,
} from './formats/standard.ts';
import { entriesOf, type Signal, type Span } from './otlp.ts';
import { callsIn, type TurnWords } from './reportedCall.ts';

/** Somewhere that usage is reported to. */
export interface UsageReportDestination {
  readonly format: UsageReportFormat;
  /** What already reaches it in another way: all of Claude's calls, or those of Claude's own client. */
  readonly leavesOut?: 'claude' | 'claude-client' | undefined;
  /** It wants what was said as well. */
  readonly withWords: boolean;
  /** Attributes of whoever reports. */
  readonly resource?: Readonly<Record<string, string>> | undefined;
  /** Takes a body; a failure is the destination's own to tell. */
  post(signal: Signal, body: object): Promise<void>;
}

export interface UsageReporterOptions {
  readonly version: string;
  /** Asked anew for each update. */
  readonly destinations: () => readonly UsageReportDestination[];
  /** Whether the account's calls go through Claude's own client. */
  readonly isClaudeClient: (accountId: string | undefined) => boolean;
  /** What was said in a task between two calls, or up to the first that is heard of, without anything secret. */
  readonly turnWords: (
    taskId: string,
    from: number | undefined,
    to: number,
  ) => Promise<TurnWords | undefined>;
  readonly warn?: (line: string) => void;
}

/** What was heard of a task's work since its last call. */
interface Work {
  readonly traceId: string;
  /** The last model call, which the tools that follow belong to. */
  parentSpanId?: string;
  callFrom?: number;
  lastCallAt?: number;
  readonly tools: Map<string, { readonly name: string; readonly from: number }>;
}

/** Tells collectors of each model call. Nothing is kept while there is none, and no failure reaches whoever records. */
export class UsageReporter {
  readonly #options: UsageReporterOptions;
  readonly #warn: (line: string) => void;
  readonly #work = new Map<string, Work>();
  readonly #handing = new Set<Promise<void>>();

  constructor(options: UsageReporterOptions) {
    this.#options = options;
    this.#warn = options.warn ?? console.warn;
  }

  /** A call was recorded. */
  report(used: RecordedUsage): void {
    this.#guarded(() => {
      const isClient = this.#options.isClaudeClient(used.accountId);
      const isClaude = isClient || used.model?.provider === 'anthropic';
      const destinations = this.#options
        .destinations()
        .filter(({ leavesOut }) =>
          leavesOut === 'claude' ? !isClaude : leavesOut !== 'claude-client' || !isClient,
        );
      if (destinations.length === 0) return this.#forget();
      const work = this.#workOf(used.taskId);
      const { callFrom = used.at, lastCallAt, parentSpanId: _, traceId } = work;
      const place = { traceId, spanId: randomId(8) };
      work.parentSpanId = place.spanId;
      delete work.callFrom;
      work.lastCallAt = used.at;
      return this.#tell(used, destinations, place, callFrom, lastCallAt);
    });
  }

  hear(event: ZwEvent): void {
    switch (event.type) {
      case 'assistant_delta':
      case 'thinking_delta':
      case 'tool_start':
      case 'tool_end':
      case 'turn_failed':
      case 'task_changed':
      case 'steerwright_state':
      case 'task_finished':
        this.#guarded(() => this.#follow(event));
    }
  }

  /** Settles once every update was handed on. */
  async flush(): Promise<void> {
    while (this.#handing.size > 0) await Promise.all(this.#handing);
  }

  async #tell(
    used: RecordedUsage,
    destinations: readonly UsageReportDestination[],
    place: SpanPlace,
    from: number,
    lastCallAt: number | undefined,
  ): Promise<void> {
    const since = lastCallAt ?? from;
    // Whoever recorded it goes on first.
    await null;
    const { version, turnWords } = this.#options;
    const calls = callsIn(used);
    const words = destinations.some(({ withWords }) => withWords)
      ? await turnWords(used.taskId, lastCallAt, used.at)
      : undefined;
    await Promise.all(
      destinations.map(async ({ format, withWords, resource, post }) => {
        const said = withWords ? words : undefined;
        if (format === 'claude-code') {
          const origin = claudeCodeOrigin(version, resource);
          await Promise.all([
            this.#post(post, 'metrics', claudeCodeMetrics(origin, calls, since)),
            this.#post(post, 'logs', claudeCodeLogs(origin, calls, said)),
          ]);
          return;
        }
        const origin = standardOrigin(version);
        const spans = calls.map((call, index) =>
          chatSpan(call, index === 0 ? place : { ...place, spanId: randomId(8) }, from, said),
        );
        await Promise.all([
          this.#post(post, 'metrics', standardMetrics(origin, calls, since)),
          this.#post(post, 'traces', standardTraces(origin, spans)),
        ]);
      }),
    );
  }

  #follow(event: ZwEvent): Promise<void> | undefined {
    const traced = this.#options.destinations().filter(({ format }) => format === 'standard');
    if (traced.length === 0) {
      this.#forget();
      return undefined;
    }
    if (!('taskId' in event) || typeof event.taskId !== 'string') return undefined;
    const now = Date.now();
    if (event.type === 'task_finished' || event.type === 'turn_failed') {
      this.#work.delete(event.taskId);
      return undefined;
    }
    if (event.type === 'task_changed') return undefined;
    const work = this.#workOf(event.taskId);
    if (event.type === 'tool_start') {
      work.tools.set(event.callId, { name: event.toolName, from: now });
      return undefined;
    }
    if (event.type !== 'tool_end') {
      work.callFrom ??= now;
      return undefined;
    }
    const begun = work.tools.get(event.callId);
    work.tools.delete(event.callId);
    const run: ToolRun = {
      name: event.toolName,
      taskId: event.taskId,
      from: begun?.from ?? now,
      to: now,
      failed: event.isError,
    };
    const { traceId, parentSpanId } = work;
    return this.#tellSpan(toolSpan(run, { traceId, spanId: randomId(8), parentSpanId }), traced);
  }

  async #tellSpan(span: Span, destinations: readonly UsageReportDestination[]): Promise<void> {
    await null;
    const body = standardTraces(standardOrigin(this.#options.version), [span]);
    await Promise.all(destinations.map(({ post }) => this.#post(post, 'traces', body)));
  }

  async #post(post: UsageReportDestination['post'], signal: Signal, body: object): Promise<void> {
    if (entriesOf(signal, body).length > 0) await post(signal, body);
  }

  #workOf(taskId: string): Work {
    const work = this.#work.get(taskId) ?? { traceId: randomId(16), tools: new Map() };
    this.#work.set(taskId, work);
    return work;
  }

  #forget(): undefined {
    this.#work.clear();
  }

  /** The ledger keeps its row and others hear their event, whatever goes wrong here. */
  #guarded(update: () => Promise<void> | undefined): void {
    try {
      const handed = update();
      if (handed === undefined) return;
      const settled = handed.catch((error) => this.#skip(error)).finally(() => this.#handing.delete(settled));
      this.#handing.add(settled);
    } catch (error) {
      this.#skip(error);
    }
  }

  #skip(error: unknown): void {
    const name = error instanceof Error ? error.constructor.name : typeof error;
    this.#warn(`[usage report] skipped one update (${name})`);
  }
}

/** Trace and span ids are hexadecimal in the JSON form. */
function randomId(bytes: number): string {
  return randomBytes(bytes).toString('hex');
}
