import type { TagCheckReach } from '../../../shared/records/tagCheck.ts';

/** How a project stands with tags, at the moment at which the captain asks for some. */
export interface TagSuggestionFacts {
  readonly project: { readonly id: string; readonly key: string; readonly name: string };
  /** How many tasks there are to tag; checking them takes a request each. */
  readonly reaches: Readonly<Record<TagCheckReach, number>>;
  /** New tasks are tagged by themselves. */
  readonly auto: boolean;
  /** The outside model that says which tags fit; nothing while the captain's own models do. */
  readonly answerer?: string;
}

/** By this the steerwright knows what follows from the captain's words. */
const TAG_SUGGESTION_MARKER = '[tag suggestion request]';

/** What the steerwright is told beside the captain's wish for tags. */
export function tagSuggestionNote({ project, reaches, auto, answerer }: TagSuggestionFacts): string {
  const by = answerer ?? "the user's own models";
  return [
    `${TAG_SUGGESTION_MARKER} The app adds this to the user's words.`,
    `project: ${project.name} (key ${project.key}, id ${project.id})`,
    `tasks that can carry tags: ${reaches.open} open, ${reaches.every} with those that are closed`,
    `new tasks are tagged automatically: ${auto ? `yes, by ${by}` : 'no'}`,
    "Read the project's tasks, and its tags with app_state. Suggest on one card the few tags that would sort this work best, each with a short name and a sentence on which tasks get it. Add those that the user takes with app_change, project-tags.",
    auto
      ? `Tasks that are there already get the new tags once the user starts "Check existing tasks" in the project's settings: one request for each task, answered by ${by}.`
      : 'Tasks get these tags by themselves once the user turns on "Tag tasks automatically" in Settings, under Intelligence.',
  ].join('\n');
}
