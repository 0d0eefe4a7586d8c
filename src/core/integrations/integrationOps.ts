/*
 * Answers the list, show and call requests of a task's shell. Each request gets the integrations
 * of its own task from the service, and the result goes back as data, text or a refusal.
 */
import { isRecord } from '../../shared/common/isRecord.ts';
import type { ServesOps } from '../axi/taskChannel.ts';
import { IntegrationRefusal } from './integrationBinding.ts';
import type { IntegrationsService } from './integrationsService.ts';

/** What a task's shell can do with integrations. */
export function integrationOps(service: Pick<IntegrationsService, 'for'>): ServesOps {
  return async ({ op, input, task, signal }) => {
    const integrations = service.for({ kind: 'task', taskId: task });
    // A field that is missing or no string reads as empty, so a lookup gets a string whatever the
    // shell sent.
    const text = (field: string) => (typeof input[field] === 'string' ? input[field] : '');
    switch (op) {
      case 'integrations.list':
        return { data: { integrations: integrations.list() } };
      case 'integrations.show':
        try {
          const { uses, ...shown } = integrations.show(text('name'));
          // Uses in the form of a string travel as text beside the data; any other form stays
          // within the data.
          return typeof uses === 'string' ? { data: shown, text: uses } : { data: { ...shown, uses } };
        } catch (error) {
          if (error instanceof IntegrationRefusal) return { text: error.message, refused: 'refused' };
          throw error;
        }
      case 'integrations.call': {
        const { input: given = {} } = input;
        if (!isRecord(given)) return { text: 'The input of an action is a JSON object.', refused: 'invalid' };
        const reason = text('reason');
        // An empty reason is left out altogether, because spreading an empty string adds no field.
        const served = await integrations.call({
          ...{ integration: text('name'), action: text('action'), input: given, signal },
          ...(reason && { reason }),
        });
        return { text: served.text, ...(served.refused && { refused: served.refused }) };
      }
      default:
        return { text: 'That is not an integrations operation.', refused: 'invalid' };
    }
  };
}
