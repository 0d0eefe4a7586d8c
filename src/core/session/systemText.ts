import type { ServedInstructions, SessionSpec } from './contract.ts';

/** What a session says of itself to its model: its role's text, then what its owner serves with it now. */
export function systemText(
  { instructions }: Pick<SessionSpec, 'instructions'>,
  served: ServedInstructions | undefined = instructions.served,
): string {
  return [instructions.base, served?.text ?? ''].filter((text) => text !== '').join('\n\n');
}
