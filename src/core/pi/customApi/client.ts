/*
 * Turns one of the captain's connections into a provider for the runtime. All its models share a
 * single transport, which the constructor creates; provider() then prepares a sender for each
 * model and routes every request to it by model id. After close() the transport is shut and the
 * provider's key no longer resolves.
 */
import type { Api, Provider } from '@earendil-works/pi-ai';
import type { CustomApiInput } from '../../../shared/records/customApi.ts';
import { CustomApiError } from './customApiError.ts';
import { customModel } from './customModel.ts';
import { customApiSender } from './generate.ts';
import { transportOptions } from './modelCheck.ts';
import { type CustomApiTransport, createCustomApiTransport } from './transport.ts';

/** What the runtime holds in the place of a credential, which the transport alone knows. */
const AVAILABLE = { auth: { apiKey: 'kept-by-the-connection' }, source: 'connection availability' } as const;

/** A connection of the captain's own as the runtime knows providers, until it is closed. */
export class CustomApiClient {
  readonly #providerId: string;
  readonly #connection: CustomApiInput;
  readonly #transport: CustomApiTransport;
  #isClosed = false;

  constructor(providerId: string, connection: CustomApiInput) {
    this.#providerId = providerId;
    this.#connection = connection;
    this.#transport = createCustomApiTransport(transportOptions(connection, 'turn'));
  }

  close(): void {
    this.#isClosed = true;
    this.#transport.close();
  }

  async provider(): Promise<Provider> {
    const { label, protocol, models } = this.#connection;
    const transport = this.#transport;
    const served = models.map((model) => customModel(this.#providerId, this.#connection, model));
    // Every sender is ready before the provider is handed out, because a stream must be returned
    // at once and can't wait for a library to load.
    const roads = await Promise.all(
      models.map(async ({ id, cost, output, cacheRetention }) => {
        // Stated prices of zero still count as priced; only a missing cost makes the total
        // unknown.
        const isPriced = cost !== undefined;
        // Only a stated 0 leaves the bound to the server; a missing output gets the default bound
        // in customModel.
        const send = await customApiSender({ transport, protocol, isPriced, isUnbounded: output === 0 });
        return [id, { send, cacheRetention: cacheRetention ?? usualRetention(protocol) }] as const;
      }),
    );
    const byModel = new Map(roads);
    const stream: Provider<Api>['streamSimple'] = (model, context, options) => {
      const road = byModel.get(model.id);
      if (!road) throw new CustomApiError('closed');
      // Spread last, so the model's own retention wins over what the runtime asks for.
      return road.send(model, context, { ...options, cacheRetention: road.cacheRetention });
    };
    return {
      id: this.#providerId,
      name: label,
      auth: { apiKey: { name: label, resolve: async () => this.#availability() } },
      getModels: () => served,
      // Of the options given here, the signal alone is passed on.
      stream: (model, context, options) =>
        stream(model, context, options?.signal ? { signal: options.signal } : {}),
      streamSimple: stream,
    };
  }

  /**
   * Runs at each resolve, so a provider handed out earlier also notices close().
   */
  #availability() {
    if (this.#isClosed) throw new CustomApiError('closed');
    return AVAILABLE;
  }
}

/** Only Messages has a way to ask for it that every such server knows. */
function usualRetention(protocol: CustomApiInput['protocol']): 'none' | 'short' {
  return protocol === 'anthropic-messages' ? 'short' : 'none';
}
