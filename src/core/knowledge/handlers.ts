import { KNOWLEDGE_OFF } from '../../shared/records/knowledgeUses.ts';
import { currentActor } from '../actor.ts';
import { saysWhole } from '../common/plainWords.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { KnowledgeActor } from './knowledgeActor.ts';
import type { KnowledgeService } from './knowledgeService.ts';

export interface KnowledgeServices {
  /** Absent in a build that keeps none. */
  readonly knowledge?: KnowledgeService;
}

export function knowledgeHandlers({ knowledge }: KnowledgeServices) {
  const service = () => {
    if (knowledge) return knowledge;
    throw new Error(KNOWLEDGE_OFF);
  };
  return handlers({
    'amx:knowledge:collections': () => service().window.collections(),
    'amx:knowledge:graph': (args) => service().window.graph(args),
    'amx:knowledge:concepts': (args) => service().window.concepts(args),
    'amx:knowledge:findings': (args) => service().window.findings(args),
    'amx:knowledge:directions': (args) => service().window.directions(args),
    'amx:knowledge:direction': (args) => service().window.direction(args),
    'amx:knowledge:entry': (args) => service().window.entry(args),
    'amx:knowledge:refs': (args) => service().window.refs(args),
    'amx:knowledge:uses': (args) => service().window.uses(args),
    'amx:knowledge:direction:change': (change) => {
      const { window, directions } = service();
      const { by, heard } = asking(change.op === 'retire' ? '' : change.text);
      const asked = change.op === 'retire' ? change : { ...change, heard };
      return window.changed(directions.change(by, asked));
    },
  });
}

/** Whose word a change is. The steerwright's wording counts as said only where the captain typed it, with all that they tied to it. */
function asking(text: string): { readonly by: KnowledgeActor; readonly heard: string | undefined } {
  const actor = currentActor();
  if (actor?.kind !== 'steerwright') return { by: { kind: 'captain' }, heard: 'window' };
  const { quotes } = actor;
  const by = { kind: 'steerwright', heardCaptain: quotes !== undefined } as const;
  return { by, heard: quotes !== undefined && saysWhole(quotes, text) ? 'turn' : undefined };
}
