/*
 * Keeps the offered commands of the panels in step with the plugin host and the saved keys. Each
 * pass gathers what the panels declare, works out their keys, and hands the result to two places:
 * `panelCommands` gets labels, keys, refusals and what to run, while `ambrovex.keyboard` gets only
 * ids and suggested keys. Running a command goes home first and then through `askPanel`.
 */
import { panelCommandOf } from '../../../../shared/i18n/messages.ts';
import { panelCommandKeys } from '../../../../shared/keyboard/keymap.ts';
import { ignored } from '../../common/ignored.ts';
import { shellStore } from '../../state/shell.ts';
import { askPanel } from '../frame/askPanel.ts';
import { pluginHost } from '../host/pluginHost.ts';
import { panelRail } from '../rails/panelRail.ts';
import { panelCommandRefusal } from './panelCommandRefusal.ts';
import { panelCommands } from './panelCommands.ts';
import { panelCommandsOf } from './panelCommandsOf.ts';

/** Offers the commands of the panels that are there to the window, and their keys to the program, for as long as the page lives. */
export function followPanelCommands(): void {
  const offer = () => {
    const declared = panelCommandsOf(pluginHost.sidePanels.list());
    const { savedKeys, keySystem } = shellStore.getState();
    const keys = panelCommandKeys(declared, savedKeys, keySystem);
    panelCommands.offer(
      declared.map(({ id, panel, name, title, words, takesKeyboard, isOwn }) => ({
        id,
        // Nobody takes a stranger's command for one of the window's.
        label: () => (isOwn ? title : panelCommandOf({ panel: panel.title, command: title })),
        ...(words !== undefined && { otherWords: () => words }),
        keys: keys.find(({ command }) => command === id)?.keys ?? [],
        // Reads the panels and the layout at each call, so the answer fits the moment of asking
        // and a change of layout needs no new offer.
        refusal: (recording) =>
          panelCommandRefusal(
            {
              panels: pluginHost.sidePanels.list(),
              layout: shellStore.getState().layout,
              saidOf: panelRail.get,
              isCovered: takesKeyboard === true && !panel.acts?.[name] && areRailsCovered(),
            },
            panel.id,
            recording,
          ),
        run() {
          shellStore.getState().setView('home');
          askPanel(panel.id, { name, takesKeyboard }, 'key');
        },
      })),
    );
    const offered = declared.map(({ id, suggestedKey }) => ({ id, ...(suggestedKey && { suggestedKey }) }));
    ambrovex.keyboard.offerPanelCommands(offered).catch(ignored);
  };
  pluginHost.subscribe(offer);
  shellStore.subscribe((now, before) => {
    if (now.savedKeys !== before.savedKeys) offer();
  });
  // Both subscriptions tell of later changes only, so the first list is offered by hand.
  offer();
}

function areRailsCovered(): boolean {
  // An attribute counts by being there: even an empty `data-rails-folded` gives '' and not
  // undefined.
  const { railsFolded, cardMaximized } = document.documentElement.dataset;
  return railsFolded !== undefined || cardMaximized !== undefined;
}
