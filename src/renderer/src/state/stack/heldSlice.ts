import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { ConversationRound } from '../../../../shared/records/conversation.ts';
import { ignored } from '../../common/ignored.ts';
import { changesOff } from '../home/place.ts';
import type { Slice } from '../slice.ts';
import { withEntryChanged, withEntryShown, withoutEntries } from './heldEntries.ts';
import {
  type BrowserRequest,
  browserEntry,
  CONVERSATION_ENTRY_ID,
  type ConversationPlace,
  crewmateEntry,
  type HeldEntry,
  pastCardEntry,
  type RecordView,
  recordEntry,
  taskOfEntry,
} from './heldEntry.ts';
import { isHeldEntry, type StackFields, shownEntry } from './stack.ts';

/** What the conversation's page had loaded, and whether it sat at its newest round. */
export interface ConversationVisit {
  readonly rounds: readonly ConversationRound[];
  readonly more: boolean;
  /** The home could not answer, and the page shows the rounds that the window holds. */
  readonly fallback: boolean;
  readonly atFoot: boolean;
  /** How far above its foot the page was, in pixels. */
  readonly fromFoot?: number;
}

export type TaskTab = RecordView | 'crewmate' | 'browser';

/** The entries that the window itself puts on the stack; panels' cards have a slice of their own. */
export interface HeldSlice {
  /** `openedFrom` is the entry that comes back when the record closes. */
  readonly openRecord: (taskId: string, openedFrom?: string) => void;
  /** Shows another tab of a task's card in its place. */
  readonly showTaskTab: (taskId: string, tab: TaskTab) => void;
  readonly openBrowserView: (taskId: string, from?: BrowserRequest) => void;
  readonly openCrewmateView: (taskId: string) => void;
  /** Takes a task's card off, whichever of its tabs it shows. */
  readonly closeTaskRecord: (taskId: string) => void;

  /** `openedFrom` is the entry that comes back when the card closes. */
  readonly openPastCard: (cardId: string, openedFrom?: string) => void;
  readonly closePastCard: (cardId: string) => void;

  /** Opens the conversation where it was, or at a round. */
  readonly openConversation: (at?: string) => void;
  readonly setConversationView: (view: string) => void;
  /** A new value asks the conversation's page to go to its newest round. */
  readonly conversationFoot: number;
  /** Shows the newest round wherever the conversation is open. */
  readonly showNewestRound: () => void;
  readonly closeConversation: () => void;
  /** Brings a live card forward, and opens one that is gone. */
  readonly openCardFromConversation: (cardId: string) => void;
  readonly keepConversationVisit: (visit: ConversationVisit) => void;
  readonly keptConversationVisit: () => ConversationVisit | undefined;

  /** Takes the shown entry off, where it is the window's own. */
  readonly closeRecord: () => void;
}

export interface HeldApi {
  readonly cards: Pick<SteerwrightApi['cards'], 'minimize'>;
}

export const heldSlice: Slice<HeldSlice, HeldApi> = ({ set, get, api }) => {
  let visit: ConversationVisit | undefined;

  const show = (entry: HeldEntry) =>
    set((state) => ({ ...withEntryShown(state, entry), focusRequest: state.focusRequest + 1 }));
  const close = (isGone: (entry: HeldEntry) => boolean) => set((state) => withoutEntries(state, isGone));
  const placeConversation = (place: ConversationPlace) =>
    set((state) =>
      withEntryChanged(state, 'conversation', CONVERSATION_ENTRY_ID, (entry) => ({
        ...entry,
        conversation: { ...entry.conversation, ...place },
      })),
    );

  return {
    openRecord: (taskId, openedFrom) =>
      show({ ...recordEntry(taskId), ...(openedFrom !== undefined && { openedFrom }) }),
    showTaskTab: (taskId, tab) => set((state) => withEntryShown(state, tabEntry(taskId, tab))),
    openBrowserView(taskId, from) {
      const entry = browserEntry(taskId, from);
      const open = get().records.find((other) => other.held === 'browser' && other.id === entry.id);
      show(from ? entry : (open ?? entry));
    },
    openCrewmateView: (taskId) => show(crewmateEntry(taskId)),
    closeTaskRecord: (taskId) => close((entry) => taskOfEntry(entry) === taskId),

    openPastCard: (cardId, openedFrom) => show(pastCardEntry(cardId, openedFrom)),
    closePastCard: (cardId) => close(({ id }) => id === pastCardEntry(cardId).id),

    openConversation(at) {
      const open = get().records.find(({ held }) => held === 'conversation');
      if (at !== undefined) visit = undefined;
      show(
        open && at === undefined
          ? open
          : { held: 'conversation', id: CONVERSATION_ENTRY_ID, conversation: at === undefined ? {} : { at } },
      );
    },
    setConversationView: (view) => placeConversation({ view }),
    conversationFoot: 0,
    showNewestRound() {
      visit = undefined;
      set((state) => ({
        ...withEntryChanged(state, 'conversation', CONVERSATION_ENTRY_ID, ({ conversation, ...entry }) => ({
          ...entry,
          conversation: conversation.opened === undefined ? {} : { opened: conversation.opened },
        })),
        conversationFoot: state.conversationFoot + 1,
      }));
    },
    closeConversation() {
      visit = undefined;
      close(({ held }) => held === 'conversation');
    },
    openCardFromConversation(cardId) {
      const { focusCard, openPastCard } = get();
      if (focusCard(cardId)) placeConversation({ opened: cardId });
      else openPastCard(cardId, CONVERSATION_ENTRY_ID);
    },
    keepConversationVisit(kept) {
      visit = kept;
    },
    keptConversationVisit: () => visit,

    closeRecord() {
      const state = get();
      const shown = shownEntry(state);
      if (!shown || !isHeldEntry(shown)) return;
      if (shown.held === 'conversation') {
        state.closeConversation();
        return;
      }
      close(({ id }) => id === shown.id);
      const request = shown.held === 'browser' ? waitingRequest(state, shown.from) : undefined;
      if (request === undefined || changesOff(state.thisMac)) return;
      api.cards.minimize(request, true).then(state.readCards).catch(ignored);
    },
  };
};

function tabEntry(taskId: string, tab: TaskTab): HeldEntry {
  if (tab === 'crewmate') return crewmateEntry(taskId);
  return tab === 'browser' ? browserEntry(taskId) : recordEntry(taskId, tab);
}

/**
 * The card that asked for a task's browser, while its author has yet to answer the reply under it: put aside, it comes
 * back with the answer.
 */
function waitingRequest({ cards }: StackFields, from: BrowserRequest | undefined): string | undefined {
  return cards.find(({ id, awaiting }) => id === from?.cardId && awaiting === 'answer')?.id;
}
