import { sameValue } from '../../../shared/common/sameValue.ts';
import type {
  CustomApiModel,
  CustomFileConnection,
  CustomFileDefinition,
} from '../../../shared/records/customApi.ts';
import type { SavedConnection } from './savedConnection.ts';

/**
 * A connection as its entry of the connection file has it now: the same one when that changes nothing. Names, prices and
 * limits are taken over. Where requests go and what goes along is for the person to approve, so any change of that holds
 * the connection; what can't be read changes nothing.
 */
export function followDefinition(
  connection: SavedConnection,
  entry: CustomFileConnection | undefined,
): SavedConnection {
  if (!entry) return hold(connection, 'missing');
  const { definition: now } = entry;
  const { definition: before } = connection;
  if (!now || !before) return connection;
  if (!sameValue(approvedOf(now), approvedOf(before))) return hold(connection, 'changed');
  const { held, input, ...rest } = connection;
  if (!held && sameValue(now, before)) return connection;
  const changed = new Map(
    now.models.map((model, place) => [model.id, changesOf(before.models[place], model)]),
  );
  return {
    ...rest,
    definition: now,
    input: {
      ...input,
      label: now.label === before.label ? input.label : now.label,
      models: input.models.map((model) => ({ ...model, ...changed.get(model.id) })),
    },
  };
}

function hold(connection: SavedConnection, held: 'changed' | 'missing'): SavedConnection {
  return connection.held === held ? connection : { ...connection, held };
}

function approvedOf({ baseUrl, protocol, headers, models }: CustomFileDefinition) {
  return { baseUrl, protocol, headers, models: models.map(({ id, input }) => ({ id, input })) };
}

/** Only what the file itself changed or no longer says: the person may have set the rest otherwise when they approved it. */
function changesOf(before: CustomApiModel | undefined, now: CustomApiModel): Partial<CustomApiModel> {
  const known: Readonly<Record<string, unknown>> = { ...before };
  const said: Readonly<Record<string, unknown>> = { ...now };
  const changed = Object.keys({ ...known, ...said }).filter((name) => !sameValue(known[name], said[name]));
  return Object.fromEntries(changed.map((name) => [name, said[name]]));
}
