/** Who reads or writes knowledge. */
export type KnowledgeActor =
  | { readonly kind: 'captain' }
  | {
      readonly kind: 'steerwright';
      /** The captain's own words carry what it does. */
      readonly heardCaptain: boolean;
    }
  | {
      readonly kind: 'crewmate';
      readonly taskId: string;
      /** The folder that it works in; throws in words where that can't be read. */
      readonly workingCopy?: () => string;
      /** The project that this is of. */
      readonly project?: string;
    };

export function actorId(actor: KnowledgeActor): string {
  return actor.kind === 'crewmate' ? `task:${actor.taskId}` : actor.kind;
}

/** The words of a refusal, for whoever asked. */
export class KnowledgeRefusal extends Error {
  override readonly name = 'KnowledgeRefusal';
}
