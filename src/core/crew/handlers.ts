import { handlers } from '../dispatcher/handlers.ts';
import type { HostOperations } from './operations.ts';

export interface CrewServices {
  readonly supervisor: { readonly members: { readonly operations: Pick<HostOperations, 'runTaskOp'> } };
}

export function crewHandlers({ supervisor }: CrewServices) {
  return handlers({
    async 'amx:task:run'(task, operation, review, context) {
      const press = { review: review ?? undefined, panel: context?.panel };
      const text = await supervisor.members.operations.runTaskOp(task, operation, press);
      return text === undefined ? { ok: true } : { ok: false, text };
    },
  });
}
