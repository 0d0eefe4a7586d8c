import { AGENT_MARK } from '../../core/processes/markedPrograms.ts';
import { CAPTAIN_COMMAND } from '../../shared/records/through.ts';
import type { DataFolderChoice } from '../launch/dataFolder.ts';

/** What an agent of the crew hears of the captain's own command. */
export const NOT_THE_CREWS = `${CAPTAIN_COMMAND} is the captain's own command, and this shell belongs to an agent of the crew: nothing was done.`;

/**
 * Whether an agent's shell asks the app that a person has open. The app knows its own agents; those that work here for
 * another home it doesn't. Whoever names a folder speaks with an app that was started for that.
 */
export function isAgentsShell(
  { kind }: Pick<DataFolderChoice, 'kind'>,
  env: Readonly<Record<string, string | undefined>>,
): boolean {
  return kind === 'own' && env[AGENT_MARK] !== undefined;
}
