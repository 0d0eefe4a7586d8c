import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { HEARTBEAT_RULE_ID, RULE_NOTES_MAX_CHARS } from '../../shared/records/automation.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import { automationTitle } from '../../shared/words/automations.ts';
import { fenceOutside } from '../common/fenceOutside.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { type AppPaths, crewmateAutomationDir } from '../common/paths.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { type PlantedThreat, scanPlantedWords } from '../common/plantedWords.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import type { Scheduler } from './scheduler.ts';

/** The page that the runs of an automation leave one another, as a run's crewmate has it. */
export const RULE_NOTES_FILE = 'automation-notes.md';

/** No page is as long, and a file that is longer isn't read. */
const MOST_BYTES = 1_000_000;
const GONE = 'The automation is gone, and its notes with it.';

export interface RunNotesHost {
  readonly paths: AppPaths;
  readonly scheduler: Pick<Scheduler, 'notes' | 'rule' | 'saveNotes'>;
  readonly tasks: Pick<TaskService, 'get'> & {
    readonly capture: Pick<TaskService['capture'], 'automationBehind'>;
  };
}

const THREATS: Readonly<Record<PlantedThreat, string>> = {
  'instruction-override': 'an instruction to ignore what agents are told',
  'url-exfil': 'an address that carries data out',
  credential: 'what looks like a key',
};

/** Hands an automation's page of notes to the crewmate of each run, and takes it back with that one's report. */
export class RunNotes {
  readonly #host: RunNotesHost;

  constructor(host: RunNotesHost) {
    this.#host = host;
  }

  /** What the brief of a run's task says of the page; nothing for any other task. */
  section(taskId: string): string | undefined {
    const rule = this.#ruleOf(taskId);
    if (rule === undefined) return undefined;
    const page = this.#host.scheduler.notes(rule.id);
    const isOlder = page !== undefined && page.ruleRevision < rule.revision;
    return [
      `Notes: this task is a run of the automation "${automationTitle(rule)}". Its runs leave one another one page, which you have as ${this.#fileOf(taskId)}.`,
      `If a later run can use what you learned, bring the page up to date there, at most ${counted(RULE_NOTES_MAX_CHARS)} characters, and name the file in "files" of your report.`,
      ...(isOlder ? ['It was written before the captain last changed the automation.'] : []),
      page ? fenceOutside('automation-notes', page.at, page.text) : 'No run has written anything there yet.',
    ].join('\n');
  }

  /** Puts the page where the brief says that it is. */
  handOver(taskId: string): void {
    const rule = this.#ruleOf(taskId);
    if (rule) writeOwnerOnlyFile(this.#fileOf(taskId), this.#host.scheduler.notes(rule.id)?.text ?? '');
  }

  /** Stands before the reports of a run: the page that goes with one is kept in its write. */
  readonly toolsFor = (
    { id }: Pick<TaskRecord, 'id'>,
    { onReport }: CrewmateToolDelegate,
  ): CrewmateToolDelegate => {
    if (!onReport || !this.#ruleOf(id)) return {};
    return {
      onReport: async ({ files = [], ...said }, call) => {
        const [pages, others] = [files.filter(isPage), files.filter((file) => !isPage(file))];
        const report = { ...said, ...(others.length > 0 && { files: others }) };
        if (pages.length === 0) return onReport(report, call);
        const keep = await this.take(id, pages);
        let answer = '';
        const alongside = (reported: string) => {
          answer = `${reported} ${keep()}`;
          call.alongside(answer);
        };
        await onReport(report, { ...call, alongside });
        return answer;
      },
    };
  };

  /** Judges the files of a report, and answers what keeps the page and says so; throws what its crewmate must mend first. */
  async take(taskId: string, files: readonly string[]): Promise<() => string> {
    const { scheduler, tasks } = this.#host;
    const rule = this.#ruleOf(taskId);
    if (rule === undefined) {
      const ruleId = tasks.capture.automationBehind(taskId);
      // The report itself is wanted in any case.
      if (ruleId !== undefined && scheduler.rule(ruleId) === undefined) return () => GONE;
      throw new Error("This task was not started by an automation's run, so no notes are kept of it.");
    }
    const text = await this.#readPage(taskId, files);
    if (text.length > RULE_NOTES_MAX_CHARS) throw tooLong(`${counted(text.length)} characters`);
    const threat = scanPlantedWords(text);
    if (threat !== undefined) throw new Error(`Your notes hold ${THREATS[threat]}, so nothing was saved.`);
    return () => {
      if (scheduler.rule(rule.id) === undefined) return GONE;
      scheduler.saveNotes(rule.id, text, taskId);
      return "Your notes are kept for the automation's next run.";
    };
  }

  async #readPage(taskId: string, files: readonly string[]): Promise<string> {
    const page = this.#fileOf(taskId);
    const [file = '', ...others] = files;
    const isPage = others.length === 0 && basename(file) === RULE_NOTES_FILE;
    const path = isPage && (await pathWithin(join(page, '..'), file).catch(() => undefined));
    if (!path) throw new Error(`Only your automation's notes can go with a report: ${page}`);
    const { size } = await stat(path);
    if (size > MOST_BYTES) throw tooLong(`${counted(size)} bytes`);
    return (await readFile(path, 'utf8')).trim();
  }

  /** A rule that never runs again has no use for notes, and nobody reads on what strangers may have worded. */
  #ruleOf(taskId: string): ScheduleRule | undefined {
    const { tasks, scheduler } = this.#host;
    const ruleId = tasks.capture.automationBehind(taskId);
    if (ruleId === undefined || ruleId === HEARTBEAT_RULE_ID) return undefined;
    const [task, rule] = [tasks.get(taskId), scheduler.rule(ruleId)];
    return task && !isUnsafeDataReader(task) && rule?.spec.kind !== 'once' ? rule : undefined;
  }

  #fileOf(taskId: string): string {
    return join(crewmateAutomationDir(this.#host.paths, taskId), RULE_NOTES_FILE);
  }
}

function isPage(file: string): boolean {
  return basename(file) === RULE_NOTES_FILE;
}

function tooLong(size: string): Error {
  const most = counted(RULE_NOTES_MAX_CHARS);
  return new Error(
    `Your notes have ${size}, and a page holds ${most} at most. Nothing was saved: shorten them.`,
  );
}

function counted(count: number): string {
  return count.toLocaleString('en-US');
}
