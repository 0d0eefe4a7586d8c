/*
 * Puts together what a crewmate's session is opened with, in two halves. saidToCrewmate gathers
 * the words and choices that hold on whatever computer the work is done, and givenHere adds the
 * folder, shell, directories and live lookups of this one. crewmateSessionSpec resolves the tools
 * once and hands the same list to both, so the names that are told match the tools that are bound.
 * A task that isUnsafeDataReader picks out gets neither runbook guidance nor personal resources in
 * either half.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SaidCrewmate } from '../../../shared/records/saidCrewmate.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { type AppPaths, crewmateSessionsDir, crewmateTempDir } from '../../common/paths.ts';
import type { CommandRunner } from '../../jobs/jobManager.ts';
import { joinedShell } from '../../processes/hostEnv.ts';
import type { CrewmateSpec } from '../../session/contract.ts';
import { type CrewmateHere, crewmateSpecOf } from '../../session/crewmateSpec.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import { copyFolderOf } from '../../tasks/taskCopies.ts';
import { isInPlace } from '../../tasks/workInPlace.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import type { CrewShellPart } from '../crewCore.ts';
import type { CrewStand } from '../starting/stand.ts';
import { type GuidanceSources, runbookGuidance } from './guidance.ts';
import { personalGiven } from './personal.ts';

export interface CrewmateSpecSources extends GuidanceSources {
  readonly paths: AppPaths;
  readonly settings: Pick<SettingsStore, 'getSummaryPoint' | 'getPersonalResourcesEnabled'>;
  readonly commands: CommandRunner;
  readonly shellParts: readonly CrewShellPart[];
  readonly toolsFor: (task: TaskRecord) => readonly BoundTool[];
  /** Which build of the app it works in. */
  readonly build: string;
  /**
   * Takes names alone, so the instructions can also be worded for tools that aren't bound on this
   * computer.
   */
  readonly instructionsFor: (task: TaskRecord, tools: readonly Pick<BoundTool, 'name'>[]) => string;
  /** Has a project's missing folder brought back; answers why nobody can work in it. */
  readonly folderMissing: (task: TaskRecord) => Promise<string>;
}

/** What a crewmate's session on this computer is opened with. */
export async function crewmateSessionSpec(
  task: TaskRecord,
  stand: CrewStand,
  sources: CrewmateSpecSources,
): Promise<CrewmateSpec> {
  const tools = sources.toolsFor(task);
  const said = saidToCrewmate(task, stand, tools, sources);
  return crewmateSpecOf(task.id, said, await givenHere(task, stand, tools, sources));
}

/** What is said to a task's crewmate, on whatever computer it works. */
export function saidToCrewmate(
  task: TaskRecord,
  { backend, model, thinking, speed }: CrewStand,
  tools: readonly Pick<BoundTool, 'name'>[],
  sources: GuidanceSources & Pick<CrewmateSpecSources, 'settings' | 'build' | 'instructionsFor'>,
): SaidCrewmate {
  const apart = isUnsafeDataReader(task);
  const guidance = apart ? '' : runbookGuidance(task, backend, sources).text;
  // An unset thinking or speed, and an apart that is false, leave their keys out instead of
  // setting them to undefined. For a reader the build and the guidance are empty strings, which
  // the filter drops, so its instructions end without stray blank lines.
  return {
    ...{ backend, model },
    ...(thinking && { thinking }),
    ...(speed && { speed }),
    instructions: [sources.instructionsFor(task, tools), apart ? '' : sources.build, guidance]
      .filter(Boolean)
      .join('\n\n'),
    tools: tools.map(({ name }) => name),
    ...(apart && { apart }),
    summaryPoint: sources.settings.getSummaryPoint(),
  };
}

async function givenHere(
  task: TaskRecord,
  { binding }: CrewStand,
  tools: readonly BoundTool[],
  sources: CrewmateSpecSources,
): Promise<CrewmateHere> {
  const { paths, settings, commands, shellParts } = sources;
  // Tested before the folder is looked for, so a conversation held elsewhere doesn't set off
  // bringing a folder back here.
  if (binding === undefined) throw new Error('The conversation is held on another computer.');
  const cwd = await workFolder(task, sources);
  const personal = personalGiven(settings, binding.backend);
  const runbooks = runbookGuidance(task, binding.backend, sources);
  // The shell parts run side by side, but their results are joined in the order of shellParts. One
  // that rejects fails the whole spec.
  return {
    ...{ binding, cwd, commands, tools },
    shell: joinedShell(await Promise.all(shellParts.map((part) => part(task, cwd)))),
    sessionsDir: crewmateSessionsDir(paths, task.id),
    answersDir: join(crewmateTempDir(paths, task.id), 'answers'),
    // Read again at each call, whereas the said half carries the value from when the session was
    // opened.
    summaryPoint: () => settings.getSummaryPoint(),
    ...(isUnsafeDataReader(task)
      ? { instructions: '' }
      : {
          instructions: personal.text,
          // Also a function, so a runbook or personal resource that is switched later shows at the
          // next look. Personal skills come before those of the runbooks.
          skills: () => [...personal.skills(), ...runbooks.skills()],
          plugins: personal.plugins,
        }),
  };
}

async function workFolder(
  task: TaskRecord,
  { folderMissing }: Pick<CrewmateSpecSources, 'folderMissing'>,
): Promise<string> {
  const folder = copyFolderOf(task);
  // With in_place set, the nearest existing folder takes the place of a missing one: for /a/b/c
  // where only /a is there, this gives /a. Otherwise the path goes on as it is, whether or not it
  // exists yet.
  const cwd = task.shape?.in_place ? standingFolder(folder) : folder;
  // Opened in the folder above it, a crewmate would do to that what it was told to do here.
  if (isInPlace(task) && !existsSync(cwd)) throw new Error(await folderMissing(task));
  return cwd;
}

/** The folder, or the nearest above it that is there: whoever brings a folder back has to begin somewhere. */
function standingFolder(folder: string): string {
  // The dirname of a root is the root itself, which ends the climb when nothing on the path
  // exists.
  return existsSync(folder) || dirname(folder) === folder ? folder : standingFolder(dirname(folder));
}
