import { z } from 'zod';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { confirmingSchema, type IntegrationConfirming } from '../integrationAsk.ts';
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

/** Google may ask about several calls of one action: each question brings along what the captain said yes to before. */
const agreedSchema = z.looseObject({ earlier: z.array(confirmingSchema).default([]) });

/** What one action works with. Each yes of the captain goes along with the very call that Google asked about, once. */
export function googleDesk(
  servers: Pick<GoogleServers, 'call'>,
  { confirmed, signal, save = cantSave }: DeskHost = {},
): GoogleDesk {
  const agreed = confirmed ? agreedIn(confirmed) : [];
  const unused = new Set(agreed);
  return {
    save,
    async ask(tool, input, schema) {
      const args = JSON.stringify(input);
      const yes = [...unused].find((one) => one.tool === tool.name && one.args === args);
      if (yes) unused.delete(yes);
      const answer = await servers.call(tool, input, { signal, confirmed: yes?.confirming });
      if ('confirming' in answer) {
        const { question, state } = answer.confirming;
        const earlier = agreed.filter((one) => one !== yes).map(({ confirming }) => confirming);
        const withEarlier = JSON.stringify({ ...z.looseObject({}).parse(jsonIn(state)), earlier });
        throw new Confirming({ question, state: earlier.length > 0 ? withEarlier : state });
      }
      if (answer.isError) throw new GoogleRefusal(answer.text);
      const read = schema.safeParse(answer.data ?? jsonIn(answer.text) ?? { text: answer.text });
      if (read.success) return read.data;
      const unread = `What Google answered to ${tool.name} can't be read.`;
      throw tool.changes ? new IntegrationOutcomeUnknown(unread) : new GoogleRefusal(unread);
    },
  };
}

/** Every question of the action that the captain said yes to, with the call that each was about. */
function agreedIn(confirmed: IntegrationConfirming) {
  const { earlier } = agreedSchema.safeParse(jsonIn(confirmed.state)).data ?? { earlier: [] };
  return [confirmed, ...earlier].map((confirming) => {
    const call = readConfirmState(confirming.state);
    if (call) return { tool: call.tool, args: call.args, confirming };
    throw new IntegrationRefusal("The confirmation no longer reads as Google's question; ask again.");
  });
}

function cantSave(): never {
  throw new IntegrationRefusal('Nothing can be saved here.');
}
