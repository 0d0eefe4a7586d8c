import type { PlainMessageName } from '../i18n/said.ts';
import type { ReadName } from '../reads/readCatalog.ts';
import type { SQL_VIEWS } from '../sql.ts';

/** What the captain is told that a panel reads, by each name with which its manifest can ask for it. */
export const PANEL_READ_WORDS: Readonly<
  Record<Exclude<ReadName, 'sql'> | (typeof SQL_VIEWS)[number], PlainMessageName>
> = {
  'automation.kept': 'panelReadKept',
  'automation.preview': 'panelReadAutomations',
  'automation.rules': 'panelReadAutomations',
  'computers.resources': 'panelReadComputers',
  'crew.counts': 'panelReadCrew',
  'knowledge.collections': 'panelReadKnowledge',
  'knowledge.concepts': 'panelReadKnowledge',
  'knowledge.direction': 'panelReadKnowledge',
  'knowledge.directions': 'panelReadKnowledge',
  'knowledge.entry': 'panelReadKnowledge',
  'knowledge.findings': 'panelReadKnowledge',
  'knowledge.graph': 'panelReadKnowledge',
  'knowledge.refs': 'panelReadKnowledge',
  'knowledge.uses': 'panelReadKnowledge',
  'feed.recent': 'panelReadActivity',
  'observe.live': 'panelReadConversations',
  'observe.session': 'panelReadConversations',
  'observe.sessions': 'panelReadConversations',
  'projects.batches': 'panelReadBatches',
  'projects.list': 'panelReadProjects',
  'quota.snapshot': 'panelReadAllowances',
  'settings.current': 'panelReadSettings',
  'tasks.board': 'panelReadTasks',
  'tasks.search': 'panelReadClosedTasks',
  'usage.summary': 'panelReadUsage',
  'usage.taskCosts': 'panelReadUsage',
  'usage.tasks': 'panelReadUsage',
  v_tasks_v1: 'panelReadTasks',
  v_usage_v1: 'panelReadUsage',
};
