// What panels know as "@ambrovex/contracts": the types that they are written against, and what the app knows of its own records.

export { formatDateTime, formatList, formatNumber } from '../../../../shared/i18n/formats.ts';
export type * from '../../../../shared/panels/contract.ts';
export type { NowGroup } from '../../../../shared/taskWords/nowPanel.ts';
export {
  NOW_GROUPS,
  nowCountsLine,
  nowGroupOf,
  shownBeforeDone,
} from '../../../../shared/taskWords/nowPanel.ts';
export { withPartsStatus } from '../../../../shared/taskWords/partsStatus.ts';
export { taskMovesOf } from '../../../../shared/taskWords/taskMoves.ts';
export { taskStatusOf } from '../../../../shared/taskWords/taskPresentation.ts';
export {
  automationDateWords,
  automationTitle,
  automationWhenWords,
  ruleAction,
} from '../../../../shared/words/automations.ts';
export { KNOWLEDGE_STANDING_WORDS } from '../../../../shared/words/knowledgeStanding.ts';
export { feedRelativeAge } from '../../../../shared/words/relativeAge.ts';
export { foldForSearch } from '../../../../shared/words/searchText.ts';
export { changeDirection } from './changeDirection.ts';
export * from './panelWords.ts';
export { useRead } from './useRead.ts';
export { useStored } from './useStored.ts';
