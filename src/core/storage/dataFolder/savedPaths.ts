import { DATA_FOLDER, type DataOwner } from '../../common/dataFolder.ts';

/** The folders that boxes are shown from, each with a name that was drawn. */
const DRAWN_NAME = /^word-profile-[A-Za-z0-9]{6}$/;

/** Whose something in the data folder is; nothing for what the app hasn't put there. */
export function dataOwnerOf(name: string): DataOwner | undefined {
  const owners: ReadonlyMap<string, DataOwner> = new Map(Object.entries(DATA_FOLDER));
  return owners.get(name) ?? (DRAWN_NAME.test(name) ? 'computer' : undefined);
}

/**
 * The columns of the record that hold places in the data folder, as the whole value or within JSON. Where that folder
 * changes its place, they change with it. What was said of a file in words stays as it was said.
 */
export const PATH_COLUMNS: Readonly<Record<string, readonly string[]>> = {
  /** The file of the steerwright's conversation. */
  settings: ['value'],
  repos: ['path'],
  task_executions: ['repo_dir', 'worktree_dir', 'session_file'],
  task_sessions: ['file', 'resume_token'],
  task_session_observations: ['file'],
  captain_asks: ['message_files_json'],
};
