import { HEARTBEAT_RULE_ID, HEARTBEAT_WAKE } from '../../shared/records/automation.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { laneRefOf } from './fires.ts';
import type { Heartbeat } from './scheduler.ts';
import { type StandingRow, type StandingWorkHost, standingWork, toldStandingWork } from './standingWork.ts';

export interface HeartbeatHost extends StandingWorkHost {
  readonly runbooks: Pick<Runbooks, 'wakes'>;
  readonly inbox: StandingWorkHost['inbox'] & Pick<InboxStore, 'enqueueAbout'>;
}

/** Whoever parked something knows that for a while; the close of what it waited for is news at once. */
const TOLD_AFTER_MS = 60 * 60_000;

/** Tells the steerwright of work that nothing will move, each task once for each state that it stands in. */
export function heartbeat(host: HeartbeatHost): Heartbeat {
  return {
    isAsked: () => host.runbooks.wakes().has(HEARTBEAT_WAKE),
    name: 'Waiting work',
    prompt:
      'Some work waits with nothing due to move it. Give each task its next move, or leave it where its wait is meant.',
    news(now) {
      const list = standingWork(host, now);
      const isNews = ({ since, prerequisitesClosed }: StandingRow) =>
        prerequisitesClosed || now - since >= TOLD_AFTER_MS;
      const told = list.rows.filter((row) => row.new);
      if (!told.some(isNews)) return undefined;
      return ({ id, name, prompt }) => {
        const rule = { id, ...(name !== undefined && { name }) };
        const standing = toldStandingWork(list, host.tasks, now);
        return host.inbox.enqueueAbout(
          STEERWRIGHT_RECIPIENT,
          { facts: { kind: 'scheduled', prompt, catchUp: false, rule, standing } },
          told.map(({ taskId, once }) => ({ taskId, once })),
          laneRefOf(HEARTBEAT_RULE_ID),
          'scheduled',
        );
      };
    },
  };
}
