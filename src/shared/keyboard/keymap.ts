import { mapFields } from '../common/mapFields.ts';
import type { KeyBinding, SavedKeymap } from '../records/keymap.ts';
import { bindingProblem, keysClash } from './bindingRules.ts';
import { type KeySystem, sameChord } from './chords.ts';
import {
  type AnyCommandId,
  COMMAND_IDS,
  type CommandId,
  isCommandId,
  KEYBOARD_COMMANDS,
  type PanelCommandId,
} from './commands.ts';
import { presetKeys } from './presets.ts';
import { parseSuggestedKey } from './suggestedKey.ts';
import { sameKeys, systemKeys } from './systemKeys.ts';

/** The keys of every command; an empty list leaves a command without. */
export type Bindings = Readonly<Record<CommandId, readonly KeyBinding[]>>;

export interface CommandKeys<Id extends AnyCommandId = AnyCommandId> {
  readonly command: Id;
  readonly keys: readonly KeyBinding[];
}

/** The keys before anyone chose any, as a Mac presses them. */
export const DEFAULT_BINDINGS: Bindings = mapFields(KEYBOARD_COMMANDS, (command) =>
  presetKeys('legacy', command, 'mac'),
);

/**
 * The bindings to install for a saved keymap, as the system presses them: the person's own keys where they changed a
 * command, else the preset's, less those that a key of the person's own has taken.
 */
export function resolveBindings(saved: SavedKeymap, system: KeySystem): Bindings {
  const own = ownKeys(saved, system);
  return mapFields(KEYBOARD_COMMANDS, (command) => {
    const changed = saved.keys[command];
    if (changed) return systemKeys(changed, system);
    return presetKeys(saved.preset, command, system, saved.prefix).filter(
      (key) =>
        !own.some((taken) => taken.keys.some((other) => keysClash(key, command, other, taken.command))),
    );
  });
}

/** The preset's keys that commands the person left alone lost to a key of the person's own. */
export function droppedCatalogKeys(
  saved: SavedKeymap,
  installed: Bindings,
  system: KeySystem,
): readonly CommandKeys<CommandId>[] {
  return COMMAND_IDS.filter((command) => !saved.keys[command]).flatMap((command) => {
    const keys = presetKeys(saved.preset, command, system, saved.prefix).filter(
      (key) => !installed[command].some((kept) => sameKeys(kept, key)),
    );
    return keys.length === 0 ? [] : [{ command, keys }];
  });
}

/** The keys of the commands that panels offer: the person's own, else the one a panel suggests while it is free. */
export function panelCommandKeys(
  commands: readonly { readonly id: PanelCommandId; readonly suggestedKey?: string }[],
  saved: SavedKeymap,
  system: KeySystem,
): readonly CommandKeys<PanelCommandId>[] {
  const taken: CommandKeys[] = [
    ...Object.entries(resolveBindings(saved, system)).flatMap(([command, keys]) =>
      isCommandId(command) ? [{ command, keys }] : [],
    ),
    ...commands.flatMap(({ id }) => {
      const changed = saved.keys[id];
      return changed ? [{ command: id, keys: systemKeys(changed, system) }] : [];
    }),
  ];
  return commands.map(({ id, suggestedKey = '' }) => {
    const own = taken.find(({ command }) => command === id);
    if (own) return { command: id, keys: own.keys };
    const suggested = parseSuggestedKey(suggestedKey);
    const free = systemKeys(suggested ? [suggested] : [], system).filter(
      (key) =>
        !bindingProblem(key, id, undefined, system) &&
        !taken.some(({ command, keys }) => keys.some((other) => keysClash(key, id, other, command))),
    );
    taken.push({ command: id, keys: free });
    return { command: id, keys: free };
  });
}

export function withKeys(
  saved: SavedKeymap,
  command: AnyCommandId,
  keys: readonly KeyBinding[],
): SavedKeymap {
  return { ...saved, keys: { ...saved.keys, [command]: [...keys] } };
}

/** Why a changed keymap can't be saved. Only the commands whose keys changed are judged. */
export function keymapRefusal(
  changed: SavedKeymap,
  before: SavedKeymap,
  system: KeySystem,
): string | undefined {
  const { prefix } = changed;
  if (prefix && !(before.prefix && sameChord(prefix, before.prefix))) {
    const bare = !prefix.meta && !prefix.ctrl;
    const shortcut = { ...prefix, second: { key: 'a' }, ...(bare && { when: 'not-typing' as const }) };
    const problem = bindingProblem(shortcut, 'commands.search', undefined, system);
    if (problem !== undefined) return problem;
  }
  const own = ownKeys(changed, system);
  for (const { command, keys } of own) {
    const known = systemKeys(before.keys[command] ?? [], system);
    const others = own.filter((other) => other.command !== command);
    for (const key of keys) {
      const kept = known.some((old) => sameKeys(old, key) && old.when === key.when);
      const problem = kept ? undefined : bindingProblem(key, command, others, system);
      if (problem !== undefined) return problem;
    }
  }
  return undefined;
}

function ownKeys(saved: SavedKeymap, system: KeySystem): readonly CommandKeys[] {
  return Object.entries(saved.keys).flatMap(([id, keys]) =>
    isCommandId(id) || isPanelCommandId(id) ? [{ command: id, keys: systemKeys(keys, system) }] : [],
  );
}

function isPanelCommandId(id: string): id is PanelCommandId {
  return /^panel:[^:]+:/.test(id);
}
