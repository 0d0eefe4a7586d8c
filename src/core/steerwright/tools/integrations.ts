/*
 * Lets the steerwright look at connected services and call their actions, both through one access
 * made for it when the tools are built. A look notes nothing; a call may end in a card, a change
 * or plain text, and the first two are noted for the message.
 */
import type { IntegrationsService } from '../../integrations/integrationsService.ts';
import { integrationWords } from '../../integrations/integrationWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { CALL_INTEGRATION_WORDS, INTEGRATIONS_WORDS } from '../../tools/integrationTools.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface IntegrationToolOwners {
  readonly integrations: Pick<IntegrationsService, 'for'>;
  readonly tasks: { readonly capture: Pick<TaskService['capture'], 'openCardTaskFor'> };
}

/** Reaches the outside services that the captain connected. */
export function integrationTools({ integrations, tasks }: IntegrationToolOwners): readonly SteerwrightTool[] {
  const own = integrations.for({ kind: 'steerwright' });
  return [
    toolOfKind({
      ...INTEGRATIONS_WORDS,
      kind: 'looks',
      run: async ({ name }) => integrationWords(own, name),
    }),
    toolOfKind({
      ...CALL_INTEGRATION_WORDS,
      kind: 'acts',
      run: async ({ name, action, input, reason }, { took, signal }: SteerwrightCall) => {
        const { text, card, effect } = await own.call({
          ...{ integration: name, action, signal },
          ...(input && { input }),
          ...(reason !== undefined && { reason }),
        });
        // A card comes before the effect, so a call that brought one is noted as a card, with its
        // task as work if one was opened. Otherwise a change gets a reference such as
        // "calendar/create", and a call with neither is not noted.
        if (card !== undefined) {
          const task = tasks.capture.openCardTaskFor(card);
          took({ kind: 'card', ref: card, work: task ? [task.id] : [] });
        } else if (effect === 'changes') took({ kind: 'record', ref: `${name}/${action}` });
        return text;
      },
    }),
  ];
}
