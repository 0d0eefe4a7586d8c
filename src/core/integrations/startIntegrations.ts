import type { CommandPart } from '../axi/createAxi.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import { integrationOps } from './integrationOps.ts';
import type { IntegrationsService } from './integrationsService.ts';
import type { PanelIntegrations } from './panels/panelIntegrations.ts';

export interface StartedIntegrations {
  readonly integrations: IntegrationsService;
  readonly panelIntegrations: PanelIntegrations;
  readonly personalExtensions: Pick<PersonalExtensions, 'followOutside' | 'outsideChanged'>;
  readonly ticker: SessionClock;
  readonly closing: AsyncDisposableStack;
  readonly commandsServe: (part: CommandPart) => void;
}

/** Lets tasks' shells and panels reach the services. */
export function startIntegrations(started: StartedIntegrations): void {
  const { integrations, panelIntegrations, personalExtensions, ticker, closing, commandsServe } = started;
  personalExtensions.followOutside((key) => panelIntegrations.statusOf(key));
  closing.defer(integrations.asks.onChange(() => personalExtensions.outsideChanged()));
  closing.defer(() => panelIntegrations.close());
  closing.defer(ticker.register('panel events', TICK_PERIOD_MS, (now) => panelIntegrations.pass(now)));
  commandsServe(() => ({ integrations: integrationOps(integrations) }));
  integrations.moveKeys();
}
