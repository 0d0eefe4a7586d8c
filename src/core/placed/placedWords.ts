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

/** Has computers that run tasks take what is due out of what they keep of the conversations. */
export class PlacedWords {
  readonly #host: PlacedWordsHost;

  constructor(host: PlacedWordsHost) {
    this.#host = host;
  }

  /** Why a computer can't be asked now; nothing where it can, or is gone with all that it kept. */
  later(deviceId: string): Later | undefined {
    const { computers, work } = this.#host;
    const computer = this.#nameOf(deviceId);
    if (computer === undefined) return undefined;
    if (!computers.inReach(deviceId)) return { until: 'reach', computer };
    const { protocolVersion = '', changes } = work.version(deviceId) ?? {};
    const isAble = takesWork(protocolVersion) && listsChange(changes, OUTSIDE_WORDS);
    return isAble ? undefined : { until: 'update', computer };
  }

  async clean(
    deviceId: string,
    task: string,
    due: DueWords,
    conversations: readonly string[],
  ): Promise<Cleaned | Later> {
    const computer = this.#nameOf(deviceId);
    if (computer === undefined) return 'gone';
    try {
      const order = { task, due, conversations };
      return (await this.#host.computers.ask(deviceId, 'amx:session:clean', order)).cleaned;
    } catch (error) {
      if (error instanceof DeviceOutOfReachError) return { until: 'reach', computer };
      throw error;
    }
  }

  #nameOf(deviceId: string): string | undefined {
    return this.#host.devices.list().find(({ id }) => id === deviceId)?.name;
  }
}
