import type { ActionActor } from '../../../shared/actions/actor.ts';
import type { CoreInvokeChannel } from '../../../shared/ipc.ts';

type Dispatch = (
  channel: CoreInvokeChannel,
  args: readonly unknown[],
  actor: ActionActor,
) => Promise<unknown>;

/**
 * The requests that windows ask of the core, for the steerwright and for panels: a setting has one way to be changed, whoever asks. The
 * dispatcher is built once all services are, and connects itself then.
 */
export class AppRequests {
  #dispatch: Dispatch | undefined;

  connect(dispatch: Dispatch): void {
    this.#dispatch = dispatch;
  }

  async ask(channel: CoreInvokeChannel, args: readonly unknown[], actor: ActionActor): Promise<unknown> {
    if (this.#dispatch === undefined) throw new Error('App actions are not connected.');
    return this.#dispatch(channel, args, actor);
  }
}
