import type { ReleaseFile } from '../files/releaseFile.ts';
import type { WriteGrammar } from './writeGrammar.ts';

/** A raw request as a code host's dialect placed it. */
export interface ApiRoute {
  /** In capitals. */
  readonly method: string;
  readonly write: boolean;
  /** It is about the task's own project. */
  readonly own: boolean;
  /** It runs the own project's checks again. */
  readonly rerun: boolean;
  /** What is sent: the path with its query, in the project's own spelling. */
  readonly path: string;
  /** What follows the project's own part of the path. */
  readonly rest?: string;
}

export interface ApiAnswer {
  readonly status: number;
  readonly headers: Headers;
  /** The host's answer as it came, at most as long as the reader takes. */
  readonly body: string;
  /** The host said more than that. */
  readonly isCut?: true;
}

/** How one code host takes the crew's raw requests. */
export interface ForgeApi {
  readonly place: string;
  /** How long a page is when the path names no length. */
  readonly defaultPerPage: number;
  /** The query key of a page's length. */
  readonly perPageParam: string;
  /** The query key of the page, or of the offset where a host counts items. */
  readonly pageParam: string;
  /** Which writes merge a change or move a branch. */
  readonly writes: WriteGrammar;
  /** Throws a refusal for whatever doesn't fit the grammar or could leave its place. */
  route(method: string, path: string, bodyBytes: number): ApiRoute;
  nextPath(linkHeader: string | null): string | null;
  call(method: string, path: string, body?: string): Promise<ApiAnswer>;
  /** Reads for a look of the app's own, which follows a project that moved. */
  look?(path: string): Promise<ApiAnswer>;
  /** Sends a file to a release of the own project; one on any other path is refused. It closes the file. */
  sendFile?(route: ApiRoute, file: ReleaseFile): Promise<ApiAnswer>;
  /** The number of the run that a write started, where its answer names one. */
  startedRun?(route: ApiRoute, answer: ApiAnswer): number | undefined;
  /** Whether a write sets runs of the own project going in another way than by running its checks again. */
  startsRun?(route: ApiRoute): boolean;
  /** The answer without what nobody may read in it, and a note that says so. */
  withoutSecrets?(body: unknown): { readonly body: unknown; readonly note?: string };
}
