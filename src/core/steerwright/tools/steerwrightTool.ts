import { z } from 'zod';
import type { SavedOrigin } from '../../../shared/records/taskOrigin.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import type { ToolOfKind } from '../../tools/toolOfKind.ts';
import type { AskEnding } from '../answers/askEnding.ts';
import type { AskCapture } from '../asks.ts';
import type { SteerwrightTurn } from '../turn.ts';
import { turnOriginOf } from '../turnOrigin.ts';
import { type CallSteps, callSteps, type StepsHost } from './callSteps.ts';

/**
 * What a tool of the steerwright's knows beside its arguments. One that acts goes three steps: it `ties` the message to
 * the task before it asks anything of its owner, and once the call has taken effect it says with `took` what came of it.
 */
export interface SteerwrightCall extends CallSteps {
  /** The message that the call acts for, also after an await. */
  readonly asks: Pick<AskCapture, 'current' | 'currentPictures'>;
  /** Where work came from that the call files. */
  readonly origin: () => SavedOrigin | undefined;
  /** The messages whose answer is up on a card. */
  readonly answeredOn: AskEnding['answeredOn'];
  /** The turn that made the call. */
  readonly turn: SteerwrightTurn;
  /** Aborts when the call is cancelled. */
  readonly signal: AbortSignal;
}

export type SteerwrightTool = ToolOfKind<SteerwrightCall>;

export interface CallingAgent extends StepsHost {
  readonly asks: AskCapture;
  readonly runningTurn: () => SteerwrightTurn | undefined;
  readonly ending: Pick<AskEnding, 'answeredOn' | 'nameRefusal'>;
}

const ASK_ID = z
  .string()
  .optional()
  .describe("The id of the user's message that the call is for, where it isn't the newest one.");

/** Several automations can run in one turn, and each has notes that only the work of its own runs is given. */
const AUTOMATION_ID = z
  .string()
  .optional()
  .describe('The id of the automation whose run the work is, when one has you file it.');

/** The tools as the seat's session is given them: each call acts for one message, within the turn that made it. */
export function bindSteerwrightTools(
  tools: readonly SteerwrightTool[],
  agent: CallingAgent,
): readonly BoundTool[] {
  return tools.map((tool) => {
    const { kind, parameters } = tool;
    const added = {
      ...(kind !== 'looks' && { ask_id: ASK_ID }),
      ...(kind === 'files' && { automation_id: AUTOMATION_ID }),
    };
    return agent.asks.withAskAttribution({
      ...tool,
      parameters: parameters.extend(added),
      run: async (args, signal) =>
        tool.run(without(Object.keys(added), args), admitted(tool, args, signal, agent)),
    });
  });
}

/** Every call passes here before it has done anything. One that may not run throws why, in words for the model. */
function admitted(
  { name, kind }: SteerwrightTool,
  args: unknown,
  signal: AbortSignal,
  agent: CallingAgent,
): SteerwrightCall {
  const { asks, runningTurn, ending } = agent;
  const turn = runningTurn();
  if (turn === undefined) throw new Error('The turn of this call has ended, so nothing was done.');
  const named = asks.namedBy(args);
  const why =
    named === undefined ? (kind === 'looks' ? undefined : turn.stoppedFor()) : ending.nameRefusal(named);
  if (why !== undefined) throw new Error(why);
  if (turn.retryOf !== undefined && (kind === 'acts' || kind === 'files')) {
    throw new Error(
      `Nothing was done: this turn may only show the answer to message ${turn.retryOf}, or look something up. ` +
        'Show it with a card, or say on one what keeps you from answering.',
    );
  }
  return {
    asks,
    turn,
    signal,
    origin: () => turnOriginOf(turn.rows, asks.current(), automationIn(args)),
    answeredOn: (cardId) => ending.answeredOn(cardId),
    ...callSteps(name, turn, agent),
  };
}

function automationIn(args: unknown): string | undefined {
  return z.object({ automation_id: AUTOMATION_ID }).safeParse(args).data?.automation_id;
}

/** The arguments that the tool itself knows. */
function without(added: readonly string[], args: unknown): unknown {
  if (typeof args !== 'object' || args === null) return args;
  return Object.fromEntries(Object.entries(args).filter(([name]) => !added.includes(name)));
}
