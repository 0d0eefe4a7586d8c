/*
 * Answers the requests about automations by calling the scheduler and turning its records into the
 * shapes that the caller is shown. Stored rules, runs and pages of notes each pass through a view
 * function, which looks up the tasks and cards they name. Changes made to rules carry the same say
 * option, so that the scheduler speaks of them alike. One piece of state lives between calls: the
 * last list of rules that could be read.
 */
import { givenFields } from '../../shared/common/givenFields.ts';
import { automationsUnreadable } from '../../shared/i18n/messages.ts';
import {
  type AutomationNotes,
  type AutomationRule,
  type AutomationRun,
  HEARTBEAT_RULE_ID,
} from '../../shared/records/automation.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { CardService } from '../cards/cardService.ts';
import { handlers } from '../dispatcher/handlers.ts';
import { sayOfThisChange, whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';
import type { ScheduleRun } from '../storage/schedules/runRow.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { EventSources } from './eventSources.ts';
import type { Scheduler } from './scheduler.ts';

export interface AutomationServices {
  readonly scheduler: Scheduler;
  readonly eventSources: Pick<EventSources, 'listenable'>;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly cardStore: Pick<CardStore, 'get'>;
  readonly cards: Pick<CardService, 'has'>;
}

export function automationHandlers(services: AutomationServices) {
  const { scheduler, eventSources } = services;
  const say = { say: sayOfThisChange };
  const view = (rule: ScheduleRule) => ruleView(rule, services);
  const notesOf = (ruleId: string) => scheduler.notesHistory(ruleId).map((page) => notesView(page, services));
  // Stays empty until a first read succeeds. A later failure answers with these rules, marked as
  // unavailable, instead of an empty list.
  let lastRead: AutomationRule[] = [];
  return handlers({
    'amx:automation:list': () => {
      // Read outside the try, since both answers carry the events. An error thrown here is not
      // caught and reaches the caller.
      const events = eventSources.listenable().map((event) => ({ ...event }));
      try {
        // Assigned only once each rule is mapped, so an error halfway leaves the earlier list
        // whole.
        lastRead = scheduler.rules().map(view);
        return { state: 'ready', rules: lastRead, events };
      } catch (error) {
        console.error('[automations] The rules could not be read:', error);
        return { state: 'unavailable', reason: automationsUnreadable(), rules: lastRead, events };
      }
    },
    'amx:automation:save': async ({ id, name, spec, prompt, projectId, enable = false, reconnect }) => {
      // No id means a new rule, which is a draft unless enable is set. A projectId of null becomes
      // undefined for a new rule, but goes to an update as null, where it stays distinct from a
      // field that was not given.
      const saved =
        id === undefined
          ? scheduler.create(spec, prompt, true, name, projectId ?? undefined, { draft: !enable, ...say })
          : scheduler.update(id, { name, spec, prompt, projectId, reconnect }, { enable, ...say });
      // A service that is slow to answer holds up no other change.
      return view(await whilePersonAnswers(() => scheduler.armed(saved)));
    },
    'amx:automation:delete': (ruleId) => ({ deleted: scheduler.cancel(ruleId, say) }),
    'amx:automation:state': (ruleId, state) =>
      view(state === 'paused' ? scheduler.pause(ruleId, say) : scheduler.resume(ruleId, say)),
    'amx:automation:pause-all': () => ({ paused: scheduler.pauseAll(say) }),
    'amx:automation:preview': (spec) => ({ dates: [...scheduler.preview(spec)] }),
    'amx:automation:runs': (ruleId) => scheduler.history(ruleId).map((run) => runView(run, services)),
    'amx:automation:notes': notesOf,
    'amx:automation:notes:set': (ruleId, text) => {
      // The author is the plain word "captain" where a run's page has a task id. The answer is
      // read after the write, so it holds the new page.
      scheduler.saveNotes(ruleId, text, 'captain');
      return notesOf(ruleId);
    },
  });
}

function ruleView(
  { createdAt: _, heldTask, nextFire, ...rule }: ScheduleRule,
  { scheduler, tasks }: Pick<AutomationServices, 'scheduler' | 'tasks'>,
): AutomationRule {
  const held = heldTask === undefined ? undefined : tasks.get(heldTask);
  // A next fire is shown for an enabled rule only, so a paused one promises no time. The
  // heartbeat's rule has brought as true, and any other has undefined, not false.
  return givenFields({
    ...rule,
    when: scheduler.eventOf(rule.spec),
    nextFire: rule.state === 'enabled' ? nextFire : undefined,
    brought: rule.id === HEARTBEAT_RULE_ID || undefined,
    holds: held && taskHandle(held),
  });
}

function runView(
  { id, plannedAt, firedAt, handledAt, missed, screened, cardIds = [], ...run }: ScheduleRun,
  { cardStore, cards }: Pick<AutomationServices, 'cardStore' | 'cards'>,
): AutomationRun {
  const { timeZone, catchUp, events, delivery, cancelReason } = run;
  // Counts that were not stored read as 0 and missing moments as null, so these fields are present
  // in each answer.
  return {
    ...{ id, firedAt, catchUp, delivery, missed: missed ?? 0, screened: screened ?? 0 },
    plannedAt: plannedAt ?? null,
    settledAt: handledAt ?? null,
    ...givenFields({ timeZone, events, cancelReason }),
    cards: cardIds.flatMap((cardId) => {
      // A card that the store no longer has is dropped: three ids with one gone give two entries.
      // Whether a card is open is asked of the card service, not of the store.
      const card = cardStore.get(cardId);
      return card ? [{ id: cardId, title: card.title, open: cards.has(cardId) }] : [];
    }),
  };
}

function notesView(
  { version, text, author, at }: ReturnType<Scheduler['notesHistory']>[number],
  { tasks }: Pick<AutomationServices, 'tasks'>,
): AutomationNotes {
  // An author that is no task's id, such as "captain", is shown as it stands.
  const task = tasks.get(author);
  return { version, text, author: task ? taskHandle(task) : author, at };
}
