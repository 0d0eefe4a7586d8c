/*
 * Turns the state of a Google connection into what the page says and which step it offers. The
 * cases are tested in order and the first that fits wins, from a refused client down to a missing
 * Drive. An empty result means that there is nothing special to say. Everything here is computed
 * from the arguments, with no state and no requests.
 */
import { formatDate, formatList } from '../../../../shared/i18n/language.ts';
import {
  settingsIntegrationsCalendar,
  settingsIntegrationsDocs,
  settingsIntegrationsDrive,
  settingsIntegrationsGmail,
  settingsIntegrationsGoogleCloud,
  settingsIntegrationsGoogleForAgents,
  settingsIntegrationsGoogleForAgentsLine,
  settingsIntegrationsGoogleNoDrive,
  settingsIntegrationsGoogleServiceOff,
  settingsIntegrationsGoogleServiceOffLine,
  settingsIntegrationsGoogleSetUpAgain,
  settingsIntegrationsGoogleStopped,
  settingsIntegrationsGoogleStops,
  settingsIntegrationsGoogleStopsLine,
  settingsIntegrationsSheets,
  settingsIntegrationsSignInAgain,
} from '../../../../shared/i18n/messages.ts';
import type { GoogleClient, GoogleService } from '../../../../shared/integrations/googleClient.ts';
import type { IntegrationRow } from '../../../../shared/integrations/integrationsView.ts';

/** What the person does next about their Google connection. */
export type GoogleNext =
  { readonly step: 'open'; readonly link: string } | { readonly step: 'sign-in-again' | 'set-up-again' };

/** How the connection stands where it doesn't simply work. */
export interface GoogleStanding {
  /**
   * Each part is optional on its own: a needed new sign-in, for instance, has a next step but
   * neither title nor line.
   */
  readonly title?: string;
  readonly line?: string;
  readonly next?: GoogleNext;
}

/**
 * Holds functions and not finished words, so each name is made when it is needed. The type asks
 * for an entry for every service, so a new one without a name doesn't compile.
 */
const SERVICE_NAMES: Readonly<Record<GoogleService, () => string>> = {
  gmail: settingsIntegrationsGmail,
  calendar: settingsIntegrationsCalendar,
  drive: settingsIntegrationsDrive,
  docs: settingsIntegrationsDocs,
  sheets: settingsIntegrationsSheets,
};

/**
 * The label for a step; the link of an 'open' step isn't needed for it.
 */
export function googleNextWords(step: GoogleNext['step']): string {
  if (step === 'open') return settingsIntegrationsGoogleCloud();
  return step === 'sign-in-again'
    ? settingsIntegrationsSignInAgain()
    : settingsIntegrationsGoogleSetUpAgain();
}

/** Whether there is a client to sign in with. */
export function hasGoogleClient(client: GoogleClient | undefined): boolean {
  // A run client is enough by itself, even beside a refusal. A kept one counts just as long as it
  // isn't refused, and no client at all gives false.
  return client?.runClient === true || (client?.kept === true && client.refused === undefined);
}

export function googleStanding({
  client,
  health,
}: Pick<IntegrationRow, 'client' | 'health'>): GoogleStanding {
  if (client === undefined) return {};
  // Comes before the health, because signing in again wouldn't help with a client that is refused.
  if (client.refused !== undefined) {
    return { title: settingsIntegrationsGoogleStopped(), next: { step: 'set-up-again' } };
  }
  if (health === 'needs_reauth') return { next: { step: 'sign-in-again' } };
  // Nothing else helps until Google is reached again.
  if (health === 'unavailable') return {};
  const { mcp, endsAt } = client;
  // Needs its own case before the general one below, as just this refusal lists services. With
  // gmail and drive off, the line names those two, joined in the way of the language.
  if (mcp?.refused === 'service') {
    const services = formatList(mcp.off.map((service) => SERVICE_NAMES[service]()));
    return {
      title: settingsIntegrationsGoogleServiceOff(),
      line: settingsIntegrationsGoogleServiceOffLine({ services }),
      next: { step: 'open', link: mcp.link },
    };
  }
  // Any other refusal ends here, again with the link that came with it.
  if (mcp) {
    return {
      title: settingsIntegrationsGoogleForAgents(),
      line: settingsIntegrationsGoogleForAgentsLine(),
      next: { step: 'open', link: mcp.link },
    };
  }
  // An end date is a warning about a connection that still works, so it yields to all the refusals
  // above.
  if (endsAt !== undefined) {
    return {
      title: settingsIntegrationsGoogleStops({ date: formatDate(endsAt, { dateStyle: 'medium' }) }),
      line: settingsIntegrationsGoogleStopsLine(),
      next: { step: 'set-up-again' },
    };
  }
  // Last, since the rest of the connection works: it has a line but no title, and another sign-in
  // is the offered step.
  return client.withoutDrive
    ? { line: settingsIntegrationsGoogleNoDrive(), next: { step: 'sign-in-again' } }
    : {};
}
