/*
 * Turns what a form holds into a connection that can be checked or saved, and keeps it in memory
 * under a random id. `prepare` resolves the host, sorts its addresses into a mode, gathers the
 * approvals still needed and lets `inputOf` merge in saved secrets. Only when no step fails and
 * nothing is left to approve does it store a draft and answer its id. `CustomConnections` then
 * reads the draft by that id, writes check proofs back with `set`, and deletes it once saved.
 */
import { randomUUID } from 'node:crypto';
import { isIP } from 'node:net';
import type {
  CustomApiDraft,
  CustomApiInput,
  CustomApiMode,
  PreparedConnection,
} from '../../../shared/records/customApi.ts';
import { addressKind } from '../../common/addressKind.ts';
import type { Resolver } from '../../common/checkedLookup.ts';
import { CustomApiError } from '../../pi/customApi/customApiError.ts';
import { admitsException, classifyCustomApiAddresses } from '../../pi/customApi/destination.ts';
import { transportOptions } from '../../pi/customApi/modelCheck.ts';
import { createCustomApiTransport } from '../../pi/customApi/transport.ts';
import type { SavedConnection } from './savedConnection.ts';

/** More than anybody has open at once; older ones are forgotten, with their keys. */
const MOST_DRAFTS = 8;

export interface Draft {
  readonly connection: SavedConnection;
  readonly replaces?: string | undefined;
}

/** Connections that a form has open: none is an account yet, and nothing is offered of them. */
export class Drafts {
  readonly #drafts = new Map<string, Draft>();
  readonly #resolve: Resolver;

  constructor(resolve: Resolver) {
    this.#resolve = resolve;
  }

  get(draftId: string): Draft | undefined {
    return this.#drafts.get(draftId);
  }

  set(draftId: string, draft: Draft): void {
    this.#drafts.set(draftId, draft);
    // A Map keeps insertion order, and setting a key it already has doesn't move it. So the first
    // key is the draft added longest ago, even if a check has just written to it; adding a ninth
    // drops that one.
    const [oldest] = this.#drafts.keys();
    if (oldest !== undefined && this.#drafts.size > MOST_DRAFTS) this.#drafts.delete(oldest);
  }

  delete(draftId: string): void {
    this.#drafts.delete(draftId);
  }

  /** Reads where the address leads. Nothing is sent there, and the draft has no id while something is to be approved. */
  async prepare(draft: CustomApiDraft, saved?: SavedConnection): Promise<PreparedConnection> {
    const url = URL.parse(draft.baseUrl);
    if (!url) return { addresses: [], needs: [], failure: 'destination' };
    // A URL keeps the brackets of an IPv6 host, which `isIP` doesn't accept: `[::1]` becomes
    // `::1`.
    const host = url.hostname.replace(/^\[|\]$/g, '');
    // A failed lookup counts as no addresses, so it is answered as 'unreachable' instead of being
    // thrown.
    const found = isIP(host) ? [host] : await this.#resolve(host).catch(() => []);
    const addresses = found.map((address) => ({ address, kind: addressKind(address) }));
    const told = { destination: url.origin, addresses, needs: [] };
    if (found.length === 0) return { ...told, failure: 'unreachable' };
    const network = classifyCustomApiAddresses(found);
    if (!network && !admitsException(found)) return { ...told, failure: 'destination' };
    const mode: CustomApiMode = network ?? 'public';
    // With no network recognised, an `http:` address and neither approval given, both 'exception'
    // and 'http' are needed. In mode 'local', plain http needs no approval.
    const needs = [
      ...(network || draft.exception ? [] : (['exception'] as const)),
      ...(url.protocol === 'https:' || mode === 'local' || draft.httpApproved ? [] : (['http'] as const)),
    ];
    try {
      const input = inputOf(draft, mode, saved?.input);
      // Opened only to be closed: options that the transport refuses become a `failure` here, even
      // while approvals are outstanding.
      createCustomApiTransport(transportOptions(input, 'check')).close();
      if (needs.length > 0) return { ...told, mode, needs };
      const draftId = randomUUID();
      // An edit approves nothing of what the connection file says by now.
      const definition = draft.file === undefined ? saved?.definition : draft.definition;
      // Proofs come along from the saved connection, but `held` doesn't, so an edited connection
      // starts out free.
      const connection = { input, proofs: saved?.proofs ?? {}, ...(definition && { definition }) };
      this.set(draftId, { connection, replaces: draft.replaces });
      return { ...told, mode, draftId };
    } catch (error) {
      return {
        ...told,
        mode,
        needs,
        failure: error instanceof CustomApiError ? error.category : 'malformed',
      };
    }
  }
}

/** What is saved and secret goes along only to the server that it was approved for. */
function inputOf(
  { credential, headers, replaces: _, definition: _approved, exception, ...draft }: CustomApiDraft,
  mode: CustomApiMode,
  saved: CustomApiInput | undefined,
): CustomApiInput {
  const kept =
    saved && URL.parse(saved.baseUrl)?.origin === URL.parse(draft.baseUrl)?.origin ? saved : undefined;
  const keptCredential = credential.kind === 'saved' ? kept?.credential : credential;
  if (!keptCredential) throw new CustomApiError('key-needed');
  const file = draft.file ?? saved?.file;
  return {
    ...draft,
    models: [...new Map(draft.models.map((model) => [model.id, model])).values()],
    mode,
    ...(file !== undefined && { file }),
    credential: keptCredential,
    ...(exception && mode === 'public' && { exception }),
    headers: headers.map(({ name, value, secret }) => {
      // A header without a value takes that of the saved header of the same name. An empty string
      // counts as a value.
      const known = value ?? kept?.headers.find((header) => header.name === name)?.value;
      if (known === undefined) throw new CustomApiError('key-needed');
      return { name, value: known, ...(secret && { secret }) };
    }),
  };
}
