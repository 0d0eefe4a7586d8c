/*
 * Checks what a page wants to do with cards, then leaves the change to the shell store. A view the
 * panel doesn't have, or too much JSON, throws before the store is touched.
 */
import { utf8ByteLength } from '../../../../shared/common/utf8.ts';
import {
  PANEL_CARD_DATA_MAX_BYTES,
  PANEL_CARD_KEPT_MAX_BYTES,
} from '../../../../shared/panels/panelActions.ts';
import { shellStore } from '../../state/shell.ts';
import type { PanelActions } from './panelActionsOf.ts';
import { takePanelAsk } from './panelAsks.ts';
import type { PanelPage } from './panelPage.ts';

/** The cards that a panel puts up. They come to the front only on the captain's press. */
export function cardActions({ panel, card: own, isPressed }: PanelPage): PanelActions {
  return {
    async 'cards.emit'(card) {
      if (!panel.cardViews.includes(card.view))
        throw new Error(`"${card.view}" is no card view of this panel`);
      if (bytesOf(card.data) > PANEL_CARD_DATA_MAX_BYTES) {
        throw new Error(`cards.emit: a card takes at most ${PANEL_CARD_DATA_MAX_BYTES} bytes of JSON along`);
      }
      // `takePanelAsk` uses the ask up, so one ask brings one card forward and the next needs a
      // press. `own` is tested first so that a card's page doesn't spend the rail's ask.
      const inFront = (own === undefined && takePanelAsk(panel.id)) || (await isPressed());
      return shellStore.getState().emitPanelCard(panel.id, card, inFront);
    },
    'cards.close': ({ id }) => shellStore.getState().closePanelCard(panel.id, id),
    'card.keep'(kept) {
      if (own === undefined) throw new Error("only a card's own page keeps a place");
      if (bytesOf(kept) > PANEL_CARD_KEPT_MAX_BYTES) {
        throw new Error(`card.keep: a card keeps at most ${PANEL_CARD_KEPT_MAX_BYTES} bytes of JSON`);
      }
      shellStore.getState().keepPanelCard(panel.id, own, kept);
    },
  };
}

function bytesOf(value: unknown): number {
  // Counts UTF-8 bytes of the JSON: "é" is 4, two for the letter and two for its quotes.
  return value === undefined ? 0 : utf8ByteLength(JSON.stringify(value));
}
