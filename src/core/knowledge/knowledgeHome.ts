import type { KnowledgeStore } from './knowledgeStore.ts';

/** A registered project, as collections are named by it. */
export interface KnowledgeProject {
  readonly id: string;
  readonly name: string;
}

/** What the facets of the service share. */
export interface KnowledgeHome {
  /** Throws where the collection can't be read. */
  store(): KnowledgeStore;
  now(): number;
  /** Told once of each committed change. */
  changed(): void;
  projects(): readonly KnowledgeProject[];
  /** The projects that read as one with this one, itself among them. */
  together(projectId: string): readonly string[];
  /** Empty for the captain's own collection. */
  nameOf(scope: string): string;
}
