/** Asks the other side. The signal ends only the wait for its answer. */
export type Ask = (channel: string, args: readonly unknown[], signal?: AbortSignal) => Promise<unknown>;

export interface WorkVersion {
  readonly app: string;
  readonly protocolVersion: string;
  readonly changes: readonly string[];
}

export interface WorkDeviceContact {
  readonly deviceId: string;
  readonly contact: 'in-reach' | 'gone';
}

/** The computers that run work, as the home reaches them. */
export interface WorkDevices {
  /**
   * Rejects with `DeviceOutOfReachError`, also when the line breaks before the answer: then the order may have arrived,
   * and the caller asks again with the same order id.
   */
  ask(deviceId: string, ...order: Parameters<Ask>): Promise<unknown>;
  inReach(deviceId: string): boolean;
  version(deviceId: string): WorkVersion | undefined;
  /** Answers the end of the listening. */
  onWorkDevice(listener: (contact: WorkDeviceContact) => void): () => void;
}

export interface HomeLinkState {
  readonly contact: 'reaching' | 'in-reach' | 'closed';
  /** The home's name, once it has said it. */
  readonly name?: string | undefined;
  readonly access?: 'full' | 'read' | undefined;
  /** The home took this device off its list, and won't answer again. */
  readonly removed: boolean;
  readonly heardAt?: number | undefined;
  readonly protocolVersion?: string | undefined;
  readonly changes?: readonly string[] | undefined;
  /** The home said that it closes, and wasn't merely lost. */
  readonly quit?: boolean | undefined;
}

/** The home, as a computer reaches it that runs work. */
export interface WorkHome {
  /** A request that is cut off, or made while the home is away, waits for it until the signal ends the wait. */
  invoke: Ask;
  answerOrders(answer: Ask): void;
  state(): HomeLinkState;
  onState(listener: (state: HomeLinkState) => void): () => void;
}

export class DeviceOutOfReachError extends Error {
  override readonly name = 'DeviceOutOfReachError';

  constructor(message = 'That computer is out of reach now.') {
    super(message);
  }
}
