// Waits for the list of projects.

interface TaskRow {
  readonly projectId: string | null;
  readonly status: string;
  readonly answerNoteId?: string | null | undefined;
  readonly waitingCardId?: string | null | undefined;
  readonly minimizedCardId?: string | null | undefined;
  readonly requiredAction?: string | null | undefined;
}

interface CountedProject {
  readonly id: string;
  readonly counts: object;
}

/** The board's projects, each with how many of its tasks wait on the captain. */
export function presentProjects<Project extends CountedProject>(
  projects: readonly Project[],
  tasks: readonly TaskRow[],
): readonly (Project & { readonly counts: Project['counts'] & { readonly waitingOnYou: number } })[] {
  const waiting = new Map<string, number>();
  for (const task of tasks) {
    if (task.projectId === null || !waitsOnCaptain(task)) continue;
    waiting.set(task.projectId, (waiting.get(task.projectId) ?? 0) + 1);
  }
  return projects.map((project) => ({
    ...project,
    counts: { ...project.counts, waitingOnYou: waiting.get(project.id) ?? 0 },
  }));
}

/** A card or a note waits whatever became of its task; what a record asks for ends with the task. */
function waitsOnCaptain(task: TaskRow): boolean {
  if (task.answerNoteId || task.waitingCardId || task.minimizedCardId) return true;
  return Boolean(task.requiredAction) && (task.status === 'open' || task.status === 'active');
}
