/** A task reached on a walk, and the step it was reached from. */
export interface Step {
  readonly id: string;
  readonly before: Step | undefined;
}

/**
 * Every task reached from the starts by going on to what `next` names, nearest first. Links, parents and
 * replacements can form loops, so each task is reached only once.
 */
export function* walkTasks(
  starts: Iterable<string>,
  next: (id: string) => Iterable<string>,
): Generator<Step, void, undefined> {
  const seen = new Set<string>();
  const steps: Step[] = [];
  const reach = (ids: Iterable<string>, before: Step | undefined) => {
    for (const id of ids) {
      if (seen.has(id)) continue;
      seen.add(id);
      steps.push({ id, before });
    }
  };
  reach(starts, undefined);
  for (const step of steps) {
    yield step;
    reach(next(step.id), step);
  }
}

/** The tasks from the walk's start to this step. */
export function pathTo(step: Step): readonly string[] {
  const path: string[] = [];
  for (let at: Step | undefined = step; at !== undefined; at = at.before) path.unshift(at.id);
  return path;
}
