/*
 * Declares the tools for saved knowledge: a crewmate reads with one and writes with another, while
 * the steerwright has one for both. They are put together from shared groups of fields, and each
 * hands its parsed call whole to one answering function, which tells the calls apart by action.
 * The schemas check the form of each field, not which fields an action needs.
 */
import { z } from 'zod';
import { crewmateTool } from './crewmateTool.ts';
import { optionalText, required } from './fields.ts';
import { type ToolOfKind, toolOfKind } from './toolOfKind.ts';

/** What an agent asks of saved knowledge, as it was sent: its owner words what doesn't fit. */
export interface AskedKnowledge {
  /**
   * A plain string, because the tools differ in their actions: a crewmate sends "publish" where
   * the steerwright sends "record".
   */
  readonly action: string;
  /**
   * Lets the differing fields of the tools through under one type. They are unknown to whoever
   * answers, who has to narrow each before using it.
   */
  readonly [field: string]: unknown;
}

/**
 * Each id is trimmed and must have text, so [""] is refused with "an id is required". An empty
 * list passes.
 */
const ids = z.array(required('an id'));
/**
 * Line numbers count from 1, so 0 is refused, whereas a search cursor may be 0.
 */
const lines = z.int().min(1).optional();

const READ_FIELDS = {
  query: optionalText.describe('For search: a few words, such as a name.'),
  cursor: z.int().min(0).optional().describe('For search: where the next page begins, as the last one said.'),
};

const ID = optionalText.describe('The entry, such as "f-abc123".');

/**
 * One flat set serves every writing action, so each field is optional at the top: requiring title,
 * say, would refuse a retire that has no use for it. Inside a given object the rules are stricter:
 * a link needs both its to and its reason. These are spread beside action, id and the reading
 * fields, so a new key must not share a name with one of those, or the later one silently wins.
 */
const WRITE_FIELDS = {
  request_id: optionalText.describe(
    'An id of your own for this write, a new one for each. Sent again with the same id, it is done once.',
  ),
  kind: z
    .enum(['concept', 'finding'])
    .optional()
    .describe('Of a new entry: a named idea, or a statement that somebody can check.'),
  title: optionalText.describe("A concept's name."),
  text: optionalText.describe("A concept's explanation, or a finding's statement."),
  aliases: ids.optional().describe('Other names by which the concept is looked for.'),
  links: z
    .array(z.object({ to: required('to'), reason: required('reason') }))
    .optional()
    .describe('Concepts that this one goes with, by their ids.'),
  basis: optionalText.describe('What a finding rests on, such as "observation". It needs one.'),
  about: ids.optional().describe('The concepts that a finding concerns, by their ids.'),
  relationship: z
    .object({ from: required('from'), predicate: required('predicate'), to: required('to') })
    .optional()
    .describe('What a finding claims of two concepts, by their ids, such as "pins".'),
  conditions: optionalText.describe('When a finding holds.'),
  sources: z
    .array(
      z.object({
        kind: z.enum(['quote', 'file', 'article', 'report']),
        text: optionalText.describe('The words themselves; those of a file are read from it.'),
        citation: optionalText.describe('Who says so, and where.'),
        path: optionalText.describe('A file in your working copy.'),
        from: lines.describe('Its first line that counts.'),
        to: lines.describe('The last one.'),
        address: optionalText.describe("An article's."),
      }),
    )
    .optional()
    .describe('The evidence, kept as it is now.'),
  revision: z.int().optional().describe('For revise: the revision that you read.'),
  reason: optionalText.describe('Why you change or retire it.'),
  verdict: z.enum(['checked', 'contradicted']).optional().describe('For assess.'),
  method: optionalText.describe('For assess: how you checked it.'),
  evidence: optionalText.describe('For assess: what you saw.'),
  ids: ids.optional().describe('For retire_many and use.'),
  task: optionalText.describe('For retire_many: the task whose card the user approved.'),
};

/**
 * Shared by both writing tools, so that a crewmate and the steerwright read the same condition for
 * removing many entries.
 */
const RETIRE_MANY =
  'retire_many ends the entries that the user approved to be removed, on a card whose allows covers "Remove" and their ids.';

export const READ_KNOWLEDGE_TOOL = crewmateTool({
  name: 'read_knowledge',
  label: 'Read knowledge',
  description:
    'Looks into what earlier work found out and what the user told: search finds entries by name, by other names and by what they say, get tells one with its evidence. An id that you name on a card is a link there.',
  parameters: z.object({
    action: z.enum(['search', 'get']),
    ...READ_FIELDS,
    id: ID,
    scope: optionalText.describe('Leave it out.'),
  }),
  // Reading and writing go to the same onKnowledge, and only the action tells them apart. A
  // delegate without it can answer neither tool.
  bind: ({ onKnowledge }) => onKnowledge && ((asked, call) => onKnowledge(asked, call)),
});

/**
 * The action has no default here, so a call without one is refused; the steerwright's tool takes
 * it as "record".
 */
export const RECORD_KNOWLEDGE_TOOL = crewmateTool({
  name: 'record_knowledge',
  label: 'Record knowledge',
  description: `Keeps what later work would have to find out again: publish adds an entry, revise, assess and retire change one. use says which entries your work goes by, each as get named it, such as "f-abc123@2". ${RETIRE_MANY}`,
  parameters: z.object({
    action: z.enum(['publish', 'revise', 'assess', 'retire', 'retire_many', 'use']),
    id: ID,
    ...WRITE_FIELDS,
  }),
  bind: ({ onKnowledge }) => onKnowledge && ((asked, call) => onKnowledge(asked, call)),
});

/** The steerwright's, which reads and writes with one tool. */
export function createRecordKnowledgeTool<Call>(
  answer: (asked: AskedKnowledge, call: Call) => Promise<string>,
): ToolOfKind<Call> {
  // The whole tool counts as one that acts, although search and get only read, because the kind is
  // set for the tool and not for each action.
  return toolOfKind({
    kind: 'acts',
    name: 'record_knowledge',
    label: 'Knowledge',
    description: `Keeps a fact that the user tells you, for all later work: record adds an entry, revise, assess and retire change one. search and get read what is kept. ${RETIRE_MANY} How work is to be done is no fact: keep that as a direction, with app_change.`,
    parameters: z.object({
      action: z
        .enum(['record', 'search', 'get', 'revise', 'assess', 'retire', 'retire_many'])
        .default('record'),
      scope: optionalText.describe(
        'What to read: "captain", which it is without one, or a repo_id. You record for the captain alone.',
      ),
      id: ID,
      ...READ_FIELDS,
      ...WRITE_FIELDS,
    }),
    // The default is filled in by now: a call with only a title and a text arrives with action
    // "record". A scope left out is still undefined, so taking that as "captain" falls to answer.
    run: (asked, call: Call) => answer(asked, call),
  });
}
