import type { BrowserViewer } from '../core/actor.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../shared/ipc.ts';

/** Asks whoever answers the windows now, as the captain. */
export interface RequestDoor {
  dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>>;
}
