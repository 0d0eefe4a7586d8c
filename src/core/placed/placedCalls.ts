/*
 * Maps each tool channel of a crewmate on another computer to a call of the matching callback in
 * this home's `CrewmateToolDelegate`. An entry looks the callback up first, which fails if the
 * task lacks it, then parses the loosely typed input or hands it on for the callback to judge.
 * Where files were sent along, their names are replaced by those of the copies here. Most answers
 * are a text wrapped with `ok`; nothing is kept between calls.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import { isRecord } from '../../shared/common/isRecord.ts';
import type { workRequests } from '../../shared/link/workRequests.ts';
import { cardFromElsewhere } from '../tools/cardEmit.ts';
import type { CrewCall } from '../tools/crewCall.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { TASKS_QUERY } from '../tools/tasksQuery.ts';

/**
 * `TOOL_CALLS` is typed over what remains here, so a channel added to `workRequests` needs an
 * entry there, or a place in this list, before the code type-checks.
 */
type Requests = Omit<typeof workRequests, 'amx:work:events' | 'amx:work:job-exit'>;
export type ToolChannel = keyof Requests;
/**
 * The type after parsing. A request schema yields a list of arguments, and the request is its
 * first.
 */
export type ToolRequest<Channel extends ToolChannel> = z.output<Requests[Channel]['request']>[0];
export type ToolAnswer<Channel extends ToolChannel> = z.output<Requests[Channel]['response']>;

/**
 * Keeps the members named `on…` and strips their optionality, so that what `served` returns can be
 * called without another check.
 */
type Callbacks = {
  [Name in keyof CrewmateToolDelegate as Name extends `on${string}` ? Name : never]-?: NonNullable<
    CrewmateToolDelegate[Name]
  >;
};

/**
 * Entries rename a request's own `text` to `words`, which keeps it from hiding this schema.
 */
const text = z.string();
const optional = text.optional();
/**
 * Refuses 1.5, but lets 0 and negative numbers through.
 */
const whole = z.int();

/** What the callbacks take that don't judge their input themselves. */
const INPUTS = {
  closeCard: z.object({ cardId: text, reason: optional }),
  reply: z.object({ cardId: text, words: text, answersMessage: whole.optional() }),
  openChange: z.object({
    ...{ title: text, body: optional, presentation: whole.optional(), branch: optional },
    around: z.object({ from: text, to: text }).optional(),
    ...{ retryOpening: z.boolean().optional(), retryUploads: z.array(text).optional() },
  }),
  mergeCard: z.object({
    ...{ id: text, reply: optional, answersMessage: whole.optional() },
    story: z.record(text, z.unknown()).optional(),
  }),
  readWorkflow: z.object({ runId: whole, jobId: whole.optional(), limit: whole.optional() }),
  downloadArtifact: z.object({
    ...{ runId: whole, artifactId: whole, list: z.boolean().optional() },
    ...{ files: z.array(text).optional(), file: optional },
  }),
  githubRead: z.object({ path: text, method: optional }),
  githubWrite: z.object({
    ...{ method: text, path: text, body: optional, file: optional },
    ...{ allowance: optional, validationEffect: optional },
  }),
  knowledge: z.looseObject({ action: text }),
};

/**
 * How each call of a crewmate's tools on another computer is carried out: by the very callbacks that serve a crewmate here, and by none
 * that its task isn't given. Input is parsed anew, since that computer can send anything.
 */
export const TOOL_CALLS: {
  readonly [Channel in ToolChannel]: (
    tools: CrewmateToolDelegate,
    request: ToolRequest<Channel>,
    call: CrewCall,
  ) => Promise<ToolAnswer<Channel>>;
} = {
  'amx:work:tasks': async (tools, { input }, call) => {
    const query = served(tools, 'onQueryTasks');
    const { rows, projects, ...found } = await query(TASKS_QUERY.parameters.parse(input), call);
    // Projects and their repos are copied into new objects and lists. A project without `repos`
    // gets no such key, and without any projects the answer has no `projects` key either.
    const listed = projects?.map(({ repos, ...project }) => ({
      ...project,
      ...(repos && { repos: repos.map((repo) => ({ ...repo })) }),
    }));
    return { ...found, rows: rows.map((row) => ({ ...row })), ...(listed && { projects: listed }) };
  },
  'amx:work:report': (tools, { text: words, summary, declared, files, copied }, call) => {
    // Only the evidence paths within `validation` change; a declaration without it goes on as it
    // came.
    const declaration = declared && {
      ...declared,
      ...(declared.validation && { validation: withCopies(declared.validation, copied, EVIDENCE_PATHS) }),
    };
    // A file without a copy keeps the name it was sent with.
    const reported = files?.map((file) => copied?.[file] ?? file);
    const report = givenFields({ text: words, summary, files: reported });
    const said = { ...report, ...(declaration && { declaration: givenFields(declaration) as never }) };
    return worded(served(tools, 'onReport')(said, call));
  },
  'amx:work:progress': (tools, { text: words, plan }, call) =>
    worded(
      served(tools, 'onProgress')(
        givenFields({ text: words, plan: plan?.map((item) => givenFields(item)) }),
        call,
      ),
    ),
  'amx:work:followup': (tools, { title, goal, why, blocksMe }, call) =>
    worded(served(tools, 'onFollowup')({ title, goal, why, blocksMe }, call)),
  'amx:work:card': async (tools, { card }, call) => {
    // Looked up before the card is worked on, so a task without this tool is refused before
    // `cardFromElsewhere` runs.
    const onCard = served(tools, 'onCard');
    return worded(onCard(await cardFromElsewhere(card, tools), call));
  },
  'amx:work:card-refused': async (tools, { refusal }, call) => {
    // What the callback returns is neither awaited nor passed on.
    served(tools, 'onCardRefused')(refusal, call);
    return { ok: true, text: '' };
  },
  'amx:work:close-card': (tools, { input }, call) =>
    worded(served(tools, 'onCloseCard')(INPUTS.closeCard.parse(input), call)),
  'amx:work:reply': (tools, { input }, call) =>
    worded(served(tools, 'onReply')(INPUTS.reply.parse(input), call)),
  'amx:work:check-change': (tools, { input }, call) => worded(served(tools, 'onCheckChange')(input, call)),
  'amx:work:prepare-change': (tools, { input, copied }, call) =>
    worded(served(tools, 'onPrepareChange')(withCopies(input, copied, SHOWN_FILES), call)),
  'amx:work:open-change': (tools, { input }, call) =>
    worded(served(tools, 'onOpenChange')(INPUTS.openChange.parse(input), call)),
  'amx:work:show-merge-card': (tools, { input, copied }, call) => {
    // The schema leaves the story's values unchecked, so it is taken out and only its `views` are
    // looked through for file names.
    const { story, ...card } = INPUTS.mergeCard.parse(input);
    const told = story && withCopies(story, copied, SHOWN_FILES);
    return worded(served(tools, 'onShowMergeCard')({ ...card, story: told }, call));
  },
  'amx:work:read-workflow': (tools, { input }, call) =>
    worded(served(tools, 'onReadWorkflow')(INPUTS.readWorkflow.parse(input), call)),
  'amx:work:download-artifact': (tools, { input }, call) =>
    worded(served(tools, 'onDownloadArtifact')(INPUTS.downloadArtifact.parse(input), call)),
  'amx:work:github-read': (tools, { input }, call) =>
    worded(served(tools, 'onGithubRead')(INPUTS.githubRead.parse(input), call)),
  'amx:work:github-write': (tools, { input, copied }, call) => {
    const { file, ...write } = INPUTS.githubWrite.parse(input);
    // Without a file there is nothing to look up, and `undefined` goes on to the callback.
    const sent = file === undefined ? undefined : (copied?.[file] ?? file);
    return worded(served(tools, 'onGithubWrite')({ ...write, file: sent }, call));
  },
  'amx:work:knowledge': (tools, { input }, call) =>
    worded(served(tools, 'onKnowledge')(INPUTS.knowledge.parse(input), call)),
};

/**
 * Only success is wrapped: when the callback rejects, that error goes on to the caller.
 */
async function worded(answer: Promise<string>): Promise<{ readonly ok: true; readonly text: string }> {
  return { ok: true, text: await answer };
}

function served<Name extends keyof Callbacks>(tools: CrewmateToolDelegate, name: Name): Callbacks[Name] {
  const callback = tools[name];
  // An async entry turns this into a rejection; the others throw it directly, before there is a
  // promise.
  if (callback === undefined) throw new Error('Your task has no such tool.');
  // Handed out as a bare function, so it runs without `tools` as its `this`.
  return callback as Callbacks[Name];
}

/**
 * From the name that the other computer used to the name of the copy here; undefined where no
 * files came along.
 */
type Copies = Readonly<Record<string, string>> | undefined;
/** A list of the input, and the fields of its items that name files. */
type NamedIn = readonly [list: string, fields: readonly string[]];

/**
 * A view's two files are looked up separately, so one with a copy only of its poster keeps its
 * `file` as sent.
 */
const SHOWN_FILES: NamedIn = ['views', ['file', 'poster']];
const EVIDENCE_PATHS: NamedIn = ['evidence', ['path']];

/** The input with its files named as the home's copies of them are. */
function withCopies(
  input: Readonly<Record<string, unknown>>,
  copied: Copies,
  [list, fields]: NamedIn,
): Readonly<Record<string, unknown>> {
  const items = input[list];
  // Some callers pass input that no schema here has checked, so a missing or malformed list is
  // left for the callback to judge.
  if (copied === undefined || !Array.isArray(items)) return input;
  const renamed = items.map((item: unknown) => {
    // Odd items stay in place, which keeps the length and order of the list.
    if (!isRecord(item)) return item;
    // Collects pairs of field and new name. With `copied` as `{ 'a.png': '/in/1.png' }`, the item
    // `{ file: 'a.png', poster: 'b.png' }` gives only `['file', '/in/1.png']`, and so becomes `{
    // file: '/in/1.png', poster: 'b.png' }`.
    const copies = fields.flatMap((field) => {
      const name = item[field];
      // `hasOwn` keeps a file called `constructor` from matching what every object inherits.
      return typeof name === 'string' && Object.hasOwn(copied, name) ? [[field, copied[name]]] : [];
    });
    // The copies are spread last so that they win over the names that were sent.
    return { ...item, ...Object.fromEntries(copies) };
  });
  // A new object with the list replaced; the input that was passed in stays unchanged.
  return { ...input, [list]: renamed };
}
