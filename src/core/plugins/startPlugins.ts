/*
 * Wires the plugin installer into the running app: consent cards are handed to it, and each notice
 * from it refreshes the personal extensions.
 */
import type { CardActions } from '../cards/cardActions.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import { CONSENT_CARD } from './consentCard.ts';
import type { PluginInstaller } from './pluginInstaller.ts';

export interface StartedPlugins {
  readonly homePlugins: PluginInstaller;
  readonly cardActions: Pick<CardActions, 'serves'>;
  readonly personalExtensions: Pick<PersonalExtensions, 'refresh'>;
}

export function startPlugins({ homePlugins, cardActions, personalExtensions }: StartedPlugins): void {
  cardActions.serves(CONSENT_CARD, (card) => homePlugins.cardAgain(card));
  homePlugins.reconcile();
  homePlugins.subscribe(() => {
    // Nothing awaits this promise, so the catch keeps a failed refresh from becoming an unhandled
    // rejection.
    personalExtensions.refresh().catch((error: unknown) => {
      console.error('[plugins] An added panel could not be shown:', error);
    });
  });
}
