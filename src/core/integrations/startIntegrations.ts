/*
 * Wires the already built services together at start, and puts what undoes the wiring on the
 * `closing` stack. Status questions about outside integrations go to the panels, changes in the
 * asks go back to the extensions, and the ticker drives panel passes and the dropping of old
 * notes.
 */
import type { CommandPart } from '../axi/createAxi.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import type { InboxNotes } from './inbox/inboxNotes.ts';
import { integrationOps } from './integrationOps.ts';
import type { IntegrationsService } from './integrationsService.ts';
import type { PanelIntegrations } from './panels/panelIntegrations.ts';

const NOTES_PERIOD_MS = 60 * 60_000;

export interface StartedIntegrations {
  readonly integrations: IntegrationsService;
  readonly inboxNotes: Pick<InboxNotes, 'dropOld'>;
  readonly panelIntegrations: PanelIntegrations;
  readonly personalExtensions: Pick<PersonalExtensions, 'followOutside' | 'outsideChanged'>;
  readonly ticker: SessionClock;
  readonly closing: AsyncDisposableStack;
  readonly commandsServe: (part: CommandPart) => void;
}

/** Lets tasks' shells and panels reach the services. */
export function startIntegrations(started: StartedIntegrations): void {
  const { integrations, inboxNotes, panelIntegrations, personalExtensions, ticker, closing, commandsServe } =
    started;
  personalExtensions.followOutside((key) => panelIntegrations.statusOf(key));
  closing.defer(integrations.asks.onChange(() => personalExtensions.outsideChanged()));
  // A disposal stack runs its callbacks last in, first out. So what the two ticker registrations
  // below gave back is called before the panels close, and the change listener above goes last.
  closing.defer(() => panelIntegrations.close());
  closing.defer(ticker.register('panel events', TICK_PERIOD_MS, (now) => panelIntegrations.pass(now)));
  closing.defer(ticker.register('inbox notes', NOTES_PERIOD_MS, () => inboxNotes.dropOld()));
  commandsServe(() => ({ integrations: integrationOps(integrations) }));
  integrations.moveKeys();
}
