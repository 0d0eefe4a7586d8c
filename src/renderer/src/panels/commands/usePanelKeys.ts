/*
 * Looks up what is offered for a panel's commands and gives the label of each one's first key;
 * commands without a key are left out, and no panel gives an empty record.
 */
import { useMemo, useSyncExternalStore } from 'react';
import { panelCommandId } from '../../../../shared/keyboard/commands.ts';
import { bindingLabel } from '../../../../shared/keyboard/keyWords.ts';
import { useShellStore } from '../../state/shell.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { panelCommands } from './panelCommands.ts';

/** The keys that a panel's commands have now, by their names in the panel. */
export function usePanelKeys(panel: SidePanel | undefined): Readonly<Record<string, string>> {
  const offered = useSyncExternalStore(panelCommands.subscribe, panelCommands.list);
  const system = useShellStore((state) => state.keySystem);
  // Compared as text, so callers that memoize on the result get the same object until a label
  // changes.
  const text = JSON.stringify(
    panel?.commands.flatMap(({ name }) => {
      const [first] = offered.find((command) => command.id === panelCommandId(panel.id, name))?.keys ?? [];
      return first ? [[name, bindingLabel(first, system)]] : [];
    }) ?? [],
  );
  return useMemo(() => Object.fromEntries(JSON.parse(text)), [text]);
}
