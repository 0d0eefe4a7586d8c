import { join } from 'node:path';
import { dataPath } from './dataFolder.ts';
import { pathSegment } from './pathSegment.ts';

/** The folder of the personal workspace, which holds the person's own panels, among the projects. */
export const PERSONAL_WORKSPACE_NAME = 'personal';

/** The places in the data folder that several areas share. Naming them creates nothing. */
export interface AppPaths {
  readonly userData: string;
  readonly accountsDir: string;
  /** The models file of custom providers and of what a person changed of the known ones. */
  readonly modelsPath: string;
  readonly steerwrightSessionsDir: string;
  /** One folder for each task. */
  readonly crewmatesDir: string;
  readonly worktreesDir: string;
  /** Working copies that wait for their deletion. */
  readonly worktreeTrashDir: string;
  /** Working copies that are kept ready for a later task. */
  readonly worktreePoolDir: string;
  readonly defaultWorkspaceDir: string;
  /** Every project has its name here: as a real folder, or as a link to where it lies. */
  readonly fleetDir: string;
  readonly personalWorkspaceDir: string;
  /** The person's own runbooks, which lie in that workspace. */
  readonly runbooksDir: string;
  /** What others made and the captain added, each in a folder of its id. */
  readonly pluginsDir: string;
  /** What waits for their yes, the same way. */
  readonly pluginsStagingDir: string;
}

export function appPathsFor(userData: string): AppPaths {
  const fleetDir = dataPath(userData, 'fleet');
  const personalWorkspaceDir = join(fleetDir, PERSONAL_WORKSPACE_NAME);
  return {
    userData,
    accountsDir: dataPath(userData, 'accounts'),
    modelsPath: dataPath(userData, 'auth', 'models.json'),
    steerwrightSessionsDir: dataPath(userData, 'steerwright', 'sessions'),
    crewmatesDir: dataPath(userData, 'crewmates'),
    worktreesDir: dataPath(userData, 'worktrees'),
    worktreeTrashDir: dataPath(userData, 'worktree-trash'),
    worktreePoolDir: dataPath(userData, 'worktree-pool'),
    defaultWorkspaceDir: dataPath(userData, 'default-workspace'),
    fleetDir,
    personalWorkspaceDir,
    runbooksDir: join(personalWorkspaceDir, 'runbooks'),
    pluginsDir: dataPath(userData, 'plugins'),
    pluginsStagingDir: dataPath(userData, 'plugins-staging'),
  };
}

/**
 * What stays of a closed task's folder, because the closed record shows it or others may still need it: conversations,
 * what its cards and its change's story show, the files that it reported, what was kept of its work elsewhere, and what
 * could not be ended.
 */
export const KEPT_TASK_PARTS: ReadonlySet<string> = new Set([
  'sessions',
  'card-pictures',
  'story',
  'proof',
  'reported',
  'placed',
  'left-running.json',
]);

/** Everything that the app keeps of a task beside its record. */
export function crewmateFolder(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId));
}

/** A crewmate's saved conversations. */
export function crewmateSessionsDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'sessions');
}

/** What a crewmate shows of its work: pictures, recordings, logs. */
export function crewmateEvidenceDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'evidence');
}

/** The app's copies of what proves a crewmate's change, which the crewmate can't alter any more. */
export function crewmateProofDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'proof');
}

/** The app's copies of the pictures and recordings on a crewmate's cards, which outlive its working copy. */
export function crewmateCardPicturesDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'card-pictures');
}

/** The files in which a crewmate writes the bodies of its cards. */
export function crewmateCardBodiesDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'card-bodies');
}

/** What an automation hands to the crewmate of one of its runs. */
export function crewmateAutomationDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'automation');
}

/** The skills that runbooks give a crewmate. */
export function crewmateSkillsDir(paths: Pick<AppPaths, 'crewmatesDir'>, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'runbook-skills');
}

/** A crewmate's own temporary files. */
export function crewmateTempDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'temp');
}

/** The files that a crewmate reported, as they were then. */
export function crewmateReportedDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'reported');
}

/** What came to a task's crewmate from elsewhere. */
export function crewmateHandoverDir(paths: AppPaths, taskId: string): string {
  return handedOverIn(crewmateTempDir(paths, taskId));
}

export const HANDED_OVER_DIR = 'handed-over';

/** The same within the crewmate's temporary files, on whatever computer they lie. */
export function handedOverIn(temp: string): string {
  return join(temp, HANDED_OVER_DIR);
}

/** What is kept of a task's work on another computer. */
export function crewmatePlacedDir(paths: AppPaths, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'placed');
}

/** The programs of a closed task that could not be ended. */
export function keptLeftoversFile(paths: Pick<AppPaths, 'crewmatesDir'>, taskId: string): string {
  return join(paths.crewmatesDir, pathSegment(taskId), 'left-running.json');
}
