/*
 * Gathers changes from the panel host, the heard snapshot, the bodies, the rails and the shell
 * store, and sends the home a fresh reading of all panels. A change only starts a timer; the
 * reading happens when it fires, so it holds the state of that moment. A reading equal to the last
 * one told is not sent.
 */
import { sameValue } from '../../../../shared/common/sameValue.ts';
import type { PanelMount } from '../../../../shared/panels/panelMounts.ts';
import { ignored } from '../../common/ignored.ts';
import { isView } from '../../state/home/place.ts';
import { shellStore } from '../../state/shell.ts';
import { panelBodies } from '../frame/panelBodies.ts';
import { pluginHost } from '../host/pluginHost.ts';
import { panelRail } from '../rails/panelRail.ts';
import { railFolds } from '../rails/railFolds.ts';
import { personalPanels } from './personalSnapshot.ts';
import { readPanelMounts } from './readPanelMounts.ts';

/** What changes together is told once. */
const GATHER_MS = 60;

/** Tells the home how panels stand in this window, now and after every change. Another computer's window keeps it to itself. */
export function tellPanelMounts(): void {
  let told: readonly PanelMount[] | undefined;
  let isGathering = false;
  const tell = () => {
    isGathering = false;
    const { layout, thisMac } = shellStore.getState();
    if (isView(thisMac)) return;
    const now = readPanelMounts({
      panels: pluginHost.sidePanels.list(),
      heard: personalPanels.get(),
      layout,
      bodyOf: panelBodies.get,
      saidOf: panelRail.get,
      // A panel with no element in the page counts as having room, since only a present hidden
      // attribute says otherwise.
      hasRoom: (id) =>
        document.querySelector(`[data-side-panel="${CSS.escape(id)}"]`)?.hasAttribute('hidden') !== true,
    });
    if (told && sameValue(told, now)) return;
    told = now;
    ambrovex.plugins.noteMounts([...now]).catch(ignored);
  };
  const change = () => {
    // Changes during a running wait don't extend it: with changes at 0, 20 and 50 ms, one reading
    // follows at about 60 ms.
    if (!isGathering) setTimeout(tell, GATHER_MS);
    isGathering = true;
  };
  for (const source of [pluginHost, personalPanels, panelBodies, panelRail, railFolds])
    source.subscribe(change);
  // The shell store holds more than this needs, so other changes in it start no reading.
  shellStore.subscribe((now, before) => {
    if (now.layout !== before.layout || now.thisMac !== before.thisMac) change();
  });
  change();
}
