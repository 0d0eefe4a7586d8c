import type { ForgeKind } from '../../shared/forge/forgeKinds.ts';
import type { ApiRoute } from '../forge/api/forgeApi.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS } from '../tools/answerFiles.ts';

/*
 * The rules of work that reads words which strangers can write. Once such a reader has read anything that isn't public,
 * whatever it could carry out waits for the captain.
 */

export const READER_NO_PROJECT =
  'Refused: this unsafe data reader has no project, so it reads and writes nothing where projects live.';
export const READER_READ_REFUSAL =
  "Refused: an unsafe data reader reads its own project alone, through the project's own API.";
export const READER_NARROW =
  'Ask for less: one page of a list, fewer items a page, or a single issue, comment, run or file.';

/**
 * The parts of a project that whoever sees the project can read, by what follows the project's own part of a path. GitHub
 * lists drafts among the releases, and the rules of a branch, to those alone who may write.
 */
const PUBLIC_AREAS: Readonly<Record<ForgeKind, RegExp>> = {
  github:
    /^(?!branches\/.+\/protection(?:\/|$))(?:|(?:pulls|issues|comments|contents|readme|commits|compare|branches|tags|labels|milestones|languages|license)(?:\/.*)?|actions\/(?:runs|jobs|workflows)(?:\/.*)?)$/i,
  gitlab:
    /^(?:|(?:merge_requests|issues|pipelines|jobs|repository|releases|labels|milestones|languages)(?:\/.*)?)$/i,
  bitbucket:
    /^(?:|(?:pullrequests|pull-requests|issues|pipelines|src|browse|raw|commit|commits|diff|diffstat|refs|branches|tags|downloads)(?:\/.*)?)\/?$/i,
};

export function isPublicArea(kind: ForgeKind, { rest = '' }: ApiRoute): boolean {
  return PUBLIC_AREAS[kind].test(rest);
}

/** What a read outside those parts puts into the reader's hands. */
export function privateAreaWords({ rest = '' }: ApiRoute): string {
  return `its project's ${rest}, which the public may not see`;
}

/** The label of the marks around what a code host answered. */
export function readerFenceLabel(kind: ForgeKind): string {
  return `${kind}-data`;
}

/** The fenced words, or the refusal of an answer that can't be handed over whole: a reader gets no files. */
export function wholeForReader(fenced: string): string {
  return fenced.length <= ANSWER_WHOLE_MAX_CHARACTERS
    ? fenced
    : `The answer exceeds the ${ANSWER_WHOLE_MAX_CHARACTERS} characters an unsafe data reader's answer carries whole. ${READER_NARROW}`;
}
