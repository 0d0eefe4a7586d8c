/*
 * Checks a crewmate's declaration against the approval, the forge and the local git folder before
 * it touches any record. A repair is read first, with awaits, and then judged in one synchronous
 * step that extends the approval, ends it or hands the question to an assessor. Newer words of the
 * captain go a shorter way, by comparing marks. Refusals come back as text for the crewmate, and
 * the approval is looked up again after the slow reads because it may have changed.
 */
import { z } from 'zod';
import {
  type ChangeReading,
  candidateHead,
  type MergeAuthorization,
  type MergeRepairStep,
  REPAIR_IMPACTS,
  standingAuthorization,
} from '../../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { isFullCommitId } from '../../forge/commitId.ts';
import { commitAt, gitSays } from '../../git/gitProcess.ts';
import { noChecksAnew } from '../../wakes/settling.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { LocatedChange } from '../settlingCore.ts';
import { acceptRepair } from './acceptRepair.ts';
import { differingPaths, readChange } from './readChange.ts';
import type { RepairAssessments } from './repairAssessments.ts';

type Host = Pick<SettleServiceHost, 'approvals' | 'changes' | 'checks' | 'now' | 'tasks' | 'workspace'>;

/**
 * Left out, changedPaths becomes an empty list, which then counts as the claim that no path
 * differs. Evidence of nothing but spaces is refused, since it is trimmed before its length is
 * checked.
 */
const repairSchema = z.object({
  fromHead: z.string(),
  newBase: z.string(),
  impact: z.enum(REPAIR_IMPACTS),
  changedPaths: z.array(z.string()).default([]),
  evidence: z.string().trim().min(1),
});
type DeclaredRepair = z.infer<typeof repairSchema>;

const guidanceSchema = z.object({
  mark: z.int(),
  impact: z.enum(REPAIR_IMPACTS),
  evidence: z.string().trim().min(1),
});

const NEW_CARD = 'The captain decides anew: put up a new merge card once your change is ready.';

/** What an approved change does at the version that was approved, and at the repaired one. */
interface RepairReadings {
  readonly approved: ChangeReading;
  readonly repaired: ChangeReading;
}

/**
 * Judges what a crewmate says of an approved change that it brought up to date, and of the captain's newer words. A refused
 * declaration changes nothing.
 */
export class ApprovedRepairs {
  readonly #host: Host;
  readonly #assessments: Pick<RepairAssessments, 'begin' | 'retire'>;

  constructor(host: Host, assessments: Pick<RepairAssessments, 'begin' | 'retire'>) {
    this.#host = host;
    this.#assessments = assessments;
  }

  /**
   * Cheap checks on the record come first, the reads of forge and git after them. A declaration
   * that doesn't fit the schema is answered with the schema's own message on one line.
   */
  async declareRepair(taskId: string, declared: Readonly<Record<string, unknown>>): Promise<string> {
    const refused = (why: string) => `Repair refused: ${why}.`;
    const repair = repairSchema.safeParse(declared);
    if (!repair.success) return refused(z.prettifyError(repair.error).replaceAll('\n', ' '));
    const approval = this.#standing(taskId);
    if (approval === undefined) return refused("no merge approval of the captain's stands on this task");
    if (approval.review) {
      return refused('the approval is of a reviewed pull request, and holds for its reviewed version alone');
    }
    const from = candidateHead(approval);
    if (repair.data.fromHead !== from) return refused(`a repair starts from ${from}`);
    const located = this.#host.changes.locate(taskId);
    // The sentence around it adds a full stop, so the one at the end of the reason is cut.
    if (typeof located === 'string') return refused(located.replace(/\.$/, ''));
    const read = await this.#read(located, approval, repair.data);
    if (typeof read === 'string') return refused(read);
    // The captain may have taken it back meanwhile, or approved another version.
    const now = this.#standing(taskId);
    if (now?.id !== approval.id || now.generation !== approval.generation || candidateHead(now) !== from) {
      return refused('the approval changed while the repair was read');
    }
    // Nothing is awaited from the check above to the end of the judgement, so the approval that
    // was compared is the one that gets changed.
    return this.#judge(taskId, now, repair.data, read);
  }

  /**
   * Marks number the captain's newer words. With latest 3 and known 1, declaring mark 2 is
   * recorded but mark 3 still holds the merge; declaring mark 3 frees it.
   */
  declareGuidance(taskId: string, declared: Readonly<Record<string, unknown>>): string {
    const { approvals } = this.#host;
    const refused = (why: string) => `Guidance declaration refused: ${why}.`;
    const guidance = guidanceSchema.safeParse(declared);
    if (!guidance.success) return refused(z.prettifyError(guidance.error).replaceAll('\n', ' '));
    const { latest = 0, declared: known = 0 } = this.#standing(taskId)?.guidance ?? {};
    const { mark, impact } = guidance.data;
    // Zero covers two cases: no approval stands, or none of the captain's newer words were counted
    // against it.
    if (latest === 0) return refused('no words of the captain hold an approval of this task');
    if (mark > latest || mark < 1) return refused(`the captain's newest mark is ${latest}`);
    // Ends the approval at whichever valid mark is named, since changed work can't be covered by
    // words that came later.
    if (impact === 'changed-work') {
      const reason = "its crewmate declared that the captain's newer words changed the approved work";
      approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, holds: true });
      return `The captain's merge approval ended. ${NEW_CARD}`;
    }
    if (impact === 'unknown') {
      return `Their guidance through mark ${latest} goes on holding the merge. Find out what it changes, and declare that.`;
    }
    // A mark at or below the known one is not recorded, so repeating mark 2 doesn't take back a
    // declaration through mark 3.
    if (mark > known) approvals.declareGuidance(taskId, mark);
    return mark < latest
      ? `Declared through mark ${mark}. Newer words, through mark ${latest}, still hold the merge.`
      : "Declared: the captain's newer words hold the merge no longer. End your turn, and the app runs it.";
  }

  /**
   * Reads the record at each call, which is what lets declareRepair compare the approval before
   * and after its awaits.
   */
  #standing(taskId: string): MergeAuthorization | undefined {
    return standingAuthorization(this.#host.tasks.get(taskId)?.delivery);
  }

  /** Words where the declaration doesn't say what really happened. */
  async #read(
    { task, forge, branch }: LocatedChange,
    { approvedHead, target, changeReading }: MergeAuthorization,
    { fromHead, newBase, changedPaths }: DeclaredRepair,
  ): Promise<RepairReadings | string> {
    // An empty target branch falls back to the located one. Without a change on the forge, the
    // head of the branch itself is the repaired version.
    const change = await forge.changeFor(target.branch || branch);
    const toHead = change?.headSha ?? (await forge.branchHead(target.branch || branch));
    if (toHead === fromHead) return `your branch is still at ${toHead}: push the repaired version first`;
    const dir = task.repoDir;
    // A branch name or a shortened id could come to mean another commit, while this value is kept
    // in the repair step.
    if (!isFullCommitId(newBase)) return `the new base is no full commit id: ${newBase}`;
    const missing = await this.#firstMissing(dir, [approvedHead, toHead]);
    if (missing !== undefined) return `${missing} can't be read in the project's folder on this computer`;
    // Looks for the commit first, so that git is asked about ancestry only for a commit that is
    // there.
    const isIn = (await commitAt(dir, newBase)) !== null && (await isAncestor(dir, newBase, toHead));
    if (!isIn) return `${newBase} is not in ${toHead}`;
    const onto = await this.#baseHead(task, change?.base ?? (await forge.defaultBranch()), forge);
    // Commits of one's own that pass for the base would hide what they change.
    if (onto === undefined || !(await isAncestor(dir, newBase, onto))) {
      return `${newBase} is not on the branch that your change goes into`;
    }
    // The stored reading wins, so a later repair is compared with the same picture of the approved
    // change as the first one was.
    const approved = changeReading ?? (await readChange(dir, onto, approvedHead));
    const repaired = await readChange(dir, onto, toHead);
    // Only undeclared differences refuse the repair. If a.txt and b.txt differ and only a.txt is
    // named, the answer lists b.txt; naming a path that doesn't differ does no harm.
    const unnamed = differingPaths(approved, repaired).filter((path) => !changedPaths.includes(path));
    if (unnamed.length > 0) {
      return `these paths differ from the approved change and the declaration does not name them: ${unnamed.join(', ')}`;
    }
    return { approved, repaired };
  }

  async #firstMissing(dir: string, heads: readonly string[]): Promise<string | undefined> {
    for (const head of heads) if ((await commitAt(dir, head)) === null) return head;
    return undefined;
  }

  /** The newest commit of the branch that the change goes into, brought here where that is needed. */
  async #baseHead(
    { repoDir }: TaskRecord,
    base: string,
    forge: LocatedChange['forge'],
  ): Promise<string | undefined> {
    // The forge says which commit is newest, and the base is brought here only when that commit
    // isn't in the folder yet.
    const head = await forge.branchHead(base);
    if ((await commitAt(repoDir, head)) !== null) return head;
    await this.#host.workspace.dispatchBase(repoDir);
    // If the commit is still absent, the last known state of the remote branch has to do. A null
    // from both becomes undefined, which the caller turns into a refusal.
    return (
      (await commitAt(repoDir, head)) ?? (await commitAt(repoDir, `refs/remotes/origin/${base}`)) ?? undefined
    );
  }

  /**
   * Sorts the declaration by its impact: changed work ends the approval, none moves it on to the
   * new version, and anything else leaves it where it was until somebody finds out.
   */
  #judge(
    taskId: string,
    { generation, undecided }: MergeAuthorization,
    { fromHead, newBase, impact, changedPaths, evidence }: DeclaredRepair,
    { approved, repaired }: RepairReadings,
  ): string {
    const { tasks, approvals, now } = this.#host;
    const toHead = repaired.head;
    const step: MergeRepairStep = {
      ...{ fromHead, toHead, newBase, impact, changedPaths: [...changedPaths], evidence, generation },
      at: now(),
    };
    // Taken before the records change, because accepting the repair clears the undecided entry
    // that names the earlier assessor.
    const earlier = undecided?.assessment.taskId;
    const told = tasks.atomic(() => {
      // Must come first: acceptRepair looks up the readings of both versions to decide whether a
      // passed review carries over, and the approved reading can only be put on an approval that
      // still stands.
      this.#keepReadings(taskId, { approved, repaired });
      if (impact === 'changed-work') {
        this.#note(taskId, `The repaired version ${toHead} changed the approved work.`, step);
        const reason = 'its crewmate declared that its repair changed the approved work';
        approvals.endAuthorization(taskId, 'invalidated', reason, { feed: true, holds: true });
        return `Repair recorded, and the captain's merge approval ended with it. ${NEW_CARD}`;
      }
      if (impact === 'none') {
        acceptRepair(this.#host, taskId, step);
        const covered = `Repair accepted: the captain's kept merge approval now covers ${toHead}.`;
        return this.#needsAbsence(taskId, fromHead, toHead)
          ? `${covered} That no checks run was declared for the version before. ${noChecksAnew(toHead)}`
          : `${covered} End your turn: the app merges once the checks of that version passed.`;
      }
      // The step is noted but not added to the approval's lineage, so the approval doesn't cover
      // the new version yet.
      this.#note(taskId, `What the repaired version ${toHead} changed is not known yet.`, step);
      this.#assessments.begin(taskId, step);
      return `Repair recorded: another crewmate assesses whether ${toHead} kept the approved change, and nothing merges before. Declare its impact yourself as soon as you know it.`;
    });
    // Whatever the new declaration says, it replaces the question that the earlier assessor was
    // working on.
    if (earlier !== undefined) this.#assessments.retire(earlier);
    return told;
  }

  /** Whether the version before had no checks, and nobody said so of this one yet. */
  #needsAbsence(taskId: string, from: string, to: string): boolean {
    const { tasks, checks } = this.#host;
    const { declarations = [] } = tasks.get(taskId)?.delivery?.ciRepair ?? {};
    // Both must match: a declaration of no checks for some other version says nothing about this
    // one.
    const hadNone = declarations.some(({ headSha, verdict }) => headSha === from && verdict === 'no-checks');
    return hadNone && !checks.declaredAbsent(taskId, to);
  }

  /** They stand beside the approval, so that a later version can be compared without the branch. */
  #keepReadings(taskId: string, { approved, repaired }: RepairReadings): void {
    const { tasks, approvals } = this.#host;
    approvals.patchStanding(taskId, { changeReading: approved });
    // Read after the patch above, so that the approval written back below already carries its
    // reading. An earlier copy would undo it.
    const { mergeAuthorization, versionReadings = [] } = tasks.graph.mustResolve(taskId).delivery ?? {};
    // Older readings of these two versions give way to the new ones. From A and B, with A approved
    // and C repaired, the list becomes B, A, C.
    const heads = [approved.head, repaired.head];
    tasks.delivery.recordApprovedChangeReading(taskId, {
      mergeAuthorization,
      versionReadings: [...versionReadings.filter(({ head }) => !heads.includes(head)), approved, repaired],
    });
  }

  #note(taskId: string, text: string, step: MergeRepairStep): void {
    this.#host.tasks.note(taskId, text, { news: true, data: { mergeRepair: step } });
  }
}

/**
 * Git counts a commit as its own ancestor, so a new base that is itself the tip of the branch
 * passes.
 */
function isAncestor(dir: string, commit: string, of: string): Promise<boolean> {
  return gitSays(dir, ['merge-base', '--is-ancestor', commit, of]);
}
