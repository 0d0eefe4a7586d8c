import type {
  IntegrationActionSpec,
  IntegrationBinding,
  IntegrationConnection,
} from './integrationBinding.ts';
import { IntegrationRefusal } from './integrationBinding.ts';
import type { IntegrationSettings, IntegrationSettingsStore } from './integrationSettingsStore.ts';

/** One connection as the captain set it. */
export interface ConnectedRow {
  readonly binding: IntegrationBinding;
  readonly connection: IntegrationConnection;
  /** By which callers know it. */
  readonly name: string;
  readonly settings: IntegrationSettings;
}

/**
 * Agents read the names of actions as the app's own words, so a service can't word a sentence there. No request can carry
 * `__proto__`, by which the captain would turn an action off.
 */
const ACTION_NAME = /^(?!__proto__$)[\w./-]{1,128}$/;

/** Every connection of every kind, each under a name that no other shows. */
export class IntegrationRows {
  readonly #bindings: readonly IntegrationBinding[];
  readonly #settings: Pick<IntegrationSettingsStore, 'current'>;

  constructor(bindings: readonly IntegrationBinding[], settings: Pick<IntegrationSettingsStore, 'current'>) {
    this.#bindings = bindings;
    this.#settings = settings;
  }

  all(): readonly ConnectedRow[] {
    const settingsOf = this.#settings.current();
    const found = this.#bindings.flatMap((binding) =>
      binding.connections().map((connection) => ({
        binding,
        connection: {
          ...connection,
          actions: connection.actions.filter(({ name }) => ACTION_NAME.test(name)),
        },
        settings: ruledFor(connection, settingsOf(connection.id)),
      })),
    );
    const names = new Map<string, string>();
    const taken = new Set<string>();
    // What the captain named, also as they added it, keeps its name, whatever was connected since.
    for (const isNamed of [true, false]) {
      for (const { binding, connection, settings } of found) {
        if ((settings.name !== undefined || binding.add !== undefined) !== isNamed) continue;
        const name = freeName(settings.name ?? connection.name, taken);
        taken.add(name);
        names.set(connection.id, name);
      }
    }
    return found.map((row) => ({ ...row, name: names.get(row.connection.id) ?? row.connection.name }));
  }

  byId(id: string): ConnectedRow | undefined {
    return this.all().find(({ connection }) => connection.id === id);
  }

  named(name: string): ConnectedRow | undefined {
    return this.all().find((row) => row.name === name);
  }
}

/** What the captain always allows holds for the account that was signed in then, and for no more than the action did. */
function ruledFor(
  { account, actions }: IntegrationConnection,
  settings: IntegrationSettings,
): IntegrationSettings {
  const { always, reading } = settings;
  if (always.size === 0) return settings;
  const isOther = settings.account !== undefined && settings.account !== account;
  const doMore = actions.filter(({ name, effect }) => effect !== 'reads' && reading.has(name));
  const left = isOther ? new Set<string>() : always.difference(new Set(doMore.map(({ name }) => name)));
  return { ...settings, always: left };
}

/** The action, if it can run now. Throws the app's own refusal otherwise. */
export function runnableAction(
  { connection, name, settings }: ConnectedRow,
  action: string,
): IntegrationActionSpec {
  if (settings.paused) throw new IntegrationRefusal(`The captain paused ${name}, so nothing reaches it.`);
  const spec = connection.actions.find((one) => one.name === action);
  if (spec === undefined)
    throw new IntegrationRefusal(
      `${name} has no action ${JSON.stringify(action)}. Show ${name} to see those it has.`,
    );
  if (settings.off.has(action)) throw new IntegrationRefusal(`The captain turned ${action} of ${name} off.`);
  if (spec.unavailable !== undefined)
    throw new IntegrationRefusal(`${action} of ${name} can't run now: ${spec.unavailable}`);
  return spec;
}

function freeName(wanted: string, taken: ReadonlySet<string>): string {
  let name = wanted;
  for (let number = 2; taken.has(name); number += 1) name = `${wanted} ${number}`;
  return name;
}
