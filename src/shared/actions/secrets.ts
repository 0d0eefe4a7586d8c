/*
 * Describes two actions on secrets. The first has no change channel: it builds an offer card that
 * leads to a secret or to a page of Secrets. The second ends a standing permission to read. Both
 * work from the same current view, the first from its `entries`, the second from its `reads`.
 */
import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import {
  panelSettingsSecrets,
  settingsSecretsDevices,
  settingsSecretsHistory,
  settingsSecretsOfferLater,
  settingsSecretsOfferOpen,
  settingsSecretsOfferWhere,
  settingsSecretsOpen,
  settingsSecretsPageDevices,
  settingsSecretsPageHistory,
  settingsSecretsPagePermissions,
  settingsSecretsPermissions,
  settingsSecretsRecovery,
  settingsSecretsRecoveryLine,
} from '../i18n/messages.ts';
import { secretRefSchema } from '../records/secretUse.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/** What the window's Secrets has under its list, with what each is for. */
const PAGES = {
  history: [settingsSecretsHistory, settingsSecretsPageHistory],
  recovery: [settingsSecretsRecovery, settingsSecretsRecoveryLine],
  devices: [settingsSecretsDevices, settingsSecretsPageDevices],
  permissions: [settingsSecretsPermissions, settingsSecretsPagePermissions],
} as const;

export const secretActions = {
  'secrets-open': actionLine({
    area: 'secrets',
    tier: 'hands',
    line: 'Offers to open one secret, by its ref, or a page of Secrets. Whatever is to be replaced, forgotten, copied, exported or recovered, the captain does there by their own hand.',
    current: 'amx:secrets:view',
    value: z.strictObject({
      secret: secretRefSchema.optional(),
      page: z.enum(fieldNames(PAGES)).optional(),
    }),
    // Picks three fields of an entry by name, so whatever else the view may hold doesn't reach the
    // reader. `ref` is what this action accepts as `secret`.
    readValue: ({ availability, entries }) => ({
      availability,
      secrets: entries.map(({ ref, label, environment }) => ({ ref, label, place: environment })),
    }),
    done: () => 'opened Secrets',
    offer: ({ secret, page }, { entries }) => {
      const common = {
        label: settingsSecretsOfferOpen(),
        decline: settingsSecretsOfferLater(),
      };
      // A page wins when both a page and a secret are given, and the secret is then not looked up.
      if (page !== undefined) {
        // The messages are kept as functions in PAGES and called here, when the card is built. The
        // first gives the page's name, used in both title and place, the second what the page is
        // for.
        const [name, line] = PAGES[page];
        return {
          ...common,
          cardId: `app-secrets-page-${page}`,
          title: settingsSecretsOpen({ secret: name() }),
          paragraphs: [line(), settingsSecretsOfferWhere({ management: name() })],
          arrival: { section: 'secrets', item: page, fromHome: true },
        };
      }
      // With neither page nor secret given, `secret` is undefined and fits no entry, so the error
      // below covers an empty request too.
      const entry = entries.find(({ ref }) => ref === secret);
      if (!entry) throw new Error('No secret has that ref. Look with app_state.');
      return {
        ...common,
        cardId: `app-secrets-row-${entry.ref}`,
        title: settingsSecretsOpen({ secret: entry.label }),
        paragraphs: [settingsSecretsOfferWhere({ management: panelSettingsSecrets() })],
        arrival: { section: 'secrets', item: entry.ref, fromHome: true },
      };
    },
  }),

  'secret-end-read': actionLine({
    area: 'secrets',
    tier: 'own-words',
    line: 'Ends a permission to read something with secrets without a question, by its id. Whoever reads there next has to ask.',
    change: 'amx:secrets:action',
    fields: ['kind=end-read', 'id'],
    current: 'amx:secrets:view',
    value: z.strictObject({ id: z.string().min(1).max(128).describe('As app_state lists it.') }),
    toRequest: ({ id }) => [{ kind: 'end-read', id }],
    readValue: ({ reads }) =>
      reads.map(({ id, label, destination, expires }) => ({ id, label, destination, expires })),
    // Compares the permissions before and after. If the id is still among those left, nothing
    // ended and nothing is told. The label has to come from the earlier view, since the result no
    // longer lists it; an id that was in neither gives undefined as well.
    trailOf: ([action], { reads: left }, { reads }) => {
      // The check of `kind` also narrows the action's type, so that its `id` can be read.
      if (action.kind !== 'end-read' || left.some(({ id }) => id === action.id)) return undefined;
      const read = reads.find(({ id }) => id === action.id);
      return read && { label: read.label };
    },
    done: ({ label }) => `ended the permission to read ${label}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
