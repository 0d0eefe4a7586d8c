import { forgesHostUnknown } from '../../shared/i18n/messages.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { HomeForges } from './homeForges.ts';

export function forgeHandlers(forges: Pick<HomeForges, 'accountForge' | 'kindOf'>) {
  return handlers({
    'amx:forges:projects': async (host) => {
      if (forges.kindOf(host) === undefined) throw new Error(forgesHostUnknown());
      const { projects, complete } = await forges.accountForge(host).listProjects();
      return { projects: [...projects], complete };
    },
  });
}
