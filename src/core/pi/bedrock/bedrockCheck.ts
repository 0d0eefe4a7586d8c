import {
  type BedrockRuntimeClient,
  InvokeModelWithResponseStreamCommand,
} from '@aws-sdk/client-bedrock-runtime';
import {
  BedrockProfileError,
  bedrockConnectionFailure,
  bedrockProfileFailure,
  refusesBedrockKey,
} from './bedrockFailure.ts';

const AT_ONCE = 6;

const QUESTION = JSON.stringify({
  anthropic_version: 'bedrock-2023-05-31',
  max_tokens: 1,
  messages: [{ role: 'user', content: 'Hi' }],
});

/**
 * The first name of each model that answers, asked with the smallest request there is. Rejects with what would fail every
 * request, as a key that is refused.
 */
export async function answeringBedrockModels(
  client: Pick<BedrockRuntimeClient, 'send'>,
  models: readonly (readonly string[])[],
  signal: AbortSignal,
): Promise<readonly string[]> {
  const firstName = async (names: readonly string[]) => {
    for (const name of names) if (await answers(client, name, signal)) return name;
    return undefined;
  };
  const [first = [], ...others] = models;
  // What fails every request is learned from the first, before others follow.
  const found = [await firstName(first)];
  for (let place = 0; place < others.length; place += AT_ONCE) {
    found.push(...(await Promise.all(others.slice(place, place + AT_ONCE).map(firstName))));
  }
  return found.flatMap((name) => name ?? []);
}

async function answers(
  client: Pick<BedrockRuntimeClient, 'send'>,
  modelId: string,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const request = new InvokeModelWithResponseStreamCommand({
      modelId,
      contentType: 'application/json',
      accept: 'application/json',
      body: QUESTION,
    });
    const { body } = await client.send(request, { abortSignal: signal });
    for await (const _ of body ?? []) {
      // Read to its end, so that its connection is let go of.
    }
    return true;
  } catch (error) {
    const failsAll =
      signal.aborted ||
      error instanceof BedrockProfileError ||
      bedrockConnectionFailure(error) ||
      refusesBedrockKey(error);
    if (failsAll) throw error;
    // A model that is too busy is there.
    return bedrockProfileFailure(error)?.name === 'ThrottlingException';
  }
}
