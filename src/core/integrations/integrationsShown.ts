import { INTEGRATION_KIND_NAMES, type IntegrationRow } from '../../shared/integrations/integrationsView.ts';
import { fenceOutside } from '../common/fenceOutside.ts';
import type { IntegrationActionSpec, IntegrationEventSpec } from './integrationBinding.ts';
import type { PanelReach } from './integrationCalls.ts';
import type { ConnectedRow } from './integrationRows.ts';

/** A row as Settings and windows see it. */
export function rowView(
  { binding, connection, name, settings }: ConnectedRow,
  problem?: string,
): IntegrationRow {
  const { id, account, host, health, client, actions, events = [] } = connection;
  const matter = problem ?? connection.problem;
  return {
    id,
    kind: binding.kind,
    name,
    ...(account !== undefined && { account }),
    ...(host !== undefined && { host }),
    health,
    ...(matter !== undefined && { problem: matter }),
    paused: settings.paused,
    actions: actions.map(({ name: action, effect, unavailable }) => ({
      name: action,
      effect,
      enabled: !settings.off.has(action),
      rule: settings.always.has(action) ? 'always' : 'ask',
      ...(unavailable !== undefined && { unavailable }),
    })),
    events: events.map(eventView),
    ...(client && { client }),
  };
}

function eventView({
  name,
  label,
  every,
  filters = [],
}: IntegrationEventSpec): IntegrationRow['events'][number] {
  return {
    name,
    label,
    every,
    ...(filters.length > 0 && {
      filters: filters.map(({ name: filter, label: words, defaultValue }) => ({
        name: filter,
        label: words,
        ...(defaultValue !== undefined && { defaultValue }),
      })),
    }),
  };
}

/** What an agent or a panel is told of a row. */
export interface ShownTo {
  /** Whether an action runs without a click for this caller. */
  readonly runsAlways: (spec: IntegrationActionSpec) => boolean;
  /** Work that reads what strangers wrote isn't told whose account it is. */
  readonly withAccount: boolean;
  /** What a panel may reach; absent for callers that reach all. */
  readonly reach?: PanelReach | undefined;
  readonly now: number;
}

/** A row in brief. */
export function rowListed(
  { binding, connection, name, settings }: ConnectedRow,
  { withAccount }: Pick<ShownTo, 'withAccount'>,
) {
  return {
    name,
    kind: INTEGRATION_KIND_NAMES[binding.kind],
    ...(withAccount && connection.account !== undefined && { account: connection.account }),
    health: connection.health,
    paused: settings.paused,
  };
}

/** A row with all that a caller needs to use it. What its actions say of themselves stands between marks where somebody else worded it. */
export function rowShown(row: ConnectedRow, to: ShownTo) {
  const { binding, connection, settings } = row;
  const { reach } = to;
  const actions = connection.actions.filter(({ name }) => !reach || reach.actions.includes(name));
  const events = (connection.events ?? []).filter(({ name }) => !reach || reach.events.includes(name));
  const uses = actions.map(({ name, description, input }) => ({ name, description, input }));
  return {
    id: connection.id,
    ...rowListed(row, to),
    actions: actions.map((spec) => ({
      name: spec.name,
      effect: spec.effect,
      enabled: !settings.off.has(spec.name),
      rule: to.runsAlways(spec) ? 'always' : 'ask',
      ...(spec.unavailable !== undefined && { unavailable: spec.unavailable }),
    })),
    uses:
      binding.fence === undefined ? uses : fenceOutside(binding.fence, to.now, JSON.stringify(uses, null, 1)),
    events: events.map((spec) => {
      const { listen, ...event } = eventShown(connection.id, spec);
      return reach ? event : { ...event, listen };
    }),
  };
}

function eventShown(id: string, { name, label, description, every, filters = [] }: IntegrationEventSpec) {
  return {
    name,
    label,
    description,
    ...(filters.length > 0 && { filters }),
    looks: every === 1 ? 'every minute' : `every ${every} minutes`,
    listen: `schedule_prompt on_event "${id}/${name}": it runs as new ones arrive, their summaries at {{events}} in its prompt or after it`,
  };
}
