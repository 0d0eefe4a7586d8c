/*
 * Turns wishes about integrations into requests or, for adding one, into a card for the captain.
 * The entries share one view as their current value. Removal and settings accept an id or a name,
 * which rowOf resolves against that view, and send the id. Their trails rest on views too: removal
 * takes the name from the view before the change, while settings compare the views before and
 * after it.
 */
import { z } from 'zod';
import { addedServerSchema, integrationPatchSchema } from '../channels/integrations.ts';
import { parseUrl } from '../common/parseUrl.ts';
import {
  designCancel,
  integrationAddLine,
  integrationAddMcpLine,
  integrationAddTitle,
  integrationOpen,
} from '../i18n/messages.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationRow,
  type IntegrationsView,
  integrationKindSchema,
} from '../integrations/integrationsView.ts';
import { type ActionLine, type ActionOffer, actionLine } from './actionLine.ts';

const area = { area: 'integrations', current: 'amx:integrations:view' } as const;
const integration = z.string().min(1).describe('Its id or its name, as app_state lists them.');

/** The kinds of which a company runs a server of its own. */
const OWN_SERVER_KINDS: readonly string[] = ['gitlab', 'github-enterprise'];

export const integrationActions = {
  'integration-add': actionLine({
    ...area,
    tier: 'hands',
    line: 'Offers the captain to connect an outside service; only their own click does it. An MCP server takes "name" and "runs", its https address. "host" is for gitlab and github-enterprise.',
    change: 'amx:integrations:add',
    value: z.strictObject({
      kind: integrationKindSchema,
      host: z.string().min(1).optional(),
      ...addedServerSchema.partial().shape,
    }),
    // Both fields are optional in the schema because other kinds are offered without them. The
    // request itself carries only these two, never kind or host.
    toRequest({ name, runs }) {
      if (name === undefined || runs === undefined) throw new Error('Give the name and the address.');
      return [{ name, runs }];
    },
    readValue: ({ addable }) => addable.map(({ kind }) => kind),
    trailOf: ([{ name }]) => ({ name }),
    done: ({ name }) => `added ${name} to the integrations`,
    offer({ kind, host, name, runs }, { integrations }) {
      // This comes first, so a host given with any other kind, mcp included, is refused.
      if (host !== undefined && !OWN_SERVER_KINDS.includes(kind)) {
        throw new Error(`host is used only by the kinds ${OWN_SERVER_KINDS.join(' and ')}.`);
      }
      if (kind !== 'mcp') {
        // gitlab alone arrives with the item "gitlab"; with a host, signIn is "gitlab:" followed
        // by that host. The host also replaces the kind's name in the title.
        const arrival = host === undefined ? { item: kind } : { signIn: `${kind}:${host}` };
        return offerOf(kind, host ?? INTEGRATION_KIND_NAMES[kind], integrationAddLine(), arrival);
      }
      if (name === undefined || runs === undefined || !isHttpsAddress(runs)) {
        throw new Error('An MCP server is offered by its "name" and, as "runs", its https address.');
      }
      // Names are compared exactly, across rows of all kinds. rowOf takes the first row of a name,
      // so a second one could be reached only by its id.
      if (integrations.some((row) => row.name === name)) throw new Error(`${name} is already added.`);
      // Both parts are encoded because they sit in a query: the name R&D goes in as R%26D, and an
      // & inside the address doesn't end "runs" early.
      const item = `mcp?name=${encodeURIComponent(name)}&runs=${encodeURIComponent(runs)}`;
      return offerOf(kind, name, integrationAddMcpLine({ address: runs }), { item });
    },
  }),

  'integration-remove': actionLine({
    ...area,
    tier: 'own-words',
    line: "Removes an integration, with the app's sign-in to it.",
    change: 'amx:integrations:remove',
    value: z.strictObject({ integration }),
    toRequest: ({ integration: asked }, view) => [rowOf(view, asked).id],
    readValue: ({ integrations }) => integrations.map(({ name }) => name),
    // The row is gone after the removal, so its name has to come from the view before it.
    trailOf: ([id], _view, before) => ({ name: rowOf(before, id).name }),
    done: ({ name }) => `removed ${name} from the integrations`,
  }),

  'delete-outside': actionLine({
    ...area,
    tier: 'own-words',
    line: 'Deletes the words from outside, such as mails, that are saved in conversations and by panels, and the files that came with them. Whoever is at work loses them afterwards.',
    change: 'amx:integrations:delete-outside',
    value: z.strictObject({}),
    toRequest: () => [],
    readValue: ({ deleting }) => ({ underWay: deleting !== undefined }),
    trailOf: () => ({}),
    done: () => 'deleted the words from outside',
  }),

  'integration-settings': actionLine({
    ...area,
    tier: 'asked',
    line: 'Renames an integration, pauses it, or turns some of its actions on or off. Whether an action needs a click stays with the captain.',
    change: 'amx:integrations:configure',
    value: z.strictObject({ integration, ...integrationPatchSchema.shape }),
    // The field that picks the row is taken out, so that the rest is the patch alone.
    toRequest: ({ integration: asked, ...patch }, view) => [rowOf(view, asked).id, patch],
    readValue: integrationsBrief,
    // Both rows are found by id, since the name may be what changed. When nothing differs there
    // are no words, and so no trail.
    trailOf([id], now, before) {
      const words = changeWords(rowOf(before, id), rowOf(now, id));
      return words.length === 0 ? undefined : { id, words: words.join('; ') };
    },
    targetOf: ({ id }) => id,
    done: ({ words }) => words,
  }),

  'integration-check': actionLine({
    ...area,
    tier: 'asked',
    line: 'Asks the services of a kind now how they are.',
    change: 'amx:integrations:check',
    value: z.strictObject({ kind: integrationKindSchema }),
    toRequest: ({ kind }) => [kind],
    readValue: ({ integrations }) => integrations.map(({ kind, name, health }) => ({ kind, name, health })),
    trailOf: ([kind]) => ({ kind }),
    done: ({ kind }) => `checked ${INTEGRATION_KIND_NAMES[kind]}`,
  }),

  'inbox-link': actionLine({
    ...area,
    tier: 'asked',
    line: "Turns on the inbox, through which the captain's own programs leave notes.",
    change: 'amx:integrations:sign-in',
    value: z.strictObject({}),
    toRequest: () => ['inbox'],
    readValue: ({ integrations }) => ({ on: integrations.some(({ kind }) => kind === 'inbox') }),
    // The request sends "inbox", which is a kind, so a row counts if its id or its kind matches.
    // Without such a row the trail is undefined.
    trailOf: ([what], now) => {
      const row = now.integrations.find(({ id, kind }) => id === what || kind === what);
      return row && { name: row.name };
    },
    done: ({ name }) => `connected ${name}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/** All rows as the steerwright is told of them. */
export function integrationsBrief({ integrations }: IntegrationsView) {
  // Actions are told by what is off: with "send" on and "delete" off, only "delete" is listed, and
  // an empty list means that none is off.
  return integrations.map(({ id, kind, name, account, health, paused, actions }) => ({
    ...{ id, kind, name, health, paused },
    ...(account !== undefined && { account }),
    actionsOff: actions.filter(({ enabled }) => !enabled).map((action) => action.name),
  }));
}

function offerOf(
  kind: string,
  name: string,
  paragraph: string,
  arrival: { readonly item: string } | { readonly signIn: string },
): ActionOffer {
  return {
    cardId: `app-integration-add-${kind}`,
    title: integrationAddTitle({ name }),
    paragraphs: [paragraph],
    label: integrationOpen(),
    decline: designCancel(),
    arrival: { section: 'integrations', ...arrival },
  };
}

function rowOf({ integrations }: IntegrationsView, asked: string): IntegrationRow {
  // Ids are tried over all rows before any name, so a row that is named like another's id can't be
  // taken for it.
  const row = integrations.find(({ id }) => id === asked) ?? integrations.find(({ name }) => name === asked);
  if (row) return row;
  const names = integrations.map(({ name }) => name).join(', ') || 'none';
  throw new Error(`No integration "${asked}". Connected: ${names}.`);
}

/**
 * Mail, renamed to Post and paused, gives "Mail renamed to Post" and "Post paused": what follows
 * the rename uses the new name.
 */
function changeWords(was: IntegrationRow, now: IntegrationRow): readonly string[] {
  // An action that was not there before yields undefined, which equals neither true nor false. So
  // only actions in both rows whose switch flipped are reported, not new ones.
  const turned = now.actions.filter(
    ({ name, enabled }) => was.actions.find((action) => action.name === name)?.enabled === !enabled,
  );
  return [
    ...(was.name === now.name ? [] : [`${was.name} renamed to ${now.name}`]),
    ...(was.paused === now.paused ? [] : [`${now.name} ${now.paused ? 'paused' : 'goes on'}`]),
    ...turned.map(({ name, enabled }) => `${name} of ${now.name} ${enabled ? 'on' : 'off'}`),
  ];
}

/**
 * When parseUrl gives no result, `?.` yields undefined and the answer is false. The protocol is
 * compared with its colon, as URLs carry it.
 */
function isHttpsAddress(runs: string): boolean {
  return parseUrl(runs)?.protocol === 'https:';
}
