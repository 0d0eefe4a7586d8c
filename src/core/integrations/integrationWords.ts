import type { IntegrationsService } from './integrationsService.ts';

/** What an agent's tool reads: all that is connected or, by its name, one with what it can do. */
export function integrationWords(
  { list, show }: Pick<ReturnType<IntegrationsService['for']>, 'list' | 'show'>,
  name: string | undefined,
): string {
  if (name === undefined) {
    const rows = list();
    return rows.length === 0
      ? 'The user has connected no outside service. They do that in Settings, under Integrations.'
      : JSON.stringify(rows, null, 1);
  }
  const { uses, ...shown } = show(name);
  // Words from outside stand by themselves: within JSON nobody would find their marks again.
  return typeof uses === 'string'
    ? `${JSON.stringify(shown, null, 1)}\n${uses}`
    : JSON.stringify({ ...shown, uses }, null, 1);
}
