import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { type AppPaths, crewmateSessionsDir, crewmateTempDir } from '../../common/paths.ts';
import { resolveCommitName, withCommitName } from '../../git/commitName.ts';
import type { CommandRunner } from '../../jobs/jobManager.ts';
import { compactionRule } from '../../session/compaction.ts';
import type { CrewmateSpec, SessionBackend } from '../../session/contract.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import { serveAnswerFiles } from '../../tools/answerFiles.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import type { CrewStand } from '../starting/stand.ts';
import { type GuidanceSources, runbookGuidance } from './guidance.ts';
import { personalGiven } from './personal.ts';

export interface CrewmateSpecSources extends GuidanceSources {
  readonly paths: AppPaths;
  readonly settings: Pick<SettingsStore, 'getSummaryPoint' | 'getPersonalResourcesEnabled'>;
  readonly commands: CommandRunner;
  readonly toolsFor: (task: TaskRecord) => readonly BoundTool[];
  readonly instructionsFor: (tools: readonly BoundTool[]) => string;
  /** Has a project's missing folder brought back; answers why nobody can work in it. */
  readonly folderMissing: (task: TaskRecord) => Promise<string>;
}

/** The folder, or the nearest above it that is there: whoever brings a folder back has to begin somewhere. */
function standingFolder(folder: string): string {
  return existsSync(folder) || dirname(folder) === folder ? folder : standingFolder(dirname(folder));
}

/** What a crewmate's session is opened with. */
export async function crewmateSessionSpec(
  task: TaskRecord,
  { binding, model, thinking, speed }: CrewStand,
  sources: CrewmateSpecSources,
): Promise<CrewmateSpec> {
  const { paths, settings, commands, toolsFor, instructionsFor, folderMissing } = sources;
  const { id, worktreeDir, repoDir, shape } = task;
  const cwd = worktreeDir || (shape?.in_place ? standingFolder(repoDir) : repoDir);
  // Opened in the folder above it, a crewmate would do to that what it was told to do here.
  if (worktreeDir === '' && !existsSync(cwd)) throw new Error(await folderMissing(task));
  const tools = toolsFor(task);
  const apart = isUnsafeDataReader(task);
  const given = apart ? undefined : resourcesOf(task, binding.backend, sources);
  return {
    role: 'crewmate',
    owner: id,
    binding,
    model,
    ...(thinking && { thinking }),
    ...(speed && { speed }),
    instructions: { base: [instructionsFor(tools), ...(given?.texts ?? [])].filter(Boolean).join('\n\n') },
    ...given?.resources,
    cwd,
    shell: { env: withCommitName({}, await resolveCommitName(cwd)), path: [] },
    // A reader can't open files, so the owners of its reads refuse what is too long.
    tools: apart ? tools : serveAnswerFiles(tools, join(crewmateTempDir(paths, id), 'answers')),
    ...(apart && { apart }),
    sessionsDir: crewmateSessionsDir(paths, id),
    commands,
    compaction: () => compactionRule(settings.getSummaryPoint()),
  };
}

/** What a crewmate reads and can call up beside its own instructions: the person's resources, then those of runbooks. */
function resourcesOf(task: TaskRecord, backend: SessionBackend, sources: CrewmateSpecSources) {
  const personal = personalGiven(sources.settings, backend);
  const runbooks = runbookGuidance(task, backend, sources);
  return {
    texts: [runbooks.text, personal.text],
    resources: {
      skills: () => [...personal.skills(), ...runbooks.skills()],
      plugins: personal.plugins,
    },
  };
}
