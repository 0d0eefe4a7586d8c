import {
  nowCommandBoard,
  nowCommandBoardBacklog,
  nowCommandBoardDone,
  nowCommandBoardDropped,
  nowCommandBoardFind,
  nowCommandBoardMove,
  nowCommandBoardTags,
  nowCommandCollapseParts,
  nowCommandExpandParts,
  nowCommandFilterByTag,
  nowCommandFind,
  nowCommandGroupTasks,
} from '../../../../shared/i18n/messages.ts';

/** What the header buttons and commands of the Tasks panel are called, by the names that its manifest gives them. */
export const nowCommandWords: Readonly<Record<string, () => string>> = {
  board: nowCommandBoard,
  'board-backlog': nowCommandBoardBacklog,
  'board-done': nowCommandBoardDone,
  'board-dropped': nowCommandBoardDropped,
  'board-tags': nowCommandBoardTags,
  'board-find': nowCommandBoardFind,
  'board-move': nowCommandBoardMove,
  find: nowCommandFind,
  'filter-by-tag': nowCommandFilterByTag,
  'group-tasks': nowCommandGroupTasks,
  'collapse-parts': nowCommandCollapseParts,
  'expand-parts': nowCommandExpandParts,
};
