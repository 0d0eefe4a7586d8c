/*
 * Plays the discovery programs and the clock by hand to check the list of nearby computers: which
 * names appear, when they go, and how a look ends. `look` records each started run, whose listener
 * the tests feed with lines, and `pass` moves the timers on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NearbyMacsView } from '../../../shared/records/device.ts';
import type { DiscoveryListener } from './discoveryRun.ts';
import { NEARBY_LEASE_MS, NearbyMacs } from './nearbyMacs.ts';

/** A look around in which the test plays the network and the time. */
function look(program: 'avahi-browse' | 'dns-sd', ownNames: Promise<readonly string[]>) {
  const runs: (DiscoveryListener & { args: readonly string[]; isStopped: boolean })[] = [];
  const views: NearbyMacsView[] = [];
  const timers = new Map<() => void, number>();
  const nearby = new NearbyMacs({
    ...{ program, user: 'ada', ownNames: () => ownNames, changed: (view) => void views.push(view) },
    run: (args, listener) => {
      const run = { ...listener, args, isStopped: false };
      runs.push(run);
      return {
        stop: () => {
          run.isStopped = true;
        },
      };
    },
    later: (ms, fire) => {
      timers.set(fire, ms);
      return () => void timers.delete(fire);
    },
  });
  const pass = (ms: number) => {
    // The copy leaves out timers that are set while others fire. A timer that an earlier one
    // called off is no longer in the map, so `delete` answers false and it isn't run.
    for (const [fire, left] of [...timers]) {
      if (left > ms) timers.set(fire, left - ms);
      else if (timers.delete(fire)) fire();
    }
  };
  const names = () => nearby.view().macs.map(({ name }) => name);
  return { nearby, runs, views, pass, names };
}

const dnsSd = (sign: 'Add' | 'Rmv', where: number, name: string) =>
  `19:24:47.007  ${sign}        3  ${where} local.               _ssh._tcp.           ${name}`;

test('four computers are looked up at once, and each is listed until it is gone from every network', async () => {
  const own = Promise.withResolvers<readonly string[]>();
  const { nearby, runs, pass, names } = look('dns-sd', own.promise);
  nearby.ask(true);
  const [browse] = runs;
  for (const name of ['Studio', 'This one', 'Attic', 'Den', 'Hall', 'Shed 2'])
    browse?.line(dnsSd('Add', 14, name));
  // The same name in a second network adds a place, not another lookup.
  browse?.line(dnsSd('Add', 4, 'Studio'));
  // The browse is run 0, so the lookups start at 1, in the order of the names.
  const lookups = () => runs.slice(1).map(({ args }) => args[1]);
  assert.deepEqual(lookups(), ['Studio', 'This one', 'Attic', 'Den']);
  runs[1]?.line('19:24:47.1  Studio._ssh._tcp.local. can be reached at Studio.local.:22 (interface 14)');
  runs[2]?.line('19:24:47.1  This one._ssh._tcp.local. can be reached at Here.local.:22 (interface 14)');
  // Two answers free two places for the names that waited. Nothing is listed yet, as the own names
  // are still open.
  assert.deepEqual([lookups().slice(4), names()], [['Hall', 'Shed 2'], []]);
  own.resolve(['here.local']);
  // One turn of the microtask queue lets the own names arrive; `Here.local` then matches
  // `here.local` and stays hidden.
  await null;
  assert.deepEqual(nearby.view(), {
    ...{ state: 'looking', user: 'ada' },
    macs: [{ name: 'Studio', at: 'Studio.local' }],
  });
  browse?.line(dnsSd('Rmv', 4, 'Studio'));
  assert.deepEqual(names(), ['Studio']);
  browse?.line(dnsSd('Rmv', 14, 'Studio'));
  assert.deepEqual(names(), []);

  browse?.line('Error code -65570');
  assert.equal(nearby.view().state, 'not-allowed');
  runs[3]?.line('19:24:47.1  Attic._ssh._tcp.local. can be reached at Attic.local.:22 (interface 14)');
  assert.deepEqual([nearby.view().state, names()], ['looking', ['Attic']]);
  pass(NEARBY_LEASE_MS / 2);
  // Asked again at 30 s, the lease runs to 90 s and not to 60 s.
  nearby.ask(true);
  pass(NEARBY_LEASE_MS / 2);
  assert.notEqual(nearby.view().state, 'off');
  pass(NEARBY_LEASE_MS / 2);
  assert.deepEqual(nearby.view(), { state: 'off', user: null, macs: [] });
  assert(runs.every(({ isStopped }) => isStopped));
  browse?.line(dnsSd('Add', 14, 'Late'));
  assert.equal(nearby.view().state, 'off');
});

test('a name of the network is shown as it is called, and leads nowhere but to a host', async () => {
  const { nearby, runs, names, pass } = look('avahi-browse', Promise.resolve([]));
  nearby.ask(true);
  await null;
  const see = (named: string, host: string) => {
    runs.at(-1)?.line(`+;eth0;IPv4;${named};_ssh._tcp;local`);
    runs.at(-1)?.line(`=;eth0;IPv4;${named};_ssh._tcp;local;${host};192.168.1.5;22;""`);
  };
  see('Ada\\039s\\032B\\195\\188ro', 'buero.local');
  // `Option` gets no address, because a host may not begin with a hyphen. `Turned` has a proper
  // host, but its name isn't accepted.
  see('Option', '-oProxyCommand=x');
  see('Turned\\226\\128\\174', 'turned.local');
  assert.deepEqual(nearby.view().macs, [{ name: "Ada's Büro", at: 'buero.local' }]);
  runs[0]?.ended(true);
  pass(1_000);
  // The second browse starts after a second, and what the first one found is still listed.
  assert.deepEqual([runs.length, names().length], [2, 1]);
  runs[1]?.ended(false);
  assert.equal(nearby.view().state, 'failed');
  assert.equal(nearby.ask(false).state, 'off');
});
