/** What one model request cost, as the client reports it; nothing else of a report is kept. */
export interface ClaudeCallCost {
  readonly requestId: string;
  readonly model: string;
  /** In US dollars. */
  readonly cost: number;
  readonly input?: number;
  readonly output?: number;
  readonly cacheRead?: number;
  readonly cacheWrite?: number;
  readonly reasoning?: number;
}

/** A cost with the session that it belongs to. */
export interface ReportedCost {
  readonly sessionId: string;
  readonly cost: ClaudeCallCost;
}
