import type { PanelCommandId } from '../../../../shared/keyboard/commands.ts';
import type { KeyBinding } from '../../../../shared/records/keymap.ts';
import { createPanelSource } from '../host/panelSource.ts';

/** A command that a panel brings, as the window's keys and command search run it. */
export interface OfferedPanelCommand {
  readonly id: PanelCommandId;
  readonly label: () => string;
  readonly otherWords?: () => string;
  readonly keys: readonly KeyBinding[];
  /** Why it can't run now. */
  readonly refusal: (recording: boolean) => string | undefined;
  readonly run: () => void;
}

const offered = createPanelSource<readonly OfferedPanelCommand[]>([]);

/** The commands of the panels that are there now. The panels come after the window, which knows of none until then. */
export const panelCommands = {
  list: (): readonly OfferedPanelCommand[] => offered.source.get() ?? [],
  get: (id: string): OfferedPanelCommand | undefined =>
    panelCommands.list().find((command) => command.id === id),
  subscribe: offered.source.subscribe,
  offer: offered.set,
};
