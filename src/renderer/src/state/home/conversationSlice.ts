import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { ConversationRound, LastTurn, LastTurnRound } from '../../../../shared/records/conversation.ts';
import type { ZwEvent, ZwEventOf } from '../../../../shared/records/event.ts';
import { withFields } from '../../common/withFields.ts';
import type { Slice } from '../slice.ts';

/** How many of the newest rounds the strip above the main message reads; it draws two of them. */
const STRIP_ROUNDS = 6;

export interface ConversationSlice {
  /** The newest round that the window knows of. */
  readonly lastTurn: LastTurn | null;
  /** Grows with every message of the captain's that is sent. */
  readonly lastTurnSeq: number;
  /** The newest rounds as read, with the `lastTurnSeq` that they were read under. */
  readonly stripPage: { readonly rounds: readonly ConversationRound[]; readonly seq: number } | null;
  readonly steerwrightBusy: boolean;
  /** The steerwright is shortening its conversation. */
  readonly steerwrightFolding: boolean;
  /** How often it has begun to, as heard: one that was over before the next look at the state is seen by this. */
  readonly steerwrightFoldings: number;

  readonly loadLastTurn: () => Promise<void>;
  readonly loadStripPage: () => Promise<void>;
  /** Reads whether the steerwright is at work. Where that can't be read, it rests. */
  readonly loadSteerwrightState: () => Promise<void>;
  /** Takes one event of the home. */
  readonly applyEvent: (event: ZwEvent) => void;
}

export interface ConversationApi {
  readonly conversation: Pick<SteerwrightApi['conversation'], 'lastTurn' | 'state' | 'thread'>;
}

export const conversationSlice: Slice<ConversationSlice, ConversationApi> = ({
  set,
  get,
  api,
  playEmote,
}) => {
  const newestTurn = newestAnswer();
  const newestPage = newestAnswer();
  const newestState = newestAnswer();

  return {
    lastTurn: null,
    lastTurnSeq: 0,
    stripPage: null,
    steerwrightBusy: false,
    steerwrightFolding: false,
    steerwrightFoldings: 0,

    async loadLastTurn() {
      const counts = newestTurn.begin();
      const lastTurn = await api.conversation.lastTurn().catch(() => undefined);
      if (lastTurn !== undefined && counts()) set({ lastTurn });
    },
    async loadStripPage() {
      const { lastTurnSeq: seq } = get();
      const counts = newestPage.begin();
      const page = await api.conversation.thread({ limit: STRIP_ROUNDS }).catch(() => null);
      if (!counts() || get().lastTurnSeq !== seq) return;
      set({ stripPage: page && { rounds: page.rounds, seq } });
    },
    async loadSteerwrightState() {
      const counts = newestState.begin();
      const state = await api.conversation.state().catch(() => ({ busy: false, folding: false }));
      if (counts()) set({ steerwrightBusy: state.busy, steerwrightFolding: state.folding ?? false });
    },
    applyEvent(event) {
      switch (event.type) {
        case 'user_turn':
          newestTurn.overtake();
          set(({ lastTurn, lastTurnSeq }) => ({
            lastTurn: sentTurn(event, lastTurn),
            lastTurnSeq: lastTurnSeq + 1,
          }));
          break;
        case 'steerwright_reply':
          newestTurn.overtake();
          set((state) => withFields(state, { lastTurn: repliedTurn(event, state.lastTurn) }));
          break;
        case 'steerwright_state':
          newestState.overtake();
          set(({ steerwrightFolding, steerwrightFoldings }) => ({
            steerwrightBusy: event.busy,
            steerwrightFolding: event.folding ?? false,
            steerwrightFoldings: steerwrightFoldings + (event.folding && !steerwrightFolding ? 1 : 0),
          }));
          break;
        case 'steerwright_emote':
          playEmote(event);
          break;
      }
    },
  };
};

/** A new message pushes the newest round up. */
export function sentTurn(
  { text, askId, sentAt, through }: Omit<ZwEventOf<'user_turn'>, 'type'>,
  before: LastTurn | null,
): LastTurn {
  return {
    you: text,
    reply: null,
    previous: before && roundOf(before),
    ...(askId !== undefined && { askId }),
    ...(sentAt !== undefined && { sentAt }),
    ...(through !== undefined && { through }),
  };
}

/** A reply that names no message answers the newest one; one that names a message the window doesn't hold, none. */
function repliedTurn(
  { text, problem, askId }: ZwEventOf<'steerwright_reply'>,
  turn: LastTurn | null,
): LastTurn | null {
  if (!turn) return turn;
  const reply = problem ? ({ text, problem } as const) : { text };
  if (askId === undefined || askId === turn.askId) return { ...turn, reply };
  if (!turn.previous || askId !== turn.previous.askId) return turn;
  return { ...turn, previous: { ...turn.previous, reply } };
}

function roundOf({ previous, ...round }: LastTurn): LastTurnRound {
  return round;
}
