import type { DeviceView } from './device.ts';
import { RUNS_ON_THIS_MAC } from './taskPolicies.ts';

/** The app chooses the computer at each start. */
export const AUTOMATIC_COMPUTER = 'automatic';

/** The devices that have come to run work, and not only to show the home. */
export function workComputers<Device extends Pick<DeviceView, 'kind' | 'runsWork'>>(
  devices: readonly Device[],
): readonly Device[] {
  return devices.filter(({ kind, runsWork }) => kind === 'work' || runsWork === true);
}

/** The id of the computer that the words mean: records keep that, never a name, which can change. Throws in a sentence. */
export function resolveWorkComputer(
  words: string,
  computers: readonly Pick<DeviceView, 'id' | 'name'>[],
): string {
  const asked = words.trim();
  const isKnown = [AUTOMATIC_COMPUTER, RUNS_ON_THIS_MAC].includes(asked);
  if (isKnown || computers.some(({ id }) => id === asked)) return asked;
  const named = computers.filter(({ name }) => name.toLowerCase() === asked.toLowerCase());
  const [only] = named;
  if (only === undefined) {
    throw new Error('No computer that runs work has that deviceId. Look with app_state.');
  }
  if (named.length === 1) return only.id;
  const each = named.map(({ id, name }) => `${name} (${id})`).join(', ');
  throw new Error(`More than one computer that runs work is named "${asked}". Use its deviceId: ${each}.`);
}
