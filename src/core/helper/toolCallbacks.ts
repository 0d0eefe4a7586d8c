import type { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import { workRequests } from '../../shared/link/workRequests.ts';
import type { Ask } from '../connection/workLink.ts';
import type { CrewCall } from '../tools/crewCall.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { type FilesPlace, filesForHome } from './filesForHome.ts';
import { PLACED_REQUEST_WAIT_MS } from './requestWait.ts';

type Requests = typeof workRequests;
type Sent<Value> = Value extends readonly unknown[] | Readonly<Record<string, unknown>>
  ? { readonly [Key in keyof Value]: Sent<Value[Key]> }
  : Value;
type Fields<Channel extends keyof Requests> = Sent<
  Omit<z.input<Requests[Channel]['request']>[0], 'callId' | 'task'>
>;

export interface TaskAsks {
  readonly task: string;
  /** Asks the home, for as long as the signal lets it. */
  readonly ask: Ask;
  readonly onProblem: (line: string) => void;
}

/** Asks the home one request of a task's, and reads its answer. */
export async function askHome<Channel extends keyof Requests>(
  { task, ask }: Pick<TaskAsks, 'task' | 'ask'>,
  channel: Channel,
  callId: string,
  fields: Fields<Channel>,
  signal?: AbortSignal,
): Promise<z.output<Requests[Channel]['response']>> {
  const answer = await ask(channel, [{ task, callId, ...fields }], signal);
  return workRequests[channel].response.parse(answer) as z.output<Requests[Channel]['response']>;
}

/**
 * What a crewmate's own tools reach: the home, which holds the records that they change. Each call has one id, however often the line
 * breaks before its answer, and the home carries it out once. What the home refuses is the tool's failure, in its words.
 */
export function toolCallbacks(asks: TaskAsks, files: FilesPlace): CrewmateToolDelegate {
  const call = async <Channel extends keyof Requests>(
    channel: Channel,
    fields: Fields<Channel>,
    { id, signal }: CrewCall,
  ) => {
    const late = AbortSignal.timeout(PLACED_REQUEST_WAIT_MS);
    return askHome(asks, channel, id, fields, AbortSignal.any([signal, late]));
  };
  type Worded = {
    [Channel in keyof Requests]: z.output<Requests[Channel]['response']> extends { text: string }
      ? Channel
      : never;
  }[keyof Requests];
  const words = async <Channel extends Worded>(channel: Channel, fields: Fields<Channel>, of: CrewCall) =>
    ((await call(channel, fields, of)) as { readonly text: string }).text;
  const withFiles = async (of: CrewCall, named: readonly unknown[]) => {
    const names = named.filter((file) => typeof file === 'string');
    return givenFields({ copied: await filesForHome(of.id, names, files) });
  };

  return {
    onCard: (card, of) => words('amx:work:card', { card: card }, of),
    onCardRefused: (refusal, of) => {
      void call('amx:work:card-refused', { refusal }, of).catch((error: unknown) =>
        asks.onProblem(`a refused card was not recorded: ${errorWords(error)}`),
      );
    },
    onCloseCard: (input, of) => words('amx:work:close-card', { input }, of),
    onReply: (input, of) => words('amx:work:reply', { input }, of),
    onReport: async ({ text, summary, declaration: declared, files: reported }, of) => {
      const evidence = listIn(declared?.validation, 'evidence').map((each) => fieldOf(each, 'path'));
      const copied = await withFiles(of, [...(reported ?? []), ...evidence]);
      const fields = givenFields({ text, summary, declared, files: reported });
      return words('amx:work:report', { ...fields, ...copied }, of);
    },
    onProgress: ({ text, plan }, of) => words('amx:work:progress', givenFields({ text, plan }), of),
    onFollowup: (work, of) => words('amx:work:followup', work, of),
    onCheckChange: (input, of) => words('amx:work:check-change', givenFields({ input }), of),
    onPrepareChange: async (input, of) =>
      words('amx:work:prepare-change', { input, ...(await withFiles(of, shownFiles(input))) }, of),
    onOpenChange: (input, of) => words('amx:work:open-change', { input }, of),
    onShowMergeCard: async (input, of) =>
      words('amx:work:show-merge-card', { input, ...(await withFiles(of, shownFiles(input.story))) }, of),
    onReadWorkflow: (input, of) => words('amx:work:read-workflow', { input }, of),
    onDownloadArtifact: (input, of) => words('amx:work:download-artifact', { input }, of),
    onQueryTasks: async (input, of) => {
      const { projects, ...found } = await call('amx:work:tasks', { input }, of);
      return givenFields({ ...found, projects: projects?.map((project) => givenFields(project)) });
    },
    onGithubRead: (input, of) => words('amx:work:github-read', { input }, of),
    onGithubWrite: async (input, of) =>
      words('amx:work:github-write', { input, ...(await withFiles(of, [input.file])) }, of),
    onKnowledge: async (input, of) => {
      const sources = listIn(input, 'sources').map((source) => fieldOf(source, 'path'));
      return words('amx:work:knowledge', { input, ...(await withFiles(of, sources)) }, of);
    },
  };
}

/** What the story of a change shows. */
function shownFiles(story: unknown): readonly unknown[] {
  return listIn(story, 'views').flatMap((view) => [fieldOf(view, 'file'), fieldOf(view, 'poster')]);
}

function listIn(value: unknown, field: string): readonly unknown[] {
  const list = fieldOf(value, field);
  return Array.isArray(list) ? list : [];
}

function fieldOf(value: unknown, field: string): unknown {
  return typeof value === 'object' && value !== null ? Reflect.get(value, field) : undefined;
}
