/*
 * Builds an `IntegrationsService` whose GitHub, MCP and Google bindings are scripted, over tasks
 * in a test record and a temporary folder. The bindings and the host of asks read the fields of
 * one `home` object whenever they are called, so a test can change an answer, a failure or the
 * connections after `start`. What the service does comes back in lists such as `sent`, `presented`
 * and `noted`. `allow` needs a started service, as it sets rules for the connections in that
 * service's view.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { integrationAskSchema } from '../../src/core/integrations/integrationAsk.ts';
import type { IntegrationAskHost } from '../../src/core/integrations/integrationAskStore.ts';
import type {
  IntegrationActionSpec,
  IntegrationAnswer,
  IntegrationBinding,
  IntegrationCaller,
} from '../../src/core/integrations/integrationBinding.ts';
import type { PanelIntegrationsReach } from '../../src/core/integrations/integrationCalls.ts';
import { IntegrationsService } from '../../src/core/integrations/integrationsService.ts';
import type { KeptWords } from '../../src/core/storage/outsideWordsStore.ts';
import type { IntegrationKind, IntegrationsView } from '../../src/shared/integrations/integrationsView.ts';
import { TestTasks } from './testTasks.ts';

const TEXT_INPUT = {
  type: 'object',
  properties: { text: { type: 'string' } },
  additionalProperties: false,
};
/**
 * One action that only reads and one that changes something, so that both effects can be tried on
 * every connection.
 */
const ACTIONS: readonly IntegrationActionSpec[] = [
  { name: 'read', effect: 'reads', description: 'Reads.', input: TEXT_INPUT },
  { name: 'write', effect: 'changes', description: 'Writes.', input: TEXT_INPUT },
];
export const TASK = { kind: 'task', taskId: 't' } as const;
export const READER = { kind: 'task', taskId: 'r' } as const;
export const STEERWRIGHT = { kind: 'steerwright' } as const;
/**
 * `home.reach` knows this key alone; under any other key a panel reaches nothing until a test
 * replaces `reach`.
 */
export const PANEL = { kind: 'panel', key: 'yours:tokyo' } as const;

/** Integrations of two kinds that do as a test says, over a real record of tasks. */
export function connectedHome(context: Pick<TestContext, 'after'>, servers = ['Notes', 'Mail']) {
  const folder = mkdtempSync(join(tmpdir(), 'integrations-'));
  context.after(() => rmSync(folder, { recursive: true }));
  const tasks = new TestTasks();
  tasks.file('t');
  tasks.file('r', { shape: { unsafe_data_reader: true } });
  const home = {
    folder,
    tasks,
    answer: async (): Promise<IntegrationAnswer> => ({ text: 'words' }),
    sent: [] as unknown[],
    presented: [] as { readonly caller: IntegrationCaller; readonly id: string }[],
    openCards: new Set<string>(),
    shownAgain: [] as string[],
    noted: [] as IntegrationCaller[],
    view: undefined as IntegrationsView | undefined,
    cardsFail: false,
    actions: ACTIONS,
    /** Whose account every connection is signed in to. */
    account: 'me@example.com',
    /** When every connection was made. */
    since: 0,
    /** Tells that a connection came or went. */
    changed: () => {},
    /** Every connection's event "new". A cursor is how many were told. */
    news: [] as string[],
    lookFails: false,
    /** The words that panels have read and that go in time. */
    readByPanel: undefined as KeptWords | undefined,
    /** What panels may reach, by their keys. */
    reach: (key: string): PanelIntegrationsReach | undefined =>
      key === PANEL.key ? { Notes: { actions: ['write'], events: [] } } : undefined,
    /** The ids of the connections that were removed. */
    gone: new Set<string>(),
    /** What a sign-in to Google does. */
    signIn: (async () => 'google-google') as NonNullable<IntegrationBinding['signIn']>,
    opened: [] as string[],
  };
  // Builds a binding with one connection for each name; `more` is spread last, so it can replace
  // any part. Ids join the kind and the lowercased name: "mcp" and "Notes" give "mcp-notes", which
  // is the form that `home.gone` takes.
  const binding = (kind: IntegrationKind, names: readonly string[], more: Partial<IntegrationBinding> = {}) =>
    ({
      kind,
      connections: () =>
        names
          .filter((name) => !home.gone.has(`${kind}-${name.toLowerCase()}`))
          .map((name) => ({
            ...{
              id: `${kind}-${name.toLowerCase()}`,
              name,
              health: 'ok',
              actions: home.actions,
              account: home.account,
              since: home.since,
            },
            events: [{ name: 'new', label: 'New', description: 'New ones.', every: 1 }],
          })),
      hasConnections: () => names.some((name) => !home.gone.has(`${kind}-${name.toLowerCase()}`)),
      addable: () => undefined,
      onChange(listener) {
        // The bindings share this one slot, so it holds the listener that was given last.
        home.changed = listener;
        return () => {};
      },
      check: async () => {},
      remove: async () => {},
      close: async () => {},
      // A first look has no cursor and gives no items, only the count so far. With two pieces of
      // news and the cursor "1", the second one is returned with the cursor "2". Item ids are the
      // first two characters of the summary, so summaries must differ there.
      look: async (_id, _event, cursor) => {
        if (home.lookFails) throw new Error('429');
        return {
          cursor: String(home.news.length),
          items: (cursor === undefined ? [] : home.news.slice(Number(cursor))).map((summary) => ({
            ...{ id: summary.slice(0, 2), summary, at: tasks.now },
          })),
        };
      },
      call: async (id, action, input, { confirmed }) => {
        // Noted before the answer, so a call that fails is listed too. The entry has a fourth part
        // only when the call was confirmed.
        home.sent.push([id, action, input, ...(confirmed ? [confirmed.state] : [])]);
        return home.answer();
      },
      ...more,
    }) satisfies IntegrationBinding as IntegrationBinding;
  const { delivery } = tasks.service;
  const asks: IntegrationAskHost & { now(): number } = {
    tasks: {
      keep(taskId, ask) {
        // The kind is added for the store of write asks only; the caller gets its ask back as it
        // was.
        delivery.keepWriteAsk(taskId, { ...ask, kind: 'integration' });
        return ask;
      },
      // Nothing kept passes as undefined, while a kept ask of another shape makes the parse throw.
      take: (taskId, askId) => integrationAskSchema.optional().parse(delivery.takeWriteAsk(taskId, askId)),
      // The record of write asks also holds a status and a request id, so an answered call is
      // given 200 and null; other outcomes go in unchanged.
      record: (taskId, askId, outcome) =>
        delivery.recordWriteAskOutcome(
          taskId,
          askId,
          outcome.kind === 'answered' ? { ...outcome, status: 200, requestId: null } : outcome,
        ),
    },
    // Cards are numbered by how many were presented, from "card-1". A failure is thrown before
    // anything is noted or opened.
    present(caller, { id }) {
      if (home.cardsFail) throw new Error('The disk is full.');
      const card = `card-${home.presented.push({ caller, id })}`;
      home.openCards.add(card);
      return card;
    },
    // A test closes a card by deleting it from `openCards`; the result is then false and nothing
    // is noted.
    showOpenCard(card) {
      if (home.openCards.has(card)) home.shownAgain.push(card);
      return home.openCards.has(card);
    },
    end() {},
    now: () => tasks.now,
  };
  // Each call makes a new service over the same folder and tasks, so a test can start again on
  // what an earlier one kept.
  const start = (holds = asks) =>
    new IntegrationsService({
      ...{ folder, tasks: tasks.service, now: () => tasks.now },
      asks: holds,
      bindings: [
        binding('github', ['GitHub']),
        binding('mcp', servers, { fence: 'mcp-data', add: async () => '' }),
        binding('google', ['Google'], {
          fence: 'google-data',
          keptDays: 30,
          hasNotice: true,
          // Wrapped instead of passed on, so that a `home.signIn` replaced after the start is the
          // one that runs.
          signIn: (signal, how) => home.signIn(signal, how),
        }),
      ],
      panelReach: (key) => home.reach(key),
      openSignInPage: async (url) => void home.opened.push(url),
      savedWords: {
        noteRead: (caller) => void home.noted.push(caller),
        readByPanel: () => home.readByPanel,
        deleting: undefined,
        onDeleting: () => () => {},
        deleteNow: async () => ({ conversations: 0, waiting: 0 }),
      },
      push: (view) => {
        home.view = view;
      },
    });
  const allow = (service: IntegrationsService) => {
    for (const { id } of service.view().integrations) {
      // Goes by the fixed `ACTIONS`, not by `home.actions`: actions that a test puts there under
      // other names get no rule here.
      for (const { name } of ACTIONS) service.setRule(id, name, true);
    }
  };
  // Extends `home` itself. A copy would cut the test off, as the closures above go on reading the
  // first object.
  return Object.assign(home, { start, allow });
}
