import { createStore, type StoreApi } from 'zustand/vanilla';
import type { KeySystem } from '../../../shared/keyboard/chords.ts';
import type { ZwEventOf } from '../../../shared/records/event.ts';
import type { WindowStorage } from '../common/windowStorage.ts';
import { type AppearanceApi, type AppearanceSlice, appearanceSlice } from './appearanceSlice.ts';
import { mirrorCardAnswers, savedCardAnswers } from './cards/cardAnswers.ts';
import { type CardApi, type CardSlice, cardSlice } from './cards/cardSlice.ts';
import { type ComposerApi, type ComposerSlice, composerSlice } from './composer/composerSlice.ts';
import { type ConversationApi, type ConversationSlice, conversationSlice } from './home/conversationSlice.ts';
import { type FirstRunApi, type FirstRunSlice, firstRunSlice } from './home/firstRunSlice.ts';
import { type HomeApi, type HomeSlice, homeSlice } from './home/homeSlice.ts';
import { type OffersSection, type ScreenSlice, screenSlice } from './home/screenSlice.ts';
import { type KeysApi, type KeysSlice, keysSlice } from './keys/keysSlice.ts';
import { type LastTurnSlice, lastTurnSlice } from './lastTurnSlice.ts';
import type { SliceTools } from './slice.ts';
import { type HeldApi, type HeldSlice, heldSlice } from './stack/heldSlice.ts';
import { type PanelCardSlice, panelCardSlice } from './stack/panelCardSlice.ts';
import {
  HOLD_NOTHING,
  type HoldRule,
  type StackApi,
  type StackSlice,
  stackSlice,
} from './stack/stackSlice.ts';

/** Everything that a window's shell knows, with the operations on it. Each slice adds a line here and one below. */
export interface ShellState
  extends AppearanceSlice,
    CardSlice,
    ComposerSlice,
    ConversationSlice,
    FirstRunSlice,
    HeldSlice,
    HomeSlice,
    KeysSlice,
    LastTurnSlice,
    PanelCardSlice,
    ScreenSlice,
    StackSlice {}

/** What the slices ask of the page API. */
export type ShellApi = AppearanceApi &
  CardApi &
  ComposerApi &
  ConversationApi &
  FirstRunApi &
  HeldApi &
  HomeApi &
  KeysApi &
  StackApi;

export type ShellStore = StoreApi<ShellState>;

export interface ShellOptions {
  readonly api: ShellApi;
  readonly keySystem: KeySystem;
  readonly storage: WindowStorage;
  readonly now?: () => number;
  /** Which cards the project focus holds back. */
  readonly holdOf?: HoldRule;
  /** The sections that this window's Settings has; all that anyone asks for unless given. */
  readonly offersSection?: OffersSection;
  /** Hands the steerwright's character a motion. */
  readonly playEmote?: (emote: ZwEventOf<'steerwright_emote'>) => void;
}

export function createShellStore({
  api,
  keySystem,
  storage,
  now = Date.now,
  holdOf = HOLD_NOTHING,
  offersSection = () => true,
  playEmote = () => {},
}: ShellOptions): ShellStore {
  const store = createStore<ShellState>((set, get) => {
    const tools: SliceTools<ShellApi> = { set, get, api, now };
    return {
      ...appearanceSlice(tools),
      ...cardSlice(savedCardAnswers(storage))(tools),
      ...composerSlice(tools),
      ...conversationSlice(playEmote)(tools),
      ...firstRunSlice(tools),
      ...heldSlice(tools),
      ...homeSlice(tools),
      ...keysSlice(keySystem, storage)(tools),
      ...lastTurnSlice(tools),
      ...panelCardSlice(tools),
      ...screenSlice(offersSection)(tools),
      ...stackSlice(holdOf)(tools),
    };
  });
  store.subscribe((state, before) => mirrorCardAnswers(storage, state.cardAnswers, before.cardAnswers));
  return store;
}
