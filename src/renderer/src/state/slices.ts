import { appearanceSlice } from './appearanceSlice.ts';
import { browserSlice } from './browserSlice.ts';
import { cardActions } from './cards/cardSliceActions.ts';
import { cardReplies } from './cards/cardSliceReply.ts';
import { cardThreads } from './cards/cardSliceThreads.ts';
import { pointingSlice } from './cards/pointingSlice.ts';
import { viewerSlice } from './cards/viewerSlice.ts';
import { composerSlice } from './composer/composerSlice.ts';
import { crewmateSlice } from './crewmateSlice.ts';
import { boardSlice } from './home/boardSlice.ts';
import { conversationSlice } from './home/conversationSlice.ts';
import { firstRunSlice } from './home/firstRunSlice.ts';
import { homeSlice } from './home/homeSlice.ts';
import { screenSlice } from './home/screenSlice.ts';
import { joinSlices } from './joinSlices.ts';
import { keysSlice } from './keys/keysSlice.ts';
import { lastTurnSlice } from './lastTurnSlice.ts';
import { layoutSlice } from './layoutSlice.ts';
import { peekSlice } from './peekSlice.ts';
import { projectFocusSlice } from './projectFocusSlice.ts';
import { heldSlice } from './stack/heldSlice.ts';
import { panelCardSlice } from './stack/panelCardSlice.ts';
import { stackSlice } from './stack/stackSlice.ts';
import { updateSlice } from './updateSlice.ts';

/** Everything that the window's store is made of. A new slice is one line here. */
export const SLICES = joinSlices({
  appearanceSlice,
  boardSlice,
  browserSlice,
  cardActions,
  cardReplies,
  cardThreads,
  composerSlice,
  conversationSlice,
  crewmateSlice,
  firstRunSlice,
  heldSlice,
  homeSlice,
  keysSlice,
  lastTurnSlice,
  layoutSlice,
  panelCardSlice,
  peekSlice,
  pointingSlice,
  projectFocusSlice,
  screenSlice,
  stackSlice,
  updateSlice,
  viewerSlice,
});
