// A home whose process is killed at one call of a fire: `node dyingRule.ts FOLDER NOW CALL`.

import { openDatabase } from '../../src/core/storage/database.ts';
import { InboxStore } from '../../src/core/storage/inbox/inboxStore.ts';
import { ScheduleStore } from '../../src/core/storage/schedules/scheduleStore.ts';
import { RulesWorld } from './automations.ts';

const [folder = '', now = '', deadly = ''] = process.argv.slice(2);
const WRITES = ['addRun', 'saveRun', 'save', 'enqueue'];
let calls = 0;

/** Each write kills the process before or after it, once it is the one that the test named. */
function dying<Store extends object>(store: Store): Store {
  return new Proxy(store, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== 'function') return member;
      return (...args: readonly unknown[]) => {
        const isWrite = WRITES.includes(String(name));
        if (isWrite) die();
        const answer: unknown = member.apply(target, args);
        if (isWrite) die();
        return answer;
      };
    },
  });
}

function die(): void {
  if (calls === Number(deadly)) process.kill(process.pid, 'SIGKILL');
  calls += 1;
}

const db = openDatabase(folder);
const world = new RulesWorld(Number(now), db, {
  schedules: dying(new ScheduleStore(db)),
  inbox: dying(new InboxStore(db, () => Number(now))),
  changed: die,
});
world.scheduler.tick(world.now);
db.close();
