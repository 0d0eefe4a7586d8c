import { fieldNames } from '../common/fieldNames.ts';
import type { InvokeChannel } from '../ipc.ts';
import type { ActionLine } from './actionLine.ts';

/** Every line, by area module. Each area adds one line here. */
const lines = {} as const satisfies Readonly<Record<string, ActionLine>>;

export type ActionName = keyof typeof lines;

/**
 * Every change of the person's settings and of the app's state that can be asked for in words. Settings, the phone,
 * the steerwright and panels all make it through its one line.
 */
export const ACTIONS: Readonly<Record<ActionName, ActionLine>> = lines;

export const ACTION_NAMES = fieldNames(lines);

export function isActionName(name: string): name is ActionName {
  return Object.hasOwn(lines, name);
}

/** The lines that a request carries out, in the catalog's order. */
export function actionsChangedBy(channel: InvokeChannel): readonly ActionName[] {
  return ACTION_NAMES.filter((name) => {
    const line: ActionLine = ACTIONS[name];
    return line.change === channel || line.channels?.includes(channel) === true;
  });
}
