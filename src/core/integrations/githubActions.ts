/*
 * Describes and runs what a task or the steerwright can do with the captain's GitHub account. The
 * specs tell callers which input to send, `call` turns that input into one read or write, and
 * `look` finds news of workflow runs from a cursor onwards. The account calls come through a
 * function that is asked at each use, so nothing of them is held here.
 */
import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import { lookForRuns, RUN_EVENTS, refusesRunFilter } from '../forge/github/runEvents.ts';
import type { LookReader } from '../forge/github/workflowRunLook.ts';
import type {
  IntegrationActionSpec,
  IntegrationAnswer,
  IntegrationBinding,
  IntegrationEventSpec,
  IntegrationLook,
} from './integrationBinding.ts';

/** The captain's own account at GitHub, for a task or for the steerwright. */
export interface GithubCalls {
  readonly readAccount: (read: { readonly path: string }, taskId?: string) => Promise<string>;
  /**
   * A write that GitHub turns down comes back as `ok: false` with its text, and `call` passes that
   * text on as a refusal.
   */
  readonly writeAccount: (
    write: { readonly method: string; readonly path: string; readonly body?: string },
    taskId?: string,
  ) => Promise<{ readonly ok: boolean; readonly text: string }>;
  readonly readForLook: LookReader;
}

/**
 * Shared by both specs, so a change of wording reaches `read` and `write` alike.
 */
const PATH = { type: 'string', description: 'Such as "/repos/owner/name/issues".' };
const SPECS: readonly IntegrationActionSpec[] = [
  {
    name: 'read',
    effect: 'reads',
    description: `Reads one path of the API at ${GITHUB_COM}, signed in as the captain.`,
    input: { type: 'object', properties: { path: PATH }, required: ['path'], additionalProperties: false },
  },
  {
    name: 'write',
    effect: 'changes',
    description: `Writes to one path of the API at ${GITHUB_COM}, signed in as the captain. It merges nothing.`,
    input: {
      type: 'object',
      properties: {
        method: { enum: ['POST', 'PATCH', 'PUT', 'DELETE'] },
        path: PATH,
        body: { type: 'object', description: 'What is sent, as JSON.' },
      },
      required: ['method', 'path'],
      additionalProperties: false,
    },
  },
];
/**
 * Follows `RUN_EVENTS`, so an event added there is offered here without further work. The
 * description stands after the spread and so replaces one that the event might carry.
 */
const EVENTS: readonly IntegrationEventSpec[] = RUN_EVENTS.map((event) => ({
  ...event,
  description: `${event.label} in a repository.`,
}));

/** What can be done at GitHub, and what it tells. */
export function githubActions(github: () => GithubCalls, now: () => number) {
  return {
    specs: SPECS,
    events: EVENTS,
    async call(
      action: string,
      { path, method, body }: Readonly<Record<string, unknown>>,
      { caller }: Parameters<IntegrationBinding['call']>[3],
    ): Promise<IntegrationAnswer> {
      // Only a task has an id to pass on; for another caller the account is used without one.
      const taskId = caller.kind === 'task' ? caller.taskId : undefined;
      if (action === 'read') return { text: await github().readAccount({ path: String(path) }, taskId) };
      // The input's body is an object, but the account call takes text: `{ title: 'A' }` becomes
      // `'{"title":"A"}'`. Without a body the key is left out altogether.
      const write = {
        ...{ method: String(method), path: String(path) },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      };
      const { ok, text } = await github().writeAccount(write, taskId);
      // The text is kept in both cases, so the caller can read why a write was refused.
      return ok ? { text } : { text, refused: 'refused' };
    },
    async look(
      event: string,
      cursor: string | undefined,
      filter: Readonly<Record<string, string>>,
    ): Promise<IntegrationLook> {
      // The filter is checked before anything is read, so a wrong one fails without a request to
      // GitHub.
      const refusal = refusesRunFilter(filter);
      if (refusal !== undefined) throw new Error(refusal);
      // `place` is where this look ended. It goes back as the cursor, and the next look has to
      // hand it in to go on from there.
      const { told, place } = await lookForRuns(event, { place: cursor, filter }, (path) =>
        github().readForLook(path),
      );
      // Taken once, after the reading, so the items of one look share one time: that of the look,
      // not of the run.
      const at = now();
      return { cursor: place, items: told.map(({ id, words: summary }) => ({ id, summary, at })) };
    },
  };
}
