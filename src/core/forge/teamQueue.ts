/** The files that a merge queue of the team's own brought into a project, by the kind of its host. */
export const TEAM_QUEUE_FILES = {
  github: ['.github/workflows/ambrovex-queue.yml'],
  gitlab: ['.gitlab/ambrovex-queue.yml'],
} as const;
