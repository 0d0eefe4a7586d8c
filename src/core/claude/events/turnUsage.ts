import type { ZwModelUsage, ZwUsage } from '../../../shared/records/usage.ts';
import type { ClientMessageOf } from '../client/messages.ts';

type Result = ClientMessageOf<'result'>;

const FIGURES = ['input', 'output', 'cacheRead', 'cacheWrite', 'cost'] as const;
type Figures = Readonly<Record<(typeof FIGURES)[number], number>>;
const NOTHING: Figures = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, cost: 0 };

/** The client's running totals, model by model, as its last result told them. */
export type ClientTotals = Readonly<Record<string, Figures>>;

/** Turns the running totals of one client process into what each of its turns spent. */
export class TurnUsage {
  #totals: ClientTotals;
  readonly #unnamed = new Map<'input' | 'output' | 'cost', number>();
  /** Set until the first result of a client that resumed a conversation has told where it counts from. */
  #resumed: boolean;

  /** `resumed` holds the totals of the conversation that this process goes on with. */
  constructor(resumed?: ClientTotals) {
    this.#totals = resumed ?? {};
    this.#resumed = resumed !== undefined;
  }

  get totals(): ClientTotals {
    return this.#totals;
  }

  /** What the turn of this result spent; nothing when the client told no figure. */
  take(result: Result): ZwUsage | undefined {
    const named = Object.entries(result.modelUsage ?? {});
    return named.length === 0 ? this.#takeUnnamed(result) : this.#takeNamed(result);
  }

  #takeNamed(result: Result): ZwUsage {
    const reported = totalsOf(result);
    if (this.#resumed && !countsOnFrom(this.#totals, reported, result)) this.#totals = {};
    this.#resumed = false;
    const models = Object.entries(reported).flatMap(([model, figures]): ZwModelUsage[] => {
      const before = this.#totals[model] ?? NOTHING;
      const restarted = FIGURES.some((figure) => figures[figure] < before[figure]);
      const share = restarted ? figures : difference(figures, before);
      const spent = FIGURES.some((figure) => share[figure] > 0);
      return spent ? [{ model, ...share, costSource: 'claude' }] : [];
    });
    this.#totals = { ...this.#totals, ...reported };
    return { ...sumOf(models), costSource: 'claude', models };
  }

  /** A figure that a result leaves out is unknown for its turn, and counts on in the next one that names it. */
  #takeUnnamed({ usage, total_cost_usd }: Result): ZwUsage | undefined {
    const input = this.#sinceLast('input', usage?.input_tokens);
    const output = this.#sinceLast('output', usage?.output_tokens);
    const cost = this.#sinceLast('cost', total_cost_usd);
    if (input === undefined && output === undefined && cost === undefined) return undefined;
    return {
      ...(input === undefined ? {} : { input }),
      ...(output === undefined ? {} : { output }),
      ...(cost === undefined ? {} : { cost, costSource: 'claude' }),
    };
  }

  #sinceLast(figure: 'input' | 'output' | 'cost', total: number | undefined): number | undefined {
    if (total === undefined) return undefined;
    const before = this.#unnamed.get(figure) ?? 0;
    this.#unnamed.set(figure, total);
    return total < before ? total : total - before;
  }
}

export function sumOf(parts: readonly Pick<ZwModelUsage, (typeof FIGURES)[number]>[]): Figures {
  const total = (figure: (typeof FIGURES)[number]) =>
    parts.reduce((sum, part) => sum + (part[figure] ?? 0), 0);
  return {
    input: total('input'),
    output: total('output'),
    cacheRead: total('cacheRead'),
    cacheWrite: total('cacheWrite'),
    cost: total('cost'),
  };
}

function totalsOf(result: Result): ClientTotals {
  return Object.fromEntries(
    Object.entries(result.modelUsage ?? {}).map(([model, totals]) => [
      model,
      {
        input: totals.inputTokens,
        output: totals.outputTokens,
        cacheRead: totals.cacheReadInputTokens,
        cacheWrite: totals.cacheCreationInputTokens,
        cost: totals.costUSD,
      },
    ]),
  );
}

/**
 * Whether a client that resumed a conversation counts on from its saved totals or from zero; which one differs
 * between its versions. When it counts on, what came since holds at least what this very turn's own requests
 * used, and that the result tells apart from the totals.
 */
function countsOnFrom(before: ClientTotals, reported: ClientTotals, { usage }: Result): boolean {
  const fell = Object.entries(before).some(([model, past]) =>
    FIGURES.some((figure) => (reported[model] ?? NOTHING)[figure] < past[figure]),
  );
  if (fell) return false;
  const since = difference(sumOf(Object.values(reported)), sumOf(Object.values(before)));
  const { input_tokens: input = 0, output_tokens: output = 0 } = usage ?? {};
  return since.input >= input && since.output >= output;
}

function difference(left: Figures, right: Figures): Figures {
  return {
    input: left.input - right.input,
    output: left.output - right.output,
    cacheRead: left.cacheRead - right.cacheRead,
    cacheWrite: left.cacheWrite - right.cacheWrite,
    cost: left.cost - right.cost,
  };
}
