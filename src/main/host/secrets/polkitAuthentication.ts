import { z } from 'zod';
import type { ConfirmedAct, FreshAuthentication } from '../../../core/host.ts';
import { BusError, type BusVisit, visitBus } from './messageBus.ts';

/** Never what the environment names: agents can set that, and a bus of their own would answer yes. */
const SYSTEM_BUS = 'unix:path=/run/dbus/system_bus_socket';
const AUTHORITY = {
  destination: 'org.freedesktop.PolicyKit1',
  path: '/org/freedesktop/PolicyKit1/Authority',
  interface: 'org.freedesktop.PolicyKit1.Authority',
} as const;
/** The policy file has one action for each, since no program may put its own words into the dialog. */
const ACTIONS = {
  use: 'app.ambrovex.secrets.approve.use',
  decisions: 'app.ambrovex.secrets.approve.decisions',
  approver: 'app.ambrovex.secrets.approve.approver',
  recovery: 'app.ambrovex.secrets.approve.recovery',
  copy: 'app.ambrovex.secrets.approve.copy',
  standby: 'app.ambrovex.secrets.approve.standby',
  reset: 'app.ambrovex.secrets.approve.reset',
} as const satisfies Readonly<Record<ConfirmedAct, string>>;
const ASKS_PERSON = 1;
const NOT_ASKING = 0;

const resultSchema = z.tuple([z.tuple([z.boolean(), z.boolean(), z.unknown()])]);

/** Has polkit ask the person for their password. `installPolicy` is the command that lets it. */
export function polkitAuthentication(installPolicy: string, busAddress = SYSTEM_BUS): FreshAuthentication {
  const visit = <Result>(work: (bus: BusVisit) => Promise<Result>) => visitBus(busAddress, work);
  return {
    missing: async () => {
      // Nobody ever asks root, whatever is installed.
      if (process.getuid?.() === 0) return '';
      try {
        const asks = await visit((bus) =>
          Promise.all(Object.values(ACTIONS).map((action) => wouldAsk(bus, action))),
        );
        return asks.every(Boolean) ? undefined : '';
      } catch (error) {
        // What polkit itself refuses is an action that it doesn't know. Without it, no command here would help.
        return error instanceof BusError && error.kind?.startsWith(AUTHORITY.destination)
          ? installPolicy
          : '';
      }
    },
    confirm: async (act) => {
      try {
        return await visit(async (bus) => {
          const action = ACTIONS[act];
          return (await wouldAsk(bus, action)) && (await check(bus, action, ASKS_PERSON)).isAuthorized;
        });
      } catch {
        return false;
      }
    },
  };
}

/** Root, and whoever the computer's rules let through, get a yes without any dialog: nobody was asked then. */
async function wouldAsk(bus: BusVisit, action: string): Promise<boolean> {
  const { isAuthorized, isChallenge } = await check(bus, action, NOT_ASKING);
  return !isAuthorized && isChallenge;
}

async function check(bus: BusVisit, action: string, flags: typeof ASKS_PERSON | typeof NOT_ASKING) {
  const self = ['system-bus-name', [['name', ['s', await bus.ownName()]]]];
  const answer = await bus.call({
    ...AUTHORITY,
    ...{ member: 'CheckAuthorization', signature: '(sa{sv})sa{ss}us', body: [self, action, {}, flags, ''] },
    // The person takes the time they need.
    ...(flags === ASKS_PERSON && { limitMs: 0 }),
  });
  const [[isAuthorized, isChallenge]] = resultSchema.parse(answer);
  return { isAuthorized, isChallenge };
}
