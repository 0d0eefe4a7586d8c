import {
  knowledgeConceptNamed,
  knowledgeFindingNamed,
  knowledgeRetired,
} from '../../../../shared/i18n/messages.ts';
import type { KnowledgeRef } from '../../../../shared/records/knowledgeView.ts';
import type { LinkedEntry } from '../../frameRealm/messages.ts';

/** What a link to an entry reads as. */
export function referenceLabel({ id, kind, title, retired }: KnowledgeRef): string {
  const named =
    kind === 'finding' ? knowledgeFindingNamed({ id, title }) : knowledgeConceptNamed({ id, title });
  return retired ? `${named} (${knowledgeRetired()})` : named;
}

/** How a finding stands, where somebody checked it with evidence. */
export function referenceTone({ standing }: Pick<KnowledgeRef, 'standing'>): LinkedEntry['standing'] {
  if (standing === 'checked') return 'ok';
  return standing === 'contradicted' ? 'warn' : undefined;
}

/** The entry as a body's document links it. */
export function linkedEntry(ref: KnowledgeRef): LinkedEntry {
  const standing = referenceTone(ref);
  return {
    ...{ id: ref.id, label: referenceLabel(ref) },
    ...(standing && { standing }),
    ...(ref.retired && { retired: knowledgeRetired() }),
  };
}
