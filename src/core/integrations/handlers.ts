/*
 * Ties channel names to the services that do the work and keeps no state of its own. What panels
 * ask goes to `panelIntegrations`, changes to the integrations themselves go to `integrations`,
 * and deleting saved words goes to `savedOutsideData`. Work that runs under `whilePersonAnswers`
 * is passed as a function, so it starts when that calls it and not before.
 */
import { handlers, OK } from '../dispatcher/handlers.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { IntegrationsService } from './integrationsService.ts';
import type { SavedOutsideData } from './outsideWords/savedOutsideData.ts';
import type { PanelIntegrations } from './panels/panelIntegrations.ts';

export interface IntegrationHandlers {
  readonly integrations: IntegrationsService;
  readonly panelIntegrations: PanelIntegrations;
  /**
   * Narrowed to the one method used here, so nothing else of it can be reached from a channel.
   */
  readonly savedOutsideData: Pick<SavedOutsideData, 'deleteNow'>;
}

export function integrationHandlers({
  integrations,
  panelIntegrations,
  savedOutsideData,
}: IntegrationHandlers) {
  // A missing second argument of `add` counts as `{ signIn: false }`: a sign-in has to be asked
  // for.
  return handlers({
    'amx:plugins:integration-call': (call) => panelIntegrations.call(call),
    'amx:plugins:integration-show': (look) => panelIntegrations.show(look),
    'amx:plugins:ask-again': (surface, integration, action) => ({
      asked: panelIntegrations.askAgain(surface, integration, action),
    }),
    'amx:integrations:view': () => integrations.view(),
    'amx:integrations:add': (server, { signIn } = { signIn: false }) =>
      whilePersonAnswers(() => integrations.add(server, signIn)),
    'amx:integrations:configure': (id, patch) => integrations.configure(id, patch),
    'amx:integrations:rule': (id, action, isAlways) => integrations.setRule(id, action, isAlways),
    'amx:integrations:check': (kind) => whilePersonAnswers(() => integrations.check(kind)),
    'amx:integrations:sign-in': (what, notice) => whilePersonAnswers(() => integrations.signIn(what, notice)),
    'amx:integrations:keep-client': (kind, file) => integrations.keepClient(kind, file),
    'amx:integrations:cancel-sign-in': () => {
      // Nothing is awaited, so OK says that the cancel was asked for.
      integrations.cancel();
      return OK;
    },
    'amx:integrations:open-sign-in-page': async () => {
      // Awaited, so that a failure to open the page rejects the call and isn't answered with OK.
      await integrations.signIns.openPage();
      return OK;
    },
    'amx:integrations:delete-outside': () => whilePersonAnswers(() => savedOutsideData.deleteNow()),
    'amx:integrations:remove': (id) => integrations.remove(id),
  });
}
