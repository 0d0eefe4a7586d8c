import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RulesWorld } from '../../../../test/standins/automations.ts';
import type { AutomationSpec } from '../../../shared/records/automation.ts';
import { type ScheduleToolOwners, scheduleTools } from './schedules.ts';

/** The tools as a turn of this origin calls them. */
function scheduling(origin: 'captain-turn' | 'scheduled' = 'captain-turn') {
  const world = new RulesWorld();
  const { scheduler } = world;
  const shop = { id: 'p1', key: 'SHOP', archivedAt: null };
  // Found by its key like the other one, but archived, so that a refusal can only come from
  // archivedAt.
  const old = { id: 'p2', key: 'OLD', archivedAt: 1 };
  const asked: unknown[] = [];
  const lines: string[] = [];
  const owners = {
    scheduler,
    tasks: {
      projects: { byKey: (key: string) => [shop, old].find((one) => one.key === key), get: () => undefined },
    },
    appRequests: {
      // Notes the channel and the evidence, then cancels in the world's scheduler, so that a later
      // call finds the rule gone.
      async ask(channel: string, [id]: readonly string[], actor: { evidence: string }) {
        asked.push([channel, actor.evidence]);
        return { deleted: scheduler.cancel(id ?? '') };
      },
    },
  } as unknown as ScheduleToolOwners;
  const call = async (name: string, args: object) => {
    const tool = scheduleTools(owners).find((one) => one.name === name) ?? assert.fail(name);
    const took = ({ line }: { readonly line: string }) => void lines.push(line);
    // Holds just what these tools read from a call: the turn and took.
    const made = { turn: { origin, typedByNow: [], askIds: [], rows: [] }, took };
    return (await tool.run(args, made as unknown as Parameters<typeof tool.run>[1])).text;
  };
  return { world, call, asked, lines };
}

test('the steerwright turns words about time into each of the five schedules', async () => {
  const { world, call, lines } = scheduling();
  // A minute after the world's own clock. The ISO text keeps milliseconds, so parsing it gives
  // back the same number.
  const at = new Date(world.now + 60_000).toISOString();
  const red = { on_event: 'github/workflow_run_failed', filter: { repository: 'acme/web' } };
  // Pairs the arguments with the spec that the stored rule must have. Friday and monday leave the
  // tool as [5, 1] but are expected as [1, 5], so the order is settled on the scheduler's side.
  const specs: readonly (readonly [object, AutomationSpec])[] = [
    [{ every_minutes: 30 }, { kind: 'every', minutes: 30 }],
    [{ at }, { kind: 'once', at: world.now + 60_000 }],
    [{ time: '09:05' }, { kind: 'daily', hour: 9, minute: 5 }],
    [
      { time: '18:00', days: ['friday', 'monday'], time_zone: 'Europe/Lisbon' },
      { kind: 'weekly', days: [1, 5], hour: 18, minute: 0, timeZone: 'Europe/Lisbon' },
    ],
    [
      { ...red, only_if: 'it is on main' },
      {
        ...{ kind: 'event', integration: 'github', event: 'workflow_run_failed' },
        ...{ filter: { repository: 'acme/web' }, waitsFor: 'it is on main' },
      },
    ],
  ];
  for (const [when, spec] of specs) {
    const made = JSON.parse(await call('schedule_prompt', { prompt: 'Look', project: 'SHOP', ...when }));
    const rule = world.scheduler.rule(made.id);
    assert.deepEqual([rule?.spec, rule?.state, rule?.projectId], [spec, 'enabled', 'p1']);
  }
  assert.equal(lines[0], 'Scheduled: Look');
  // The first four break the rules between arguments in specOf, the fifth the scheduler's shortest
  // gap, and the last names the archived project.
  const refused = [
    [{ every_minutes: 30, time: '09:05' }, /exactly one/],
    [{}, /exactly one/],
    [{ every_minutes: 60, days: ['monday'] }, /days and time_zone go with time alone/],
    [{ time: '09:05', only_if: 'it is red' }, /go with on_event alone/],
    [{ every_minutes: 5 }, /at most every 15 minutes/],
    [{ every_minutes: 30, project: 'OLD' }, /No project "OLD"; use a project key/],
  ] as const;
  for (const [when, words] of refused) {
    await assert.rejects(call('schedule_prompt', { prompt: 'Look', ...when }), words);
  }
  // No refused call left a rule behind: five specs, five rules.
  assert.equal(world.scheduler.rules().length, specs.length);
});

test('what the captain did not ask for waits for their review, and a schedule is cancelled as in Settings', async () => {
  const { world, call, asked, lines } = scheduling('scheduled');
  const { id, state } = JSON.parse(await call('schedule_prompt', { prompt: 'Look', every_minutes: 30 }));
  // The call never asked for a draft; the origin of the turn alone made it one.
  assert.deepEqual([state, lines.at(-1)], ['draft', 'Saved a draft: Look']);
  assert.equal(await call('cancel_schedule', { id }), 'true');
  assert.deepEqual(
    [asked, lines.at(-1)],
    [[['amx:automation:delete', 'judgment']], 'Cancelled schedule: Look'],
  );
  // Cancelling again finds no rule and answers with a text instead of throwing.
  assert.match(await call('cancel_schedule', { id }), /^false/);
  assert.deepEqual(world.scheduler.rules(), []);
});
