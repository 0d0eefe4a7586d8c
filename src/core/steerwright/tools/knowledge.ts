/*
 * Offers a tool that keeps and looks up knowledge, if the build has a knowledge service. The
 * request goes to answerCall together with whether the captain was heard in this turn, and an
 * answer that committed something is noted for the message.
 */
import { knowledgeRecordedLine } from '../../../shared/i18n/messages.ts';
import { shortTaskTitle } from '../../../shared/records/task.ts';
import { answerCall } from '../../knowledge/answerCall.ts';
import type { KnowledgeService } from '../../knowledge/knowledgeService.ts';
import { createRecordKnowledgeTool } from '../../tools/knowledgeTools.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface KnowledgeToolOwners {
  /** Absent in a build that keeps none. */
  readonly knowledge?: Pick<KnowledgeService, 'entryWords' | 'record' | 'searchWords' | 'window'>;
}

/** What the captain tells as a fact outlives the conversation. */
export function knowledgeTools({ knowledge }: KnowledgeToolOwners): readonly SteerwrightTool[] {
  if (knowledge === undefined) return [];
  return [
    createRecordKnowledgeTool<SteerwrightCall>(async (asked, { turn, took }) => {
      const actor = { kind: 'steerwright', heardCaptain: turn.heardByNow.length > 0 } as const;
      const { committed, text, ids } = await answerCall(knowledge, actor, asked);
      // Nothing was stored, so the words go back without an effect.
      if (!committed) return text;
      // The title stands for the entry where there is one, else its text. A line for the captain
      // is made only for a new record, not for other changes.
      const what = [asked.title, asked.text].find((words) => typeof words === 'string');
      const isNew = asked.action === 'record' && typeof what === 'string';
      const line = isNew ? knowledgeRecordedLine({ what: shortTaskTitle(what) }) : undefined;
      took({ kind: 'record', ref: ids[0], line });
      return text;
    }),
  ];
}
