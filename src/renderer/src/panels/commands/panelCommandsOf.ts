/*
 * Turns the panels' own lists of commands into one flat list, in the order of the panels and then
 * of their declarations.
 */
import { type PanelCommandId, panelCommandId } from '../../../../shared/keyboard/commands.ts';
import type { SidePanel } from '../host/pluginManifest.ts';

/** A command that a panel declares. */
export interface DeclaredPanelCommand {
  readonly id: PanelCommandId;
  readonly panel: SidePanel;
  readonly name: string;
  readonly title: string;
  readonly words?: string | undefined;
  readonly suggestedKey?: string;
  readonly takesKeyboard?: boolean | undefined;
  /** Its panel is one of the app's own. */
  readonly isOwn: boolean;
}

/**
 * The id is made from the panel and the name, so `go` of a clock and `go` of a mail panel stay two
 * commands.
 */
export function panelCommandsOf(panels: readonly SidePanel[]): readonly DeclaredPanelCommand[] {
  return panels.flatMap((panel) =>
    panel.commands.map(({ suggestedKey, ...command }) => ({
      ...command,
      id: panelCommandId(panel.id, command.name),
      panel,
      isOwn: panel.frame.source === 'app',
      ...(suggestedKey !== undefined && { suggestedKey }),
    })),
  );
}
