/*
 * Wires a running core to its two ways in: the connection for other computers, and the local door
 * for this one's windows and commands. Sockets from the local door are adopted by the same
 * connection, so both kinds of client go through one dispatch with one handling of errors. The
 * parts are built in the order in which they need each other, the door last, and the returned
 * close takes them all down.
 */
import { askedFromAView } from '../../core/actor.ts';
import { TICK_PERIOD_MS } from '../../core/clock/ticker.ts';
import { dataPath } from '../../core/common/dataFolder.ts';
import { announceHome } from '../../core/connection/announcement.ts';
import { HomeConnection } from '../../core/connection/homeConnection.ts';
import { LocalDoor } from '../../core/connection/localDoor.ts';
import { ownComputerName } from '../../core/connection/ownName.ts';
import type { DevicePairing } from '../../core/devices/devicePairing.ts';
import type { HostApp } from '../../core/host.ts';
import type { Core } from '../../core/index.ts';
import { nameHome } from '../../shared/i18n/here.ts';
import { INBOX_ID } from '../../shared/integrations/inbox.ts';
import { isCoreInvokeChannel } from '../../shared/ipc.ts';
import { captainAnswers } from '../captain/captainAnswers.ts';
import { captainCommands } from '../captain/captainCommands.ts';
import { CommandDoor } from '../captain/commandDoor.ts';
import { faultWords } from '../ipc/readableError.ts';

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
  const name = ownComputerName(packaged);
  // Asked anew at each use: the name is given only while a view's request is being handled, and
  // otherwise there is none.
  nameHome(() => (askedFromAView() ? name : undefined));
  const connection = new HomeConnection({
    events,
    devices: devicePairing,
    leave: (deviceId) => devices.leave(deviceId),
    dispatch: async (channel, args, actor, viewer) => {
      // The channel comes from the other side as plain text, so it is checked before it can reach
      // the core.
      if (!isCoreInvokeChannel(channel)) throw new Error(`Rejected ${channel}: unknown request`);
      try {
        return await dispatch(channel, args, actor, viewer);
      } catch (error) {
        const words = faultWords(channel, error);
        // An error without words of its own goes on as it is. For the others the full error stays
        // in this log, and the caller gets just the words.
        if (words === undefined) throw error;
        console.error(`[link] ${channel} failed:`, error);
        throw new Error(words);
      }
    },
    name: () => name,
    now: ticker.now,
    onProblem: (line) => console.error(`[link] ${line}`),
  });
  deviceLink.connect(connection);
  const announcement = followAnnouncement(devicePairing, name);
  const endPass = ticker.register('link addresses', TICK_PERIOD_MS, () => connection.follow());
  // Reads the integrations at each call, so pausing the inbox counts from the next question on. A
  // missing inbox counts as off.
  const isOn = () => {
    const { integrations } = services.integrations.view();
    return integrations.some(({ id, paused }) => id === INBOX_ID && !paused);
  };
  const commandDoor = new CommandDoor({ events, isOn, now: ticker.now });
  const answer = captainAnswers({
    ...{ dispatch, events, isOn, door: commandDoor, inbox: services.inboxNotes },
    lookNow: (integration) => services.scheduler.lookNow(integration),
    replyTo: (askId) => services.tasks.capture.getAsk(askId)?.reply ?? null,
  });
  const door = await LocalDoor.open({
    folder: dataPath(userDataDir, 'local-door'),
    run: { pid: process.pid, startedAt: new Date().toISOString() },
    connected: (socket, stream) => connection.adopt(socket, stream),
    command: captainCommands({ ...services, answer }),
  });
  return {
    // What could still start work ends first: the pass, the command door and the announcement. The
    // local door closes only after the connection has ended, since its sockets belong to that
    // connection.
    close: async () => {
      endPass();
      commandDoor.dispose();
      announcement.end();
      await connection.close();
      door.close();
    },
  };
}

/** Has the network know where this home answers, while anybody could look for it. */
function followAnnouncement(pairing: DevicePairing, name: string): { readonly end: () => void } {
  // Port 0 stands for "not announced".
  let port = 0;
  let told = new AbortController();
  const follow = () => {
    const wanted = pairing.isPaired || pairing.phoneMayJoin() ? pairing.port : 0;
    // Most changes of the pairing leave the port alone, and the running announcement then goes on
    // undisturbed.
    if (wanted === port) return;
    port = wanted;
    // A signal can't be used again once aborted, so each change gets a new controller. From 5000
    // to 0 the old announcement ends and none follows; from 0 to 5000 a new one begins.
    told.abort();
    told = new AbortController();
    if (port !== 0) void announceHome(name, port, told.signal);
  };
  const stop = pairing.subscribe(follow);
  // Takes in how the pairing stands now, without waiting for its first change.
  follow();
  return {
    end: () => {
      // Unsubscribed first, so that no later change announces the home again.
      stop();
      told.abort();
    },
  };
}
