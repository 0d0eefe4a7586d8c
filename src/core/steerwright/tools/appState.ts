/*
 * Answers questions about the app's settings without changing them. One call gives a named read,
 * one action with its fields, or every action of an area, and takes the first of these that was
 * given in that order. Present values come through the same app requests that changes use, asked
 * as the turn's actor, while versions and runbook guidance come straight from their services. The
 * answers are JSON, except for the guidance and the notice for an empty area.
 */
import { hostname } from 'node:os';
import { z } from 'zod';
import { ACTION_AREAS, type ActionLine } from '../../../shared/actions/actionLine.ts';
import type { SteerwrightActor } from '../../../shared/actions/actor.ts';
import { ACTION_NAMES, ACTIONS, type ActionName } from '../../../shared/actions/catalog.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { type CoreInvokeChannel, isCoreInvokeChannel } from '../../../shared/ipc.ts';
import { type RunbookWork, runbookWorkSchema } from '../../../shared/records/runbook.ts';
import { RUNS_ON_THIS_MAC } from '../../../shared/records/taskPolicies.ts';
import type { ComputerVersion, HomeDevices } from '../../devices/homeDevices.ts';
import type { HostApp } from '../../host.ts';
import type { Runbooks } from '../../runbooks/runbooks.ts';
import { optionalText } from '../../tools/fields.ts';
import { parameterSchema } from '../../tools/parameterSchema.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { appActor } from './appActor.ts';
import type { AppRequests } from './appRequests.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface AppStateOwners {
  readonly appRequests: Pick<AppRequests, 'ask'>;
  readonly host: { readonly app: Pick<HostApp, 'platform' | 'version'> };
  readonly runbooks: Pick<Runbooks, 'crew'>;
  readonly devices: Pick<HomeDevices, 'versions'>;
}

/** What can be looked up beside the lines of the catalog. */
const READS: Readonly<Record<string, CoreInvokeChannel>> = {
  'keyboard.keys': 'amx:settings:keys:get',
  'automation.preview': 'amx:automation:preview',
};
/**
 * These two stand apart from READS because no channel of the core answers them; run handles each
 * by itself.
 */
const VERSIONS_READ = 'computers.versions';
const CREW_GUIDANCE_READ = 'runbooks.crew';

/**
 * Fills in whatever a question about runbook guidance leaves open.
 */
const USUAL_CHANGE: RunbookWork = {
  project: '',
  backend: 'pi',
  kind: 'implement',
  place: 'project',
  delivery: 'direct-pr',
  care: 'standard',
};

/** Reads what the captain sees in Settings. */
export function createAppStateTool({
  appRequests,
  host,
  runbooks,
  devices,
}: AppStateOwners): SteerwrightTool {
  // null stands for a line whose value the core can't read, as opposed to a read that failed.
  const presentValue = async ({ current, readValue }: ActionLine, actor: SteerwrightActor) =>
    isCoreInvokeChannel(current) ? readValue(await appRequests.ask(current, [], actor)) : null;
  const told = async (name: ActionName, actor: SteerwrightActor) => {
    const line: ActionLine = ACTIONS[name];
    // A failed read becomes the value of its own action. Without this catch, one failure would
    // reject the Promise.all below and lose the whole area.
    const value = await presentValue(line, actor).catch((error: unknown) => ({ unavailable: String(error) }));
    // A line may word itself by platform; otherwise its usual text is used.
    return { action: name, does: line.lineOn?.(host.app.platform) ?? line.line, value };
  };
  return toolOfKind({
    kind: 'looks',
    name: 'app_state',
    label: 'Look at the app',
    description:
      'Tells how the app is set: every action of an area with its present value, one action with its fields, or one named read.',
    parameters: z.object({
      area: z.enum(ACTION_AREAS).optional(),
      action: optionalText.describe('As app_change names it.'),
      read: z.enum([...Object.keys(READS), VERSIONS_READ, CREW_GUIDANCE_READ]).optional(),
      args: z
        .array(z.unknown())
        .optional()
        .describe(
          `What the read is asked with; "${CREW_GUIDANCE_READ}" takes the work, such as {"kind": "fix", "care": "reviewed"}.`,
        ),
    }),
    run: async ({ area, action, read, args = [] }, { turn }: SteerwrightCall) => {
      const actor = appActor(turn);
      if (read === VERSIONS_READ) return JSON.stringify({ read, value: computerVersions(host.app, devices) });
      if (read === CREW_GUIDANCE_READ) return crewGuidance(runbooks, args[0]);
      // Without a read this is undefined, and the call goes on to action and area.
      const channel = read && READS[read];
      if (channel) return JSON.stringify({ read, value: await appRequests.ask(channel, args, actor) });
      const name = ACTION_NAMES.find((one) => one === action);
      if (name !== undefined) {
        // The action's schema is wrapped in an object under value and taken out again, so the
        // fields are described in the place where app_change expects them.
        const { properties } = parameterSchema(z.object({ value: ACTIONS[name].value }));
        return JSON.stringify({ ...(await told(name, actor)), fields: properties?.value });
      }
      // A wrong name is an error even when an area was given too, so a misspelt action doesn't
      // turn into a long list.
      if (action !== undefined) throw new Error(`There is no action "${action}".`);
      if (area === undefined) throw new Error('Give an area, an action or a read.');
      const names = ACTION_NAMES.filter((one) => ACTIONS[one].area === area);
      if (names.length === 0) return `Nothing of ${area} can be read or changed yet.`;
      // The reads run side by side, and the answer keeps the catalog's order.
      return JSON.stringify(await Promise.all(names.map((one) => told(one, actor))));
    },
  });
}

/** What the runbooks would tell a crewmate on such work; what isn't said of it is as for a usual change. */
function crewGuidance(runbooks: AppStateOwners['runbooks'], asked: unknown): string {
  // Given fields override the usual ones: {"kind": "fix", "care": "reviewed"} changes those two
  // and leaves place at "project" and delivery at "direct-pr". No argument asks about the usual
  // change, and a field that doesn't fit the schema throws.
  const { text, skills } = runbooks.crew({
    ...USUAL_CHANGE,
    ...givenFields(runbookWorkSchema.partial().parse(asked ?? {})),
  });
  const names = skills.map(({ name }) => name);
  // Says outright when there is no passage or no skill, so the answer is never blank.
  return [text || 'No passage is for such work.', `Skills: ${names.join(', ') || 'none'}.`].join('\n\n');
}

/** The home first, and then every computer that belongs to it. */
function computerVersions(
  { version }: Pick<HostApp, 'version'>,
  devices: Pick<HomeDevices, 'versions'>,
): readonly ComputerVersion[] {
  // The home runs this code, so its name and version are taken locally and it counts as connected.
  const home = { id: RUNS_ON_THIS_MAC, name: hostname(), role: 'home', connected: true, version };
  return [home, ...devices.versions()];
}
