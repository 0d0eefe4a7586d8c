import type { BoundTool, Tool } from '../../tools/boundTool.ts';
import type { AskCapture } from '../asks.ts';
import type { SteerwrightTurn } from '../turn.ts';

/** What a tool of the steerwright's knows beside its arguments. */
export interface SteerwrightCall {
  /** The message that the call acts for, also after an await, and what ties it to tasks. */
  readonly asks: Pick<AskCapture, 'attach' | 'current' | 'currentPictures' | 'startOrigin'>;
  /** The turn that made the call: what came of it goes there. */
  readonly turn: SteerwrightTurn;
  /** Aborts when the call is cancelled. */
  readonly signal: AbortSignal;
}

export type SteerwrightTool = Tool<SteerwrightCall>;

export interface CallingAgent {
  readonly asks: AskCapture;
  readonly runningTurn: () => SteerwrightTurn | undefined;
}

/** The tools as the seat's session is given them: each call acts for one message, within the turn that made it. */
export function bindSteerwrightTools(
  tools: readonly SteerwrightTool[],
  agent: CallingAgent,
): readonly BoundTool[] {
  return tools.map((tool) =>
    agent.asks.withAskAttribution({
      ...tool,
      run: async (args, signal) => tool.run(args, admitted(args, signal, agent)),
    }),
  );
}

/** Every call passes here before it has done anything. One that may not run throws why, in words for the model. */
function admitted(args: unknown, signal: AbortSignal, { asks, runningTurn }: CallingAgent): SteerwrightCall {
  const turn = runningTurn();
  if (turn === undefined) throw new Error('The turn of this call has ended, so nothing was done.');
  const named = asks.namedBy(args);
  if (named !== undefined && asks.current() === undefined) {
    throw new Error(`No message has the id "${named}", so nothing was done.`);
  }
  return { asks, turn, signal };
}
