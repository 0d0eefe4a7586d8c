import { TICK_PERIOD_MS } from '../../core/clock/ticker.ts';
import { dataPath } from '../../core/common/dataFolder.ts';
import { HomeConnection } from '../../core/connection/homeConnection.ts';
import { LocalDoor } from '../../core/connection/localDoor.ts';
import { ownComputerName } from '../../core/connection/ownName.ts';
import type { HostApp } from '../../core/host.ts';
import type { Core } from '../../core/index.ts';
import { isCoreInvokeChannel } from '../../shared/ipc.ts';
import { captainCommands } from './captainCommands.ts';

export interface StartedConnection {
  /** Ends every connection, and closes the door. */
  readonly close: () => Promise<void>;
}

/** Lets other computers, and the commands and windows of this one, reach a core that runs here. */
export async function startConnection(
  core: Core,
  { userDataDir, packaged }: Pick<HostApp, 'userDataDir' | 'packaged'>,
): Promise<StartedConnection> {
  const { services, events, dispatch } = core;
  const { devicePairing, deviceLink, devices, ticker } = services;
  const connection = new HomeConnection({
    events,
    devices: devicePairing,
    leave: (deviceId) => devices.leave(deviceId),
    dispatch: (channel, args, actor, viewer) => {
      if (!isCoreInvokeChannel(channel)) throw new Error(`Rejected ${channel}: unknown request`);
      return dispatch(channel, args, actor, viewer);
    },
    name: () => ownComputerName(packaged),
    now: ticker.now,
    onProblem: (line) => console.error(`[link] ${line}`),
  });
  deviceLink.connect(connection);
  const endPass = ticker.register('link addresses', TICK_PERIOD_MS, () => connection.follow());
  const door = await LocalDoor.open({
    folder: dataPath(userDataDir, 'local-door'),
    run: { pid: process.pid, startedAt: new Date().toISOString() },
    connected: (socket) => connection.adopt(socket),
    command: captainCommands(services),
  });
  return {
    close: async () => {
      endPass();
      await connection.close();
      door.close();
    },
  };
}
