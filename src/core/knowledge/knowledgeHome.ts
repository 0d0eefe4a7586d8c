// Waits for the knowledge that agents keep.

import type { KnowledgeStore } from './knowledgeStore.ts';

/** What the parts of the service share. */
export interface KnowledgeHome {
  /** Throws where the collection can't be read. */
  store(): KnowledgeStore;
  now(): number;
  changed(): void;
  projects(): readonly { readonly id: string; readonly name: string }[];
  together(projectId: string): readonly string[];
}
