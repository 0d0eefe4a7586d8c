/*
 * Builds the two parts that put tags on tasks, one for new tasks and one for checks that the
 * captain asks for, over the same decision models and task service. Neither is set going here;
 * startTagging connects them to the events that do.
 */
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import type { CoreEventBus } from '../../events.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { DecisionModels } from '../decisionModels.ts';
import { TagChecks } from './tagChecks.ts';
import { TaskTagger } from './taskTagger.ts';

export interface TaggingGround {
  readonly decisionModels: DecisionModels;
  readonly tasks: TaskService;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What puts tags on tasks by itself. */
export function createTagging(ground: TaggingGround) {
  const { decisionModels: decisions, tasks, settings, ticker, events, broadcastEvent } = ground;
  return {
    taskTagger: new TaskTagger({ decisions, tasks, settings, now: ticker.now }),
    tagChecks: new TagChecks({
      decisions,
      tasks,
      // Sent after each task a check has gone through and once more at its end, while tell gets a
      // single closing line.
      changed: (view) => events.emit('amx:projects:tag-check', view),
      tell: (text) => broadcastEvent({ type: 'steerwright_note', text }),
    }),
  };
}
