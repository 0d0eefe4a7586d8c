// What panels know as "@ambrovex/contracts": the types that they are written against, and what the app knows of its own records.

export { formatList, formatNumber } from '../../../../shared/i18n/formats.ts';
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
export { feedRelativeAge } from '../../../../shared/words/relativeAge.ts';
export { foldForSearch } from '../../../../shared/words/searchText.ts';
export * from './panelWords.ts';
export { useRead } from './useRead.ts';
export { useStored } from './useStored.ts';
