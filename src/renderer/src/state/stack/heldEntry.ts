import type { StoreValue } from '../../../../shared/panels/panelStore.ts';

/** Which browser of a task a card's press opened, and the card that asked for it. */
export interface BrowserRequest {
  readonly cardId: string;
  readonly session: string;
  readonly generation: number;
}

export interface ConversationPlace {
  /** What the page shows, such as "cards"; everything when left out. */
  readonly view?: string;
  /** The round that the page opens at. */
  readonly at?: string;
  /** The live card that it brought forward. */
  readonly opened?: string;
}

export interface PanelCard {
  readonly panel: string;
  /** The card's id within the panel. */
  readonly id: string;
  /** The panel's view that draws it. */
  readonly view?: string;
  readonly title?: string;
  readonly data?: StoreValue | undefined;
  /** How often the panel has revised it. */
  readonly revision: number;
  /** What the card remembers of itself while it is up. */
  readonly kept: StoreValue | undefined;
  /** The task that the captain's next message is about while the card is shown. */
  readonly aim: string | null;
}

/** The tabs of a task's card that are views of its record. */
export type RecordView = 'info' | 'cards' | 'activity';

interface OwnPlace {
  readonly width?: 'regular' | 'wide' | 'full';
  /** The entry that comes back when this one closes. */
  readonly openedFrom?: string;
}

/** What the window keeps on the card stack by itself, beside the home's cards. To add a kind, add its record here. */
export type HeldEntry = { readonly id: string } & OwnPlace &
  (
    | { readonly held: 'record'; readonly recordTaskId: string; readonly recordView: RecordView }
    | { readonly held: 'browser'; readonly browserTaskId: string; readonly from?: BrowserRequest }
    | { readonly held: 'crewmate'; readonly crewmateTaskId: string }
    | { readonly held: 'past-card'; readonly pastCardId: string }
    | { readonly held: 'conversation'; readonly conversation: ConversationPlace }
    | { readonly held: 'panel-card'; readonly panelCard: PanelCard }
  );

export type HeldKind = HeldEntry['held'];
export type HeldEntryOf<Kind extends HeldKind> = Extract<HeldEntry, { readonly held: Kind }>;

/* An entry's id begins with its kind and a colon, as no card's id does. */

export const CONVERSATION_ENTRY_ID = 'conversation:';

/** The tabs of a task's card take each other's place under one id. */
function taskCardId(taskId: string): string {
  return `task:${taskId}`;
}

export function recordEntry(taskId: string, view: RecordView = 'info'): HeldEntryOf<'record'> {
  return { held: 'record', id: taskCardId(taskId), recordTaskId: taskId, recordView: view };
}

export function browserEntry(taskId: string, from?: BrowserRequest): HeldEntryOf<'browser'> {
  const entry = { held: 'browser', id: taskCardId(taskId), browserTaskId: taskId, width: 'full' } as const;
  return from ? { ...entry, from } : entry;
}

export function crewmateEntry(taskId: string): HeldEntryOf<'crewmate'> {
  return { held: 'crewmate', id: taskCardId(taskId), crewmateTaskId: taskId, width: 'full' };
}

export function pastCardEntry(cardId: string, openedFrom?: string): HeldEntryOf<'past-card'> {
  const entry = { held: 'past-card', id: `past:${cardId}`, pastCardId: cardId } as const;
  return openedFrom === undefined ? entry : { ...entry, openedFrom };
}

export function panelCardEntryId(panel: string, id: string): string {
  return `panel:${encodeURIComponent(panel)}:${id}`;
}

/** The task that an entry is the card of: its record, its browser and its crewmate are tabs of one card. */
export function taskOfEntry(entry: HeldEntry): string | undefined {
  switch (entry.held) {
    case 'record':
      return entry.recordTaskId;
    case 'browser':
      return entry.browserTaskId;
    case 'crewmate':
      return entry.crewmateTaskId;
    default:
      return undefined;
  }
}
