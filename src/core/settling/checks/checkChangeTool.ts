/*
 * Answers one check_change call, either by recording what the crewmate said or by reading the
 * task's checks. `checkForCrew` parses the call and turns down combinations that don't go together
 * before anything is recorded. A batch has to come alone and leaves by its own road. Otherwise the
 * review, the absence and the remaining declarations run one after another, and the lines they
 * answer are joined. Only a call that yields no line at all falls through to a plain reading.
 */
import { taskHandle } from '../../../shared/records/task.ts';
import { deliverableOf } from '../../crew/starting/workShape.ts';
import { BATCH_DECLARATION_WORDS } from '../batchRoadWords.ts';
import type { CheckRun } from '../settlingCore.ts';
import { declareBatch } from './batchDeclarations.ts';
import { type CheckChangeInput, checkChangeInputSchema, declareCheckAction } from './checkDeclarations.ts';
import type { ChecksHost } from './checksHost.ts';
import { PROJECT_ABSENCE_WORDS } from './checkWords.ts';
import type { RerunRecords } from './rerunRecords.ts';

type Host = Pick<
  ChecksHost,
  'approvals' | 'batches' | 'declareNoChecks' | 'now' | 'publishing' | 'repoOf' | 'reviewing' | 'tasks'
>;

interface CheckAnswers {
  readonly checks: { run(taskId: string): Promise<CheckRun> };
  readonly reruns: Pick<RerunRecords, 'runOf'>;
}

const EFFECT_ONLY = 'this task makes an effect and ships no change';
const CONFLICT_REPAIR_ALONE =
  'Check declaration refused: send a conflictRepair on its own, not beside a diagnosis, repair or rerun.';

/** What crewmates hear when they read their checks, or say what they know of them. */
export class CheckChangeTool {
  readonly #host: Host;
  readonly #answers: CheckAnswers;

  constructor(host: Host, answers: CheckAnswers) {
    this.#host = host;
    this.#answers = answers;
  }

  /** `alongside` gets the answer within the write of a declaration that is all that was said. */
  async checkForCrew(
    taskId: string,
    declared: Readonly<Record<string, unknown>> = {},
    alongside: (answer: string) => void = () => {},
  ): Promise<string> {
    // Input of the wrong shape throws here instead of giving a refusal text. Unknown top-level
    // fields are dropped, so a call that holds nothing else counts as empty and reads the checks.
    const input = checkChangeInputSchema.parse(declared);
    const task = this.#host.tasks.get(taskId);
    if (task === undefined) return `Task ${taskId} is no longer available.`;
    const isEffect = deliverableOf(task) === 'operation';
    // The `??` chain asks whether one of the three was given, not whether it is truthy: a `pull`
    // of 0 is refused here too.
    if (isEffect && (input.pull ?? input.absentChecks ?? input.conflictRepair) !== undefined) {
      return `check_change refused: ${EFFECT_ONLY}, so there is nothing of it to review or to merge.`;
    }
    if (input.batch) {
      const beside = Object.keys(input).find((field) => field !== 'batch');
      return beside === undefined
        ? declareBatch(this.#host, taskId, input.batch)
        : BATCH_DECLARATION_WORDS.beside(beside);
    }
    const { pull, skipRules, absentChecks } = input;
    if (pull === undefined && skipRules)
      return 'check_change refused: skipRules goes beside pull, the pull request it is about.';
    // Refused before the first await, so no review has been prepared yet. An absence for this
    // version alone may still go beside `pull`.
    if (pull !== undefined && absentChecks?.project) return PROJECT_ABSENCE_WORDS.withPull;
    const review = pull === undefined ? undefined : { pull, ...(skipRules && { skipRules }) };
    // The entries are evaluated in order, each awaited before the next starts. `alongside` is
    // handed on only without a review or an absence, since their lines would make the
    // declaration's text just a part of the answer.
    const lines = [
      // What else the call says is then of that pull request.
      ...(review ? [await this.#host.reviewing.prepareReview(taskId, review)] : []),
      ...(absentChecks ? [await this.#declareAbsence(taskId, absentChecks)] : []),
      ...(await this.#declare(taskId, input, review || absentChecks ? undefined : alongside)),
    ];
    if (lines.length > 0) return lines.join('\n');
    if (isEffect) {
      return `${taskHandle(task)}: ${EFFECT_ONLY}, so this task has no pull request. Read its runs with read_workflow.`;
    }
    return (await this.#answers.checks.run(taskId)).text;
  }

  async #declare(
    taskId: string,
    input: CheckChangeInput,
    alongside?: (answer: string) => void,
  ): Promise<readonly string[]> {
    const { tasks, now, reviewing, approvals, publishing } = this.#host;
    const { conflictRepair, captainGuidance, declaration, diagnosis, repair, rerun } = input;
    // Serves only as a test that one of the four is there. The whole input goes to
    // `declareCheckAction`, so a diagnosis and a rerun in one call are both recorded.
    const action = declaration ?? diagnosis ?? repair ?? rerun;
    // Returns before any write, so guidance sent in the same call isn't recorded either.
    if (conflictRepair && action) return [CONFLICT_REPAIR_ALONE];
    const lines: string[] = [];
    if (action) {
      const run = rerun && this.#answers.reruns.runOf(taskId, rerun.headSha);
      // Wraps the write that `declareCheckAction` makes, so that `alongside` is called before this
      // outer one ends. The callback is synchronous; the async steps have to stay outside it.
      tasks.atomic(() => {
        const { read, text } = declareCheckAction(tasks, taskId, input, now(), run);
        // A refused declaration is not passed on, and neither is one with guidance beside it,
        // because the guidance adds a further line to the answer.
        if (read && !captainGuidance) alongside?.(text);
        lines.push(text);
      });
    }
    if (conflictRepair) {
      lines.push(await reviewing.declareRepair(taskId, conflictRepair));
      // The approved merge goes in at the repaired version, and only with its story there.
      lines.push(...(await publishing.renewStory(taskId)));
    }
    if (captainGuidance) lines.push(reviewing.declareGuidance(taskId, captainGuidance));
    // What was declared may have ended the approval in front, and the next one waits for nothing else.
    if (conflictRepair || captainGuidance) approvals.promoteQueued(taskId);
    return lines;
  }

  /**
   * Reads the checks first and accepts the declaration only for the version that this reading
   * found, then writes it and reads again for the answer.
   */
  async #declareAbsence(
    taskId: string,
    { headSha, evidence, localGate, project }: NonNullable<CheckChangeInput['absentChecks']>,
  ): Promise<string> {
    const { checks } = this.#answers;
    const { tasks, now, repoOf, declareNoChecks } = this.#host;
    const refused = (why: string) => `Absence declaration refused: ${why}`;
    if (evidence.trim() === '' || localGate.trim() === '') {
      return refused('say what shows that none run, and what you ran in their place.');
    }
    const read = await checks.run(taskId);
    if (read.checked === undefined) return refused(`the task has no open pull request. ${read.text}`);
    if (read.checked.headSha !== headSha) {
      return refused(`the change is at ${read.checked.headSha}, not at ${headSha}.`);
    }
    // The task is fetched only after the await, because its change may have moved during the
    // reading. Its recorded checks must be of the declared version, or the absence would be
    // written onto another one's.
    const task = tasks.get(taskId);
    const { checks: reading, ciRepair } = task?.delivery ?? {};
    if (task === undefined || reading?.headSha !== headSha) return refused('the change moved on meanwhile.');
    const ran = reading.items.map(({ name }) => name);
    // Only a claim for the whole project is held against the checks that were listed: a single
    // name among them refuses it.
    if (project && ran.length > 0) return `${PROJECT_ABSENCE_WORDS.ran(ran)}\n${read.text}`;
    const declared = { headSha, verdict: 'no-checks', evidence, localGate, at: now() };
    const repo = project && repoOf(task);
    // The task's own record and the project's are written in one step. Without `project`, `repo`
    // is undefined and only the task's is touched.
    tasks.atomic(() => {
      tasks.delivery.recordCheckFacts(taskId, {
        checks: { ...reading, absenceDeclared: true },
        ciRepair: { ...ciRepair, declarations: [...(ciRepair?.declarations ?? []), declared] },
      });
      if (repo) declareNoChecks(repo.id, { task: taskHandle(task), head: headSha });
    });
    const { text } = await checks.run(taskId);
    return project ? `${PROJECT_ABSENCE_WORDS.recorded}\n${text}` : text;
  }
}
