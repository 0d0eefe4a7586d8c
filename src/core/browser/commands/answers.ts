import type { TaskBrowserCommandResult } from '../../../shared/browser/crewmateBrowser.ts';

/** What a command has to say, of which its answer is made. */
export interface AnswerParts {
  /** What happened since the last answer. */
  readonly news?: readonly string[];
  readonly page?: TaskBrowserCommandResult['page'] | undefined;
  /** The page is another one than before, so its title and address stand in the text. */
  readonly isNewPage?: boolean;
  /** It was done to the page whose refs the crewmate has. */
  readonly isAction?: boolean;
  readonly did?: string | undefined;
  /** The part of the page that is shown, or what else was asked for. */
  readonly shown?: readonly string[];
  readonly next?: readonly string[];
  readonly more?: Pick<TaskBrowserCommandResult, 'picture' | 'image' | 'diagnostics' | 'pages'>;
}

export function answerOf({
  news = [],
  page,
  isNewPage = false,
  isAction = false,
  did,
  shown = [],
  next = [],
  more,
}: AnswerParts): TaskBrowserCommandResult {
  const refs = isAction && page?.refs !== undefined ? [`refs: ${page.refs}`] : [];
  const head = [
    ...refs,
    ...(did === undefined ? [] : [isAction ? `did: ${did}` : did]),
    ...(isNewPage && page ? [`Page: "${page.title}" at ${page.url}`] : []),
  ];
  const body = [...news, ...shown].join('\n');
  return {
    text: [...news, ...head, ...shown, ...next].join('\n'),
    ...(page && { page }),
    ...(did !== undefined && { did }),
    ...(body !== '' && { body }),
    ...(next.length > 0 && { next }),
    ...more,
  };
}

export function refusal(text: string, refused: 'refused' | 'invalid' = 'refused'): TaskBrowserCommandResult {
  return { text, refused };
}
