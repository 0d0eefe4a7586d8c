/*
 * Makes each MCP server that the captain adds a row with actions, and keeps its saved line, its
 * keys and its live link in step. A new server is saved and entered in #servers only after it has
 * answered; a saved one gets its McpServer from #server when it is first needed. Its McpLink calls
 * back into #connect to open a connection and into #list to take over tools and resources, which
 * #save writes down. Keys leave the line for Secrets before the first connection, and openLineKeys
 * brings them back for each one. `isKept` guards the file: without it, a late answer from a
 * removed server would write its line again.
 */
import { isDeepStrictEqual } from 'node:util';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { oneLine } from '../../../shared/common/oneLine.ts';
import {
  integrationMcpAddressOpen,
  integrationMcpEvent,
  integrationMcpEventFilter,
  integrationMcpFailed,
  integrationMcpLater,
  integrationMcpServersUnreadable,
  integrationMcpSignInAgain,
  integrationMcpSignInNeeded,
  integrationMcpSignInRefused,
  integrationMcpUnreached,
  integrationNameTaken,
  integrationRemoved,
  integrationSignInNone,
} from '../../../shared/i18n/messages.ts';
import { INTEGRATION_KIND_NAMES } from '../../../shared/integrations/integrationsView.ts';
import { checkedFetch, type Reach, reachOf } from '../../common/checkedFetch.ts';
import { type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { Listeners } from '../../common/listeners.ts';
import { orAborted } from '../../common/orAborted.ts';
import { randomId } from '../../common/randomId.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { AgentPrograms } from '../../processes/agentPrograms.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import {
  type IntegrationActionSpec,
  type IntegrationAnswer,
  type IntegrationBinding,
  type IntegrationConnection,
  type IntegrationEventSpec,
  type IntegrationLook,
  IntegrationRefusal,
} from '../integrationBinding.ts';
import type { OpensSignInPage, RunsSignIn } from '../integrationSignIns.ts';
import { connectMcpAddress, type McpConnection, type McpHearing } from './mcpConnection.ts';
import { McpError } from './mcpFailure.ts';
import { forgetLineKeys, keepLineKeys, openLineKeys } from './mcpKeys.ts';
import { McpLink } from './mcpLink.ts';
import { tooMuchListed } from './mcpListLimit.ts';
import { connectMcpProgram, McpConnectError, McpProgram } from './mcpProgram.ts';
import { keysNamedIn, type McpRuns, readRuns, withoutKeysOf } from './mcpRuns.ts';
import { type McpSavedServer, type McpServerLine, McpServerStore } from './mcpServerStore.ts';
import { type MadeSignIn, McpSignIns, SIGN_IN_AGAIN } from './mcpSignIns.ts';

export interface McpIntegrationHost {
  /** The folder of the integrations' own files. */
  readonly folder: string;
  readonly keys: AppKeys;
  readonly programs: Pick<AgentPrograms, 'begin' | 'isClosing'>;
  readonly now: () => number;
  /**
   * Left out, #networkOf looks names up through the system.
   */
  readonly resolve?: Resolver;
}

/** One server with its line. */
interface McpServer {
  /**
   * Replaced as a whole by #save, so callbacks have to read it when they run and must not hold on
   * to an older one.
   */
  saved: McpSavedServer;
  /** It is on the record. */
  isKept: boolean;
  readonly link: McpLink;
  /** A sign-in that has yet to prove itself. */
  made?: MadeSignIn | undefined;
  /** What it was started with, whose keys it may quote. */
  opened?: McpRuns;
  /** How the server last refused whoever had no key that it takes. */
  refused?: Response;
}

const RESOURCE_CHANGED = 'resource-changed';
/** A longer name couldn't be told in a line. */
const TOOL_NAME_MAX = 128;
/** More is no list that anybody could choose from, and would slow down every look at the rows. */
const TOOLS_MAX_CHARACTERS = 1_000_000;
/**
 * Resources beyond this are cut off quietly, whereas a list of tools that is too long fails as a
 * whole.
 */
const RESOURCES_MAX = 200;

/** Any MCP server that the captain adds: a program of this computer, or an address. Each is one row. */
export class McpIntegration implements IntegrationBinding {
  readonly kind = 'mcp';
  readonly fence = 'mcp-data';
  readonly #host: McpIntegrationHost;
  readonly #store: McpServerStore;
  readonly #signIns: McpSignIns;
  /**
   * By id, and only those used or added since the launch; a saved line without an entry here is
   * normal.
   */
  readonly #servers = new Map<string, McpServer>();
  readonly #changes = new Listeners<[]>();
  /** The servers that are being added, by their names. */
  readonly #adding = new Map<string, { id?: string }>();
  /** What this run has put into Secrets. */
  readonly #ownKeys = new Set<string>();

  constructor(host: McpIntegrationHost) {
    this.#host = host;
    this.#store = new McpServerStore(host.folder);
    this.#signIns = new McpSignIns(host);
  }

  /**
   * Looks into #servers without going through #server, so listing the rows creates no links.
   */
  connections(): readonly IntegrationConnection[] {
    return this.#store.all().map((line) => connectionOf(line, this.#servers.get(line.id)?.link));
  }

  addable() {
    const { isUnreadable, path } = this.#store;
    return isUnreadable ? { problem: integrationMcpServersUnreadable({ file: path }) } : {};
  }

  /**
   * A file that can't be read may well hold servers, so it counts as having some.
   */
  hasConnections(): boolean {
    return this.#store.isUnreadable || this.#store.all().length > 0;
  }

  onChange(listener: () => void): () => void {
    return this.#changes.subscribe(listener);
  }

  /**
   * Reserves the name for as long as the add takes. The check and the reservation have no await
   * between them, so of two adds of one name at the same time the second is refused. readRuns
   * throws inside the try, so a line that can't be read frees the name again.
   */
  async add(
    typed: { readonly name: string; readonly runs: string },
    signIn?: RunsSignIn,
    signal?: AbortSignal,
  ): Promise<string> {
    const name = oneLine(typed.name);
    if (this.#adding.has(name)) throw new Error(integrationNameTaken({ name }));
    const place = {};
    this.#adding.set(name, place);
    try {
      return await this.#add({ name, line: readRuns(typed.runs), place }, signIn, signal);
    } finally {
      this.#adding.delete(name);
    }
  }

  /**
   * The order matters: the address is looked up before any key is kept, so a refused address has
   * nothing to take back, and the line is saved last. Whatever fails once the server exists undoes
   * its process, its sign-in and its keys.
   */
  async #add(
    { name, line, place }: { readonly name: string; readonly line: McpRuns; readonly place: { id?: string } },
    signIn: RunsSignIn | undefined,
    signal: AbortSignal | undefined,
  ): Promise<string> {
    const network = 'url' in line ? await this.#networkOf(name, line.url) : undefined;
    // Each ref is noted as loose the moment it is kept, so that moveKeys can clear it at the next
    // launch if this run ends midway. #ownKeys stops moveKeys from doing so while this run still
    // needs it.
    const runs = await keepLineKeys(this.#host.keys, { name, runs: line }, (ref) => {
      this.#ownKeys.add(ref);
      this.#store.noteLooseKey(ref);
    });
    // No await may come between choosing the id and writing it to `place`, where other adds look.
    // "My Notes" and "my-notes" are different names that both want mcp-my-notes, and could
    // otherwise both get it.
    const id = this.#freeId(name);
    place.id = id;
    const server = this.#serve(
      { id, name, runs, since: this.#host.now(), ...(network && { network }), resources: [], tools: [] },
      false,
    );
    try {
      // Reads server.saved when it runs, so the tools and resources that #list found by then are
      // part of the first write.
      const keep = () => {
        this.#store.save(server.saved);
        server.isKept = true;
        this.#servers.set(id, server);
      };
      // False means that the server asks for a sign-in; any other failure has been thrown already.
      // Then it depends on whether the caller allows one.
      if (await this.#reaches(server, signal)) keep();
      else if (signIn) await signIn((signal, opens) => this.#signIn(server, signal, opens, keep));
      else throw new Error(integrationMcpSignInNeeded({ name }));
    } catch (error) {
      // Not awaited, so a program that is slow to end doesn't hold up the error. The two steps
      // after it can't throw, which lets the first error reach the captain.
      void server.link.stop().catch(() => {});
      await settled('sign-in', this.#signIns.forget(id, name, network ?? 'public'));
      await settled('keys', this.#forgetKeys(keysNamedIn(runs)));
      throw error;
    }
    this.#changes.tell();
    return id;
  }

  async signIn(
    signal: AbortSignal,
    { again, opens }: { readonly again?: string; readonly opens: OpensSignInPage },
  ): Promise<string> {
    // Only a server that has a row can be signed in to here; a new one signs in as part of its
    // add.
    if (again === undefined) throw new Error(integrationSignInNone({ name: INTEGRATION_KIND_NAMES.mcp }));
    const server = this.#server(again);
    if (!('url' in server.saved.runs)) throw new Error(integrationSignInNone({ name: server.saved.name }));
    // How the server refuses says where its people sign in.
    if (!server.refused) await orAborted(server.link.check(), signal).catch(() => {});
    // The check's failure was swallowed together with an abort, so the abort has to be looked for
    // again.
    signal.throwIfAborted();
    await this.#signIn(server, signal, opens, () => {
      // #signIn has stored the keys by now. A removal in the meantime may have run before they
      // existed, so they are forgotten here once more.
      if (server.isKept) return;
      // The captain removed it while they signed in.
      const { name, network = 'public' } = server.saved;
      void settled('sign-in', this.#signIns.forget(again, name, network));
      throw new Error(integrationRemoved());
    });
    this.#changes.tell();
    return again;
  }

  async check(id: string): Promise<void> {
    // A line that is gone or can't be used is passed over, where #server would throw.
    const isReadable = this.#store.find(id) !== undefined;
    // What it fails with is the row's health.
    if (isReadable)
      await this.#server(id)
        .link.check()
        .catch(() => {});
  }

  async remove(id: string): Promise<void> {
    // Taken before the store drops it: the name, the network and the refs of its keys are needed
    // afterwards.
    const line = this.#store.all().find((one) => one.id === id);
    const running = this.#servers.get(id);
    this.#store.remove(id);
    if (running) {
      // Cleared before the link stops, so that a listing still on its way can't save the line
      // again through #save.
      running.isKept = false;
      this.#servers.delete(id);
      void running.link.stop().catch(() => {});
    }
    // The row goes at once, without waiting for Secrets or for the server to forget the sign-in.
    this.#changes.tell();
    const { name = id, server } = line ?? {};
    await settled('sign-in', this.#signIns.forget(id, name, server?.network ?? 'public'));
    if (server) await settled('keys', this.#forgetKeys(keysNamedIn(server.runs)));
  }

  async call(
    id: string,
    action: string,
    input: Readonly<Record<string, unknown>>,
    by: Parameters<IntegrationBinding['call']>[3],
  ): Promise<IntegrationAnswer> {
    const server = this.#server(id);
    // Searches the saved list anew on each call, since #save may have put another in its place.
    const toolNow = () => {
      const tool = server.saved.tools.find(({ name }) => name === action);
      if (tool) return tool;
      throw new IntegrationRefusal(`The server no longer has ${JSON.stringify(action)}. Nothing was sent.`);
    };
    // What the tool was when the call was made, against which mayRun compares the list as it is
    // later.
    const { reads } = toolNow();
    const { confirmed, signal } = by;
    // Goes along to the link as a last check. A tool that read when it was asked for and changes
    // things now is refused, because nobody agreed to a change; one that went from changing to
    // reading passes.
    const mayRun = () => {
      // The list may be older than the server.
      const now = toolNow();
      if (reads && !now.reads) {
        throw new IntegrationRefusal(
          `${action} changes things by now, so it has to be asked for anew. Nothing was sent.`,
        );
      }
    };
    const answer = await server.link
      .call({ tool: action, input, reads, confirmed, signal }, mayRun)
      .catch((error: unknown) => {
        throw withoutKeys(server, error);
      });
    // The server asks something back before it acts, so there is no answer to hand on yet.
    if ('confirming' in answer) return { text: '', confirming: answer.confirming };
    // A tool may quote the keys that its server was started with, as one that prints its
    // environment does.
    const text = server.opened ? withoutKeysOf(server.opened, answer.text) : answer.text;
    // An error that the tool itself reports is still an answer: its words are returned and marked,
    // not thrown.
    return { text, ...(answer.isError && { refused: 'refused' }) };
  }

  async look(
    id: string,
    _event: string,
    cursor: string | undefined,
    { uri }: Readonly<Record<string, string>>,
  ): Promise<IntegrationLook> {
    // An empty filter counts as none; passed on as it is, it would be taken for an address.
    return this.#server(id).link.look(cursor, uri || undefined);
  }

  async moveKeys(): Promise<void> {
    // An unreadable file shows no ids to go by, and the next step would then forget the sign-ins
    // of servers that are still in it.
    if (this.#store.isUnreadable) return;
    await this.#signIns.forgetAllBut(new Set(this.#store.all().map(({ id }) => id)));
    // An earlier run ended while it added a server, or found Secrets locked.
    await this.#forgetKeys(this.#store.looseKeys().filter((ref) => !this.#ownKeys.has(ref)));
  }

  async close(): Promise<void> {
    // Each failure is swallowed by itself, so one link that can't stop doesn't keep close from
    // waiting for the others.
    await Promise.all([...this.#servers.values()].map(({ link }) => link.stop().catch(() => {})));
  }

  /** What Secrets can't forget now waits for the next launch. */
  async #forgetKeys(refs: readonly string[]): Promise<void> {
    if (refs.length === 0) return;
    // False if even one key is left. All the refs then stay noted, and those already gone do no
    // harm next time, since forgetLineKeys asks only for what Secrets still lists.
    const areGone = await forgetLineKeys(this.#host.keys, refs);
    if (areGone) this.#store.dropLooseKeys(refs);
  }

  /**
   * Gives one McpServer, and so one link, per id. It awaits nothing, so two callers at once can't
   * make two.
   */
  #server(id: string): McpServer {
    const known = this.#servers.get(id);
    if (known) return known;
    const line = this.#store.all().find((one) => one.id === id);
    if (!line) throw new IntegrationRefusal(integrationRemoved());
    if (!line.server) throw new IntegrationRefusal(integrationMcpLater());
    const server = this.#serve(line.server, true);
    this.#servers.set(id, server);
    return server;
  }

  /**
   * The callbacks use `server` while it is still being built, so McpLink must not call any of them
   * from its constructor.
   */
  #serve(saved: McpSavedServer, isKept: boolean): McpServer {
    const server: McpServer = {
      saved,
      isKept,
      link: new McpLink({
        connect: (hearing, signal) =>
          this.#connect(server, hearing, signal).catch((error: unknown) => {
            throw withoutKeys(server, error);
          }),
        list: (connection) => this.#list(server, connection),
        resources: () => server.saved.resources.map(({ uri }) => uri),
        now: this.#host.now,
        // A server that is still being added, or was removed, has no row that could change.
        changed: () => {
          if (server.isKept) this.#changes.tell();
        },
      }),
    };
    return server;
  }

  async #connect(server: McpServer, hearing: McpHearing, signal: AbortSignal): Promise<McpConnection> {
    const { id, name, network = 'public', endsAtProbe = false } = server.saved;
    const runs = await openLineKeys(this.#host.keys, name, server.saved.runs);
    // Set before anything starts, so that a failed start also has its keys struck out of the
    // error.
    server.opened = runs;
    if ('command' in runs) {
      const start = () => new McpProgram(runs, `integration ${id}`, this.#host.programs);
      const found = await connectMcpProgram(start, { hearing, endsAtProbe, signal });
      // What this start showed is saved and handed to the next one.
      if (found.endsAtProbe !== endsAtProbe) this.#save(server, { endsAtProbe: found.endsAtProbe });
      return found.connection;
    }
    const kept = this.#signIns.for(id);
    const { resolve } = this.#host;
    // The reach is the one found when the server was added and isn't worked out anew, so a name
    // that leads elsewhere later doesn't change it.
    return connectMcpAddress(
      {
        ...runs,
        signal,
        fetch: checkedFetch({ reach: network, ...(resolve && { resolve }) }),
        signIn: {
          // A sign-in that is being proved goes before the stored one. Otherwise the proof would
          // be made with the old key and say nothing about the new.
          key: async () => server.made?.keys.access ?? kept.key(),
          renew: async (refused) => {
            server.refused = refused;
            // Frees the connection from a body that nobody reads. Status and headers stay readable
            // for the sign-in that may follow.
            await refused.body?.cancel();
            // Keys made a moment ago aren't renewed when they are refused: that is the result of
            // the proof, and #signIn turns it into words.
            if (server.made) throw new McpError('sign-in', SIGN_IN_AGAIN, { status: 401 });
            await kept.renew(refused);
          },
        },
      },
      hearing,
    );
  }

  async #list(server: McpServer, connection: McpConnection): Promise<void> {
    const names = new Set<string>();
    const tools = (await connection.tools()).flatMap(
      ({ name, description = '', inputSchema, annotations }) => {
        // A tool with an empty, overlong or many-lined name is dropped without failing the rest.
        // Of two with the same name the first stays, so that a call by name means one tool.
        const isUsable =
          name !== '' && name.length <= TOOL_NAME_MAX && oneLine(name) === name && !names.has(name);
        names.add(name);
        // Only an explicit true counts as reading. A tool that gives no hint is taken to change
        // things.
        return isUsable
          ? [{ name, description, input: inputSchema, reads: annotations?.readOnlyHint === true }]
          : [];
      },
    );
    // Measured over names, descriptions and schemas together. It throws before #save, so the
    // earlier list stays in force.
    if (JSON.stringify(tools).length > TOOLS_MAX_CHARACTERS) {
      throw tooMuchListed();
    }
    const resources = (await connection.resources()).slice(0, RESOURCES_MAX).map((uri) => ({ uri }));
    this.#save(server, { tools, resources });
  }

  #save(server: McpServer, what: Partial<McpSavedServer>): void {
    const saved: McpSavedServer = { ...server.saved, ...what };
    // A listing that brings nothing new neither writes the file nor wakes the listeners.
    if (isDeepStrictEqual(saved, server.saved)) return;
    server.saved = saved;
    // A server without a row changes in memory only; the keep of #add writes it later.
    if (!server.isKept) return;
    this.#store.save(saved);
    this.#changes.tell();
  }

  /** Whether the server lets the app in as it is; false where it asks for a sign-in. Throws in words for the captain. */
  async #reaches(
    { link, saved: { name, runs } }: McpServer,
    signal: AbortSignal | undefined,
  ): Promise<boolean> {
    try {
      await orAborted(link.check(), signal);
      return true;
    } catch (error) {
      // An abort comes first, or it would be told as a failure of the server.
      signal?.throwIfAborted();
      // Only an address can be signed in to. The same error from a program is told in words like
      // any other.
      const wantsSignIn = error instanceof McpError && error.kind === 'sign-in' && 'url' in runs;
      if (wantsSignIn) return false;
      throw new Error(wordsOf(name, error));
    }
  }

  /** Has the captain sign in, proves that once, and only then keeps it. */
  async #signIn(
    server: McpServer,
    signal: AbortSignal,
    opens: OpensSignInPage,
    keep: () => void,
  ): Promise<void> {
    const { id, name, runs, network = 'public' } = server.saved;
    const open = await openLineKeys(this.#host.keys, name, runs);
    if (!('url' in open)) return;
    // Headers are left out of the count, so only a key within the address itself makes it secret:
    // a line with one key in a header and none in the URL gives 0, hence false.
    const isSecretAddress = 'url' in runs && keysNamedIn({ url: runs.url, headers: {} }).length > 0;
    const target = { id, name, network, isSecretAddress, url: open.url, refused: server.refused };
    const made = await this.#signIns.make(target, signal, opens);
    // From here on #connect uses these keys, though they are stored nowhere yet.
    server.made = made;
    try {
      // Without this the check could rest on what the link knew before the sign-in.
      server.link.reset();
      await orAborted(server.link.check(), signal);
      // Comes after the check, so a sign-in that the server won't take is never stored in place of
      // an earlier one.
      await this.#signIns.keep(target, made, signal);
    } catch (error) {
      void this.#signIns.disown(made, network);
      if (signal.aborted) throw error;
      // A 403 counts as well: the server knows the account and still won't let it in.
      const isRefused = error instanceof McpError && (error.kind === 'sign-in' || error.status === 403);
      throw isRefused ? new Error(integrationMcpSignInRefused({ name })) : error;
    } finally {
      // Runs either way. After a success the stored sign-in takes over; after a failure the
      // earlier one does.
      server.made = undefined;
    }
    // Outside the try, so a failure here doesn't disown the sign-in a second time; signIn's own
    // callback cleans up after itself.
    keep();
  }

  /** Where the address leads decides how near its sign-in may lead. */
  async #networkOf(name: string, address: string): Promise<Reach> {
    const { resolve = resolveBySystem } = this.#host;
    const { hostname, protocol } = new URL(address);
    // A URL writes an IPv6 host in brackets, as in [::1], while the lookup wants ::1. A failed
    // lookup counts as no addresses.
    const addresses = await resolve(hostname.replace(/^\[|\]$/g, '')).catch(() => []);
    const network = reachOf(addresses);
    if (network === undefined) throw new Error(integrationMcpUnreached({ name }));
    // Plain http would carry keys openly across the internet, so it is accepted only for nearer
    // networks.
    if (network === 'public' && protocol === 'http:') throw new Error(integrationMcpAddressOpen());
    return network;
  }

  /**
   * "Café Notes!" loses its accent, turns into cafe-notes and gives mcp-cafe-notes; if that is
   * taken, mcp-cafe-notes-2. A name without any Latin letter or digit leaves nothing, and a random
   * id takes its place.
   */
  #freeId(name: string): string {
    const plain = name
      .normalize('NFKD')
      .toLowerCase()
      .replace(/\p{M}/gu, '')
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '');
    const wanted = `mcp-${plain || randomId(6)}`;
    // Ids of adds under way count too, as they aren't in the store yet. The caller's own place is
    // among them, still without an id.
    const taken = new Set([...this.#adding.values(), ...this.#store.all()].map(({ id }) => id));
    let id = wanted;
    for (let number = 2; taken.has(id); number += 1) id = `${wanted}-${number}`;
    return id;
  }
}

function connectionOf({ id, name, server }: McpServerLine, link: McpLink | undefined): IntegrationConnection {
  if (!server) return { id, name, health: 'unavailable', problem: integrationMcpLater(), actions: [] };
  // No link means that nothing has used the server since the launch, so there is no failure to
  // tell of.
  const { health, problem } = link ?? { health: 'ok' };
  return {
    ...{ id, name, health },
    ...(server.since !== undefined && { since: server.since }),
    ...(health === 'needs_reauth' && { problem: integrationMcpSignInAgain({ name }) }),
    ...(health === 'unavailable' && { problem: wordsOf(name, problem) }),
    actions: server.tools.map(
      ({ name: tool, description, input, reads }): IntegrationActionSpec => ({
        ...{ name: tool, description, input, effect: reads ? 'reads' : 'changes' },
      }),
    ),
    ...(server.resources.length > 0 && { events: [resourceChanged()] }),
  };
}

/**
 * The filter has to be called `uri`, because look reads it under that key.
 */
function resourceChanged(): IntegrationEventSpec {
  return {
    name: RESOURCE_CHANGED,
    label: integrationMcpEvent(),
    description: 'Something that the server offers to read has changed. The summary is its address.',
    every: 1,
    filters: [{ name: 'uri', label: integrationMcpEventFilter() }],
  };
}

/** Those who don't take a key quote it. */
function withoutKeys({ opened }: McpServer, error: unknown): unknown {
  // Changes the message in place instead of wrapping the error, so that its class, kind and status
  // survive for #reaches and #signIn to judge by.
  if (opened && error instanceof Error) error.message = withoutKeysOf(opened, error.message);
  return error;
}

/** In words for the captain. */
function wordsOf(name: string, error: unknown): string {
  const words = redactSecretWords(errorWords(error));
  // A McpConnectError already speaks in full sentences; other words need the server's name around
  // them.
  return error instanceof McpConnectError ? words : integrationMcpFailed({ name, words });
}

/** There is no row, whatever becomes of what belonged to it. */
async function settled(what: string, work: Promise<void>): Promise<void> {
  // Never rejects, so callers can await it while another error is on its way without losing that
  // one.
  await work.catch((error: unknown) => {
    console.error(`[integrations] The ${what} of an MCP server that is gone could not be forgotten:`, error);
  });
}
