/*
 * Carries out what the model asks about tasks: it queries, plans, edits, links, holds, drops and
 * starts them. A method that acts on one task usually resolves the reference, ties the task to the
 * call, checks what forbids the act, has the owner of that state act, and calls `took` only if
 * something came of it. Outcomes go back as words, and `refusedInWords` does the same for a
 * refusal thrown on the way. The edit is the widest path: it gathers a phrase for each change in
 * one list, which becomes the answer.
 */
import type { Card } from '../../../shared/cards/card.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import {
  crewHeldLine,
  crewHoldLiftedLine,
  crewPlannedLine,
  crewStartedAgainLine,
  crewStartedLine,
} from '../../../shared/i18n/messages.ts';
import type { CostLimit } from '../../../shared/records/costLimit.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import { RUNS_ON_THIS_MAC } from '../../../shared/records/taskPolicies.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { CrewConversations, CrewStarting } from '../../crew/crewCore.ts';
import type { HostOperations } from '../../crew/ending/operations.ts';
import type { CostLimits } from '../../crew/holds/costs.ts';
import type { HoldRules } from '../../crew/holds/holds.ts';
import type { CaptainOverrides } from '../../crew/holds/overrides.ts';
import type { CrewIntake } from '../../crew/starting/intake.ts';
import type { WorkPlaces } from '../../placed/workPlaces.ts';
import type { SettlingMembers } from '../../settling/settlingCore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskEdits } from '../../tasks/edits.ts';
import { FieldPages } from '../../tasks/queryPages.ts';
import { type QueriedTasks, queryTasks } from '../../tasks/queryTasks.ts';
import { TaskGraphRefusal } from '../../tasks/refusals.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TaskFieldEdits, TaskLinkAsk } from '../../tools/taskToolDelegate.ts';
import { createTaskTools } from '../../tools/taskTools.ts';
import { cardHold } from './cardHold.ts';
import { reachedCrewmate } from './crew.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

/**
 * What the tools may reach of their owners. Most owners are narrowed to the methods called here,
 * so a tool that needs another one has to widen the pick first.
 */
export interface TaskToolOwners extends QueriedTasks {
  readonly supervisor: {
    readonly members: {
      readonly intake: Pick<CrewIntake, 'plan' | 'checkHandOff' | 'graphChanged'>;
      readonly starting: Pick<CrewStarting, 'startQueuedNow' | 'startAgain'>;
      readonly operations: Pick<HostOperations, 'moveToBacklog' | 'takeUpAgain'>;
      readonly overrides: Pick<
        CaptainOverrides,
        'citedCaptainWords' | 'declareOverride' | 'withdrawAllowance' | 'withdrawOverride'
      >;
      readonly sessions: Pick<CrewConversations, 'conversationHeld'>;
      readonly holdRules: Pick<HoldRules, 'hold'>;
      readonly costLimits: Pick<CostLimits, 'setTaskLimit'>;
    };
  };
  readonly inbox: Pick<InboxStore, 'withdrawQuestions'>;
  readonly settling: Pick<SettlingMembers, 'approvals' | 'drops' | 'exclusion' | 'kept'>;
  readonly tasks: TaskService;
  readonly cards: { snapshot(): readonly Card[] };
  readonly workPlaces: Pick<WorkPlaces, 'chosen' | 'nameOf'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** Files, edits, joins and starts tasks, and reads them. Each call finds its task afresh. */
export function taskTools(owners: TaskToolOwners): readonly SteerwrightTool[] {
  const { supervisor, settling, tasks, inbox, cards, broadcastEvent } = owners;
  const { approvals, exclusion, drops } = settling;
  const { intake, starting, operations, overrides, sessions, holdRules, costLimits } = supervisor.members;
  // One instance for the whole set of tools, so what it keeps carries over from one query to the
  // next.
  const pages = new FieldPages();
  /** Answers what to say besides where the merge has left already; nothing where no approval stood. */
  const revoke = (taskId: string, reason: string) => {
    // Read before the revoke, so that it tells how things stood while the approval was still
    // there. An empty answer means that the approval was revoked and nothing more need be said, so
    // callers must tell it from undefined.
    const wasSent = exclusion.mergeWasSent(taskId);
    if (!approvals.revokeMergeAuthorization(taskId, reason)) return undefined;
    return wasSent ? ' Its merge was already sent and may still happen.' : '';
  };
  return createTaskTools<SteerwrightCall>({
    query: (query) => queryTasks(owners, query, pages),
    async plan(work, { origin, took }) {
      // The origin is worked out now, when the work is filed, and not when the call came in.
      const task = await intake.plan(work, { origin: origin() });
      const line = crewPlannedLine({ title: task.title });
      took({ kind: 'work', ref: task.id, work: [task.id], started: true, line });
      return task;
    },
    update: (reference, edits, call) =>
      refusedInWords(async () => {
        const task = tasks.graph.mustResolve(reference);
        // Tied ahead of the checks below, so a refused edit still belongs to the task that it was
        // about.
        call.tie(task.id);
        // Checked before anything is written, as a refusal here must leave the whole edit undone.
        // An empty `blockedBy` is truthy, so taking all waits away is checked too. Where nothing
        // holds, this ends as false or undefined.
        const held =
          (edits.startPolicy === 'when-ready' && cardHold('when-ready', task, call.turn, cards)) ||
          (edits.blockedBy &&
            endsLastWait(tasks, task, edits.blockedBy) &&
            cardHold('last-wait', task, call.turn, cards));
        if (held) return { ok: false, text: held };
        // A turn that only wakes has heard nothing from the captain, and the model may not raise
        // this bound on its own.
        if (edits.programBound !== undefined && call.turn.heardByNow.length === 0) {
          const text = `Nothing was changed: only the captain says how many tasks ${taskHandle(task)} may file. Ask them.`;
          return { ok: false, text };
        }
        if (edits.costLimit !== undefined && call.turn.heardByNow.length === 0) {
          const text = `Nothing was changed: only the captain says what ${taskHandle(task)} may cost. Ask them.`;
          return { ok: false, text };
        }
        // Awaited before the writes begin: if it throws, the task is as it was.
        await intake.checkHandOff(task, edits);
        // Fields, waits and verdict go in together, so a refusal by a later one, such as a wait
        // that closes a circle, doesn't leave a new title behind. Each part answers the phrases
        // for what it changed, and none where the value stood already.
        const changed = tasks.atomic(() => [
          ...tasks.updateFields(task.id, editsOf(edits, task, owners.workPlaces), 'steerwright'),
          ...(edits.blockedBy ? changeWaits(tasks, task, edits.blockedBy) : []),
          ...(edits.verdict === undefined ? [] : changeVerdict(tasks, task, edits.verdict)),
        ]);
        if (edits.costLimit) {
          costLimits.setTaskLimit(task.id, edits.costLimit);
          changed.push(limitWords(edits.costLimit));
        }
        // Only begun work that isn't set aside yet has to be moved. For work that hasn't started,
        // the new policy written above is enough.
        if (edits.startPolicy === 'on-request' && task.startedAt !== null && task.backlogSince === null) {
          const { decision } = call.turn;
          const source = { actor: 'steerwright', via: 'tool', decision } as const;
          // Pushed before the move, so that a failure reads on from it: "back in the backlog, but
          // its running turn could not be stopped (…)". The reason is redacted, as it comes from
          // elsewhere and ends up in the answer.
          changed.push('back in the backlog');
          // The edits are made, whatever a client says of why it doesn't stop.
          await operations.moveToBacklog(task.id, source).catch((error: unknown) => {
            const why = redactSecretWords(errorWords(error));
            changed.push(`but its running turn could not be stopped (${why})`);
          });
        }
        // The other direction: work that was set aside has a crewmate to go on with, so it is
        // taken up again rather than started.
        if (edits.startPolicy === 'when-ready' && task.backlogSince !== null) {
          await operations.takeUpAgain(task.id);
          changed.push('its crewmate goes on');
        }
        if (edits.policies && exclusion.mergeWasSent(task.id))
          changed.push('merge already sent, which this can not stop');
        const handle = taskHandle(tasks.get(task.id) ?? task);
        // Asking for what already stands is no failure, but it has no effect to report and nothing
        // to broadcast.
        if (changed.length === 0) return { ok: true, text: `Nothing of ${handle} had to change.` };
        call.took({ kind: 'work', ref: task.id, work: [task.id] });
        if (sessions.conversationHeld(task.id)) broadcastEvent(reachedCrewmate(task.id, 'note'));
        return { ok: true, text: `Updated ${handle}: ${changed.join(', ')}.` };
      }),
    async pin(reference, pinned, { tie, took }) {
      const task = tasks.graph.mustResolve(reference);
      tie(task.id);
      const changed = tasks.updateFields(task.id, { pinned }, 'steerwright');
      // The answer reads the same whether or not the pin moved; only a real change is recorded.
      if (changed.length > 0) took({ kind: 'record', ref: task.id });
      return `${taskHandle(task)} ${pinned ? 'stands at the top of Tasks' : 'is not pinned'}.`;
    },
    async hold(reference, asked, { tie, took }) {
      const { text } = await refusedInWords(async () => {
        const task = tasks.graph.mustResolve(reference);
        const { id, title } = task;
        tie(id);
        // A refused hold returns before `graphChanged`, so the intake hears only of holds that
        // were set or lifted. `asked` is null for a lift, which also picks the line below.
        const answer = await holdRules.hold(id, asked);
        if (!answer.ok) return answer;
        intake.graphChanged(id);
        const line = (asked ? crewHeldLine : crewHoldLiftedLine)({ key: taskHandle(task), title });
        took({ kind: 'work', ref: id, work: [id], line });
        return answer;
      });
      return text;
    },
    async captainStop(reference, { tie, took }) {
      const task = tasks.graph.mustResolve(reference);
      tie(task.id);
      const handle = taskHandle(task);
      // Three outcomes: not `ok` means that it is too late for a stop, `ok` without `changed` that
      // one stands already, and only `ok` with `changed` is an effect.
      const { ok, changed } = tasks.starts.declareCaptainStop(task.id, 'steerwright');
      if (!ok)
        return `Nothing was changed: ${handle} has started or is closed. Put begun work aside with start_policy "on-request".`;
      if (!changed) return `The captain's stop stands on ${handle} already.`;
      took({ kind: 'work', ref: task.id, work: [task.id] });
      return `${handle} stays as it is, with every part of it that has not started, until its start_policy is set again.`;
    },
    async withdrawQuestion(reference, { tie, took }) {
      const task = tasks.graph.mustResolve(reference);
      tie(task.id);
      // `asked` counts the questions withdrawn and `read` those that the crewmate has seen. With 2
      // and 1 the call takes effect, and the answer warns that a reply may still come.
      const { asked, read } = inbox.withdrawQuestions(task.id);
      const handle = taskHandle(task);
      if (asked === 0) return `Nothing that you asked the crewmate of ${handle} waits for an answer.`;
      took({ kind: 'record', ref: task.id });
      const late = read > 0 ? ' Its crewmate has read it, and may still answer.' : '';
      return `You wait for no answer of the crewmate of ${handle} any more.${late}`;
    },
    async withdrawMerge(reference, { tie, took }) {
      const task = tasks.graph.mustResolve(reference);
      tie(task.id);
      const sent = revoke(task.id, 'the captain withdrew it');
      // Compared with undefined on purpose: the empty text is falsy too, but it stands for a
      // successful withdrawal.
      if (sent === undefined) {
        return `No merge approval of the captain's is kept on ${taskHandle(task)}.`;
      }
      took({ kind: 'work', ref: task.id, work: [task.id] });
      return `Withdrew the captain's kept merge approval on ${taskHandle(task)}.${sent}`;
    },
    async override(reference, { from, ...asked }, { tie, took, turn }) {
      const { id, parentId } = tasks.graph.mustResolve(reference);
      tie(id);
      // The words come from this turn, or from the card that `from` names. The parent's id goes
      // along so that a card about the whole can be cited for a part. A turn without words gets
      // past this step and is refused by `declareOverride`.
      const cited =
        from === undefined
          ? ({ ok: true, words: turn.heardByNow.join('\n') } as const)
          : overrides.citedCaptainWords(id, from, parentId ?? undefined);
      if (!cited.ok) return cited.text;
      // `cited` is spread last, so its words win over anything of that name in the request.
      const { ok, text } = overrides.declareOverride(id, { ...asked, ...cited });
      if (!ok) return text;
      // The override is recorded by now. The merge run below isn't awaited: the answer doesn't
      // wait for it, and its failure goes to the log without undoing the override.
      took({ kind: 'work', ref: id, work: [id] });
      // A merge that the captain approved may have waited for nothing else.
      settling.kept
        .runMergeAuthorization(id)
        .catch((error: unknown) => console.error('[settle] a kept merge approval could not run:', error));
      return text;
    },
    async withdrawOverride(reference, { tie, took }) {
      const { id } = tasks.graph.mustResolve(reference);
      tie(id);
      const { ok, text } = overrides.withdrawOverride(id);
      if (!ok) return text;
      // What was taken as a yes for those words ends with them.
      const restsOnThem = standingAuthorization(tasks.get(id)?.delivery)?.fromWords;
      // `revoke` runs only where the approval rested on those words; one given in another way
      // stays. `sent` may be false, undefined, empty or a sentence, and the fallback below adds
      // text only for the last.
      const sent = restsOnThem && revoke(id, 'the captain took back the words that it rested on');
      took({ kind: 'work', ref: id, work: [id] });
      return text + (sent || '');
    },
    async withdrawAllowance(reference, card, { tie, took }) {
      const { id } = tasks.graph.mustResolve(reference);
      tie(id);
      const { ok, text } = overrides.withdrawAllowance(id, card);
      // A refusal by the owner leaves the tie in place but reports no effect.
      if (ok) took({ kind: 'work', ref: id, work: [id] });
      return text;
    },
    async drop(reference, drop, call) {
      const task = tasks.graph.mustResolve(reference);
      call.tie(task.id);
      const { ok, text } = await drops.drop(task.id, { actor: 'steerwright', ...drop });
      // The words of the owner go back either way; `ok` alone decides whether the drop counts.
      if (ok) call.took({ kind: 'work', ref: task.id, work: [task.id] });
      return text;
    },
    async link(link, call) {
      const { text } = await refusedInWords(async () => changeLink(owners, link, call));
      return text;
    },
    async startAgain(reference, { took }) {
      const old = tasks.graph.mustResolve(reference);
      const again = await starting.startAgain(old.id);
      if (!again.ok) return again.text;
      const { task, started } = again;
      const [key, replaced] = [taskHandle(task), taskHandle(old)];
      const line = crewStartedAgainLine({ old: replaced, key, title: task.title });
      // Reported as soon as the replacement exists, with both tasks as its work. How its start
      // goes is awaited afterwards and only adds to the text.
      took({ kind: 'work', ref: task.id, work: [old.id, task.id], line });
      return `${key} replaces ${replaced}. ${await started}`;
    },
    async startNow(reference, { tie, took, turn }) {
      const task = tasks.graph.mustResolve(reference);
      tie(task.id);
      const held = cardHold('start', task, turn, cards);
      if (held) return held;
      const text = await starting.startQueuedNow(task.id);
      // Counts only if this call made the task active. One that was active before, or that still
      // waits after the request, gets the words without an effect. This needs `task` to show the
      // status from before the start.
      if (task.status !== 'active' && tasks.get(task.id)?.status === 'active') {
        took({ kind: 'work', ref: task.id, work: [task.id], line: crewStartedLine({ title: task.title }) });
      }
      return text;
    },
  });
}

/**
 * `ok` may be true where nothing changed, as for a link that existed already, so it doesn't stand
 * for an effect.
 */
interface Answer {
  readonly ok: boolean;
  readonly text: string;
}

/**
 * Turns a refusal by the task graph, such as an unknown reference or a circle, into an answer that
 * the model can read. Other errors pass through unchanged.
 */
async function refusedInWords(act: () => Promise<Answer>): Promise<Answer> {
  try {
    // The await matters: without it, a rejected promise would leave this function before the catch
    // could see it.
    return await act();
  } catch (error) {
    if (error instanceof TaskGraphRefusal) return { ok: false, text: error.message };
    throw error;
  }
}

/**
 * Makes or removes one link. It runs under `refusedInWords`, so it lets `mustResolve` and the
 * graph throw.
 */
function changeLink(
  { tasks, cards }: TaskToolOwners,
  { from, to, type, remove = false }: TaskLinkAsk,
  { tie, took, turn }: SteerwrightCall,
): Answer {
  const [first, second] = [tasks.graph.mustResolve(from), tasks.graph.mustResolve(to)];
  // The call is tied to the task at the receiving end, which for "blocks" is the one that waits.
  tie(second.id);
  // Removing a link frees work only if it is the one open wait left. If the second task waits on
  // [A], taking A away leaves `others` empty and frees it; with [A, B] it goes on waiting for B.
  // For another type the list is empty, so no card is asked.
  const [only, ...others] = type === 'blocks' ? tasks.graph.waitingOn(second.id) : [];
  const freesWork =
    remove && second.startPolicy === 'when-ready' && only?.id === first.id && others.length === 0;
  const held = freesWork && cardHold('last-wait', second, turn, cards);
  if (held) return { ok: false, text: held };
  const isChanged = remove
    ? tasks.graph.unlink(first.id, second.id, type, 'steerwright')
    : tasks.graph.link(first.id, second.id, type, 'steerwright', { holdsMerge: type === 'blocks' });
  const ends = `${taskHandle(first)} ${type === 'blocks' ? 'blocks' : 'is related to'} ${taskHandle(second)}`;
  // Nothing was written, so `took` is skipped, though the answer is still `ok`.
  if (!isChanged)
    return { ok: true, text: `Nothing changed: ${ends}${remove ? ' was not recorded' : ' already'}.` };
  took({ kind: 'work', ref: second.id, work: [second.id] });
  return { ok: true, text: remove ? `Removed the link: ${ends}.` : `Linked: ${ends}.` };
}

/** Whether work that starts by itself would wait for nothing open any more. */
function endsLastWait(tasks: TaskService, task: TaskRecord, wanted: readonly string[]): boolean {
  // Some wait must be open now, and each wanted one closed. For a task that waits on X, an empty
  // list gives true, since `every` holds for no entries, and so does a closed Y, while keeping the
  // open X gives false. An unknown reference may throw here, ahead of any write.
  return (
    task.startPolicy === 'when-ready' &&
    tasks.graph.waitingOn(task.id).length > 0 &&
    wanted.every((reference) => isClosedTask(tasks.graph.mustResolve(reference)))
  );
}

/** Has the task wait for exactly these; answers what changed, in words. */
function changeWaits(tasks: TaskService, task: TaskRecord, wanted: readonly string[]): readonly string[] {
  // Compared as sets of ids, so two references to one task count once. With {A, B} before and B, C
  // wanted, A is unlinked, C is linked and B is left untouched. All references are resolved before
  // the first link changes.
  const before = new Set(tasks.graph.blockers(task.id).map(({ id }) => id));
  const after = new Set(wanted.map((reference) => tasks.graph.mustResolve(reference).id));
  const added = [...after.difference(before)];
  const removed = [...before.difference(after)];
  for (const id of removed) tasks.graph.unlink(id, task.id, 'blocks', 'steerwright');
  for (const id of added) tasks.graph.link(id, task.id, 'blocks', 'steerwright', { holdsMerge: true });
  if (added.length + removed.length === 0) return [];
  // Read again after the changes, so the phrase gives the blockers that now stand and not just the
  // new ones.
  const handles = tasks.graph.blockers(task.id).map(taskHandle);
  return [handles.length === 0 ? 'waits for nothing' : `waits for ${handles.join(', ')}`];
}

/** What the steerwright makes of a task stands on its record at once. */
function changeVerdict(tasks: TaskService, { id }: TaskRecord, verdict: string): readonly string[] {
  // An unchanged verdict answers no phrase, so alone it doesn't make the edit count.
  if (tasks.filings.factsOf(id).verdict === verdict) return [];
  tasks.filings.setVerdict(id, verdict);
  return [`verdict "${verdict}"`];
}

/** Where a task is to run, as its record keeps it. */
function runsOnEdit(
  asked: string | null,
  repoId: string | null,
  workPlaces: TaskToolOwners['workPlaces'],
): NonNullable<TaskEdits['runsOn']> {
  // Null takes the task's own choice away, while undefined never gets here, as `editsOf` leaves
  // the field out.
  if (asked === null) return { ask: null, words: 'as the project says' };
  try {
    const ask = workPlaces.chosen(asked, repoId);
    return { ask, words: ask === RUNS_ON_THIS_MAC ? 'this computer' : workPlaces.nameOf(ask) };
  } catch (error) {
    // Thrown anew as a refusal, since `refusedInWords` lets other errors through and the model
    // would not get this sentence as its answer.
    throw new TaskGraphRefusal(`Nothing was changed: ${errorWords(error)}`);
  }
}

/**
 * Translates the tool's fields into those of the task record. Undefined means that a field was not
 * mentioned and stays as it is; null clears it. An empty parent, branch or `branchFrom` is the
 * tool's way to ask for clearing and becomes null, as does an empty result schema. Waits, verdict
 * and cost limit are not handled here, because `update` writes them by other ways.
 */
function editsOf(
  edits: TaskFieldEdits,
  { repoId }: TaskRecord,
  workPlaces: TaskToolOwners['workPlaces'],
): TaskEdits {
  const { title, goal, parent, project, startPolicy, priority, reasoning, crewSpeed, policies } = edits;
  const { runsOn, resultSchema, branchFrom, branch, programBound } = edits;
  return {
    ...givenFields({ title, goal, project, startPolicy, priority, reasoning, policies, programBound }),
    ...givenFields({ speed: crewSpeed, parent: parent === '' ? null : parent }),
    ...(runsOn !== undefined && { runsOn: runsOnEdit(runsOn, repoId, workPlaces) }),
    ...(resultSchema !== undefined && { resultSchema: isEmpty(resultSchema) ? null : resultSchema }),
    ...givenFields({
      branchFrom: branchFrom === '' ? null : branchFrom,
      branch: branch === '' ? null : branch,
    }),
  };
}

/**
 * For example, { usd: 75 } gives "a cost limit of $75", and a limit without `usd` gives "no cost
 * limit".
 */
function limitWords(limit: CostLimit): string {
  return 'usd' in limit ? `a cost limit of $${limit.usd}` : 'no cost limit';
}

/**
 * A schema without keys counts as none, so {} and null both clear the one on the task.
 */
function isEmpty(schema: object | null): boolean {
  return schema === null || Object.keys(schema).length === 0;
}
