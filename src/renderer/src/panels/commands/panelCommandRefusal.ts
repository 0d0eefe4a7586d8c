import {
  panelCommandCovered,
  panelCommandGone,
  panelCommandHidden,
  panelCommandNothingToShow,
  panelCommandRecording,
} from '../../../../shared/i18n/messages.ts';
import type { Layout } from '../../../../shared/records/layout.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import type { SaidOfRail } from '../rails/panelRail.ts';

export interface PanelCommandFacts {
  readonly panels: readonly SidePanel[];
  readonly layout: Pick<Layout, 'hiddenPanels'>;
  readonly saidOf: (panelId: string) => SaidOfRail | undefined;
  /** The command leads the keyboard into the panel, and a card has taken the rails' room. */
  readonly isCovered: boolean;
}

/** Why a command of a panel can't run now: in the panel's own words, where it says why it isn't there. */
export function panelCommandRefusal(
  { panels, layout, saidOf, isCovered }: PanelCommandFacts,
  panelId: string,
  recording: boolean,
): string | undefined {
  const panel = panels.find(({ id }) => id === panelId);
  if (!panel || panel.fault !== null) return panelCommandGone();
  const { title, source, decides } = panel;
  if (layout.hiddenPanels[panelId]) return panelCommandHidden({ title });
  const said = saidOf(panelId);
  if (source.get() === null || (decides && !said?.shown)) {
    return said?.why || panelCommandNothingToShow({ title });
  }
  if (recording) return panelCommandRecording();
  return isCovered ? panelCommandCovered() : undefined;
}
