/*
 * Gives the steerwright one tool, which installs a plugin from a folder, a repository or a
 * package. A call first has to show evidence that passes as typed by the user in the current turn.
 * The installer then does the work and returns a text, sometimes with a card id. The text goes
 * back as the tool's answer, and a card is noted on the turn together with the task opened for it.
 */
import { z } from 'zod';
import type { PluginInstaller } from '../../plugins/pluginInstaller.ts';
import { PLUGIN_SOURCES } from '../../plugins/pluginSource.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { required } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { isTyped } from './appActor.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface PluginToolOwners {
  readonly homePlugins: Pick<PluginInstaller, 'install'>;
  readonly tasks: { readonly capture: Pick<TaskService['capture'], 'getAsk' | 'openCardTaskFor'> };
}

const parameters = z.object({
  from: z.enum(PLUGIN_SOURCES).describe('"path" is a folder, "git" a repository, "npm" a package.'),
  spec: z.string().describe("The folder's whole path, the repository's address or the package's name."),
  evidence: required('evidence').describe("The user's words that ask for it, as they wrote them."),
});

/** Adds panels and runbooks that others made. */
export function pluginTools({ homePlugins, tasks }: PluginToolOwners): readonly SteerwrightTool[] {
  const installPlugin = toolOfKind({
    kind: 'acts',
    name: 'install_plugin',
    label: 'Add a panel or a runbook',
    description:
      'Fetches a panel or a runbook that somebody else made, once the user asks for it and says where it is. One call is all: the app itself then asks them on a card, so show none of your own.',
    parameters,
    run: async ({ from: source, spec, evidence }, { turn, took, signal }: SteerwrightCall) => {
      // Stands ahead of the installer, so a call without typed words throws before anything is
      // fetched.
      if (!isTyped(evidence, turn, tasks.capture)) {
        throw new Error(
          'Nothing was added: that needs words that the user typed in this turn, and they typed no such words. Ask them to write what they want.',
        );
      }
      const { text, cardId } = await homePlugins.install({ source, spec }, signal);
      // An install without a card id notes nothing on the turn. With one, the card is noted even
      // where no task opens for it, and its work list is then empty.
      if (cardId !== undefined) {
        const task = tasks.capture.openCardTaskFor(cardId);
        took({ kind: 'card', ref: cardId, work: task ? [task.id] : [] });
      }
      return text;
    },
  });
  return [installPlugin];
}
