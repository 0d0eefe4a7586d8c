import { contractChange, listsChange } from '../../shared/contract/contractChanges.ts';
import { takesWork } from '../../shared/contract/gates.ts';
import type { Cleaned, DueWords } from '../../shared/link/outsideWords.ts';
import { DeviceOutOfReachError, type WorkDevices } from '../connection/workLink.ts';
import type { HomeDevices } from '../devices/homeDevices.ts';
import type { WorkComputers } from './workComputers.ts';

/** The conversation lies on a computer that can't be asked now: it follows once that is back in reach, or updated. */
export interface Later {
  readonly until: 'reach' | 'update';
  /** Its name. */
  readonly computer: string;
}

export interface PlacedWordsHost {
  readonly computers: Pick<WorkComputers, 'ask' | 'inReach'>;
  readonly work: Pick<WorkDevices, 'version'>;
  readonly devices: Pick<HomeDevices, 'list'>;
}

const OUTSIDE_WORDS = contractChange('outside-words');

/** Has the computer that runs a task take what is due out of what it keeps of the conversation. */
export async function cleanPlacedWords(
  { computers, work, devices }: PlacedWordsHost,
  deviceId: string,
  task: string,
  due: DueWords,
): Promise<Cleaned | Later> {
  const computer = devices.list().find(({ id }) => id === deviceId)?.name;
  // Its conversations went with it.
  if (computer === undefined) return 'gone';
  if (!computers.inReach(deviceId)) return { until: 'reach', computer };
  const { protocolVersion = '', changes } = work.version(deviceId) ?? {};
  if (!takesWork(protocolVersion) || !listsChange(changes, OUTSIDE_WORDS)) {
    return { until: 'update', computer };
  }
  try {
    return (await computers.ask(deviceId, 'amx:session:clean', { task, due })).cleaned;
  } catch (error) {
    if (error instanceof DeviceOutOfReachError) return { until: 'reach', computer };
    throw error;
  }
}
