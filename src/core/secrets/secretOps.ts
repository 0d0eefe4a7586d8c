import type { ServesOps } from '../axi/taskChannel.ts';
import type { SecretsCatalog, SecretsCommand } from './contract.ts';

/** What a task's shell can do with secrets. No answer holds a value. */
export function secretOps(command: SecretsCommand, catalog: SecretsCatalog): ServesOps {
  return async ({ op, input, cwd }) => {
    const text = (field: string) => (typeof input[field] === 'string' ? input[field] : '');
    switch (op) {
      case 'secrets.list':
        return { data: { secrets: await catalog.list(), requests: await command.receipts() } };
      case 'secrets.show': {
        const secret = (await catalog.list()).find(({ ref }) => ref === text('ref'));
        return { data: secret ? { secret } : { unavailable: true } };
      }
      case 'secrets.check':
        return { data: await command.check({ ...input, cwd }) };
      case 'secrets.inject':
        return { data: await command.inject({ ...input, cwd }) };
      case 'secrets.ask':
        return { data: await command.askToKeep(input) };
      case 'secrets.bring':
        return { data: await command.bring(input, cwd) };
      case 'secrets.cancel': {
        const receipt = await command.cancel(text('id'));
        // A use that ended long ago may have had the name of what the captain is asked for now.
        const cancelled = await command.cancelAsk(text('id'));
        return { data: cancelled || !receipt ? { cancelled } : receipt };
      }
      default:
        return { text: 'That is not a secrets operation.', refused: 'invalid' };
    }
  };
}
