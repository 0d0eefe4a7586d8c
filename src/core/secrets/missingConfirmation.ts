import { type Said, said } from '../../shared/i18n/said.ts';
import type { FreshAuthentication } from '../host.ts';

/** Why this computer can't ask the person now, with the command that lets it; nothing where it can. */
export async function missingConfirmation(
  authentication: FreshAuthentication | undefined,
): Promise<Said | undefined> {
  const command = authentication ? await authentication.missing() : '';
  if (command === undefined) return;
  return command === '' ? said('secretsCantConfirm') : said('secretsNoConfirmation', { command });
}
