import { jsonIn } from '../../../shared/common/jsonIn.ts';
import type { IntegrationConfirming } from '../integrationAsk.ts';
import { IntegrationOutcomeUnknown, IntegrationRefusal } from '../integrationBinding.ts';
import { readConfirmState } from '../mcp/mcpQuestion.ts';
import { type GoogleDesk, GoogleRefusal } from './googleAction.ts';
import type { GoogleServers } from './googleServers.ts';

/** Google asks the captain before it acts. */
export class Confirming extends Error {
  readonly confirming: IntegrationConfirming;

  constructor(confirming: IntegrationConfirming) {
    super('Google asks the captain first.');
    this.confirming = confirming;
  }
}

interface DeskHost {
  readonly confirmed?: IntegrationConfirming | undefined;
  readonly signal?: AbortSignal | undefined;
  readonly save?: GoogleDesk['save'];
}

/** What one action works with. The captain's answer goes along with the very call that Google asked about, once. */
export function googleDesk(
  servers: Pick<GoogleServers, 'call'>,
  { confirmed, signal, save = cantSave }: DeskHost = {},
): GoogleDesk {
  const asked = confirmed && readConfirmState(confirmed.state);
  if (confirmed && !asked) {
    throw new IntegrationRefusal("The confirmation no longer reads as Google's question; ask again.");
  }
  let isAnswered = false;
  return {
    save,
    async ask(tool, input, schema) {
      const isAsked = !isAnswered && asked?.tool === tool.name && asked.args === JSON.stringify(input);
      isAnswered ||= isAsked;
      const answer = await servers.call(tool, input, { signal, ...(isAsked && { confirmed }) });
      if ('confirming' in answer) throw new Confirming(answer.confirming);
      if (answer.isError) throw new GoogleRefusal(answer.text);
      const read = schema.safeParse(answer.data ?? jsonIn(answer.text) ?? { text: answer.text });
      if (read.success) return read.data;
      const unread = `What Google answered to ${tool.name} can't be read.`;
      throw tool.changes ? new IntegrationOutcomeUnknown(unread) : new GoogleRefusal(unread);
    },
  };
}

function cantSave(): never {
  throw new IntegrationRefusal('Nothing can be saved here.');
}
