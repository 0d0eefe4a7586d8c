import type { CommandPart } from '../axi/createAxi.ts';
import { integrationOps } from './integrationOps.ts';
import type { IntegrationsService } from './integrationsService.ts';

export interface StartedIntegrations {
  readonly integrations: IntegrationsService;
  readonly commandsServe: (part: CommandPart) => void;
}

/** Lets tasks' shells reach the services. */
export function startIntegrations({ integrations, commandsServe }: StartedIntegrations): void {
  commandsServe(() => ({ integrations: integrationOps(integrations) }));
  integrations.moveKeys();
}
