/*
 * Answers the knowledge channels of a home from a small fixed set of concepts, findings and
 * connections, all of them held by the scope "captain". Lists pass through one filter and one
 * pager, while single entries are put together from the same rows when they are asked for.
 * Directions are the only part that changes: a change replaces the list inside the closure, so
 * later answers show it. Each call of the function starts afresh and also hands out the log of
 * changes, for a test to check.
 */
import {
  KNOWLEDGE_LIST_PAGE,
  type KnowledgeConnection,
  type KnowledgeDirectionChange,
  type KnowledgeDirectionRow,
  type KnowledgeEntryRead,
} from '../../src/shared/records/knowledgeView.ts';
import type { HomeAnswers } from './standInHome.ts';

type Entry = NonNullable<Extract<KnowledgeEntryRead, { readonly state: 'ready' }>['entry']>;
type Sources = Entry['sources'];

/**
 * A fixed moment in UTC, so that answers do not depend on the clock or time zone of the machine.
 * Date.UTC counts months from zero.
 */
const AT = Date.UTC(2026, 10, 3, 9, 30);
const named = (id: string, title: string) => ({ id, title });

const CONCEPTS = [
  [
    'c-lock00',
    'Lock file',
    'Says which version of each package is installed, so that every machine gets the same.',
  ],
  ['c-regist', 'Package registry', 'Where packages come from. Ours mirrors the public one each night.'],
  ['c-builds', 'Nightly build', 'Builds all that merged the day before, and posts what broke. See SCR-12.'],
  ['c-eviden', 'Evidence', ''],
  ['c-roller', 'Rollback', 'The last release is put back by the deploy script within two minutes.'],
  ['c-canary', 'Canary release', 'One customer in twenty gets a release first.'],
  ['c-tokens', 'Sign-in tokens', 'They end after an hour, and are renewed without asking.'],
] as const;
/**
 * Eighteen fillers, "Topic A" (c-topic0) to "Topic R" (c-topic17), bring the concepts to 25 with
 * the seven above. Their empty explanations mean that a search finds them by title only.
 */
const MORE = Array.from(
  { length: 18 },
  (_, place) => [`c-topic${place}`, `Topic ${String.fromCharCode(65 + place)}`, ''] as const,
);

const FINDINGS = [
  ['f-pinned', 'The lock file pins the registry, so a mirror that is down stops every install.', 'checked'],
  ['f-nobody', 'Nobody reads the nightly report on weekends.', 'unchecked'],
  ['f-rolled', 'A rollback keeps the database as it is.', 'contradicted'],
] as const;

/** A home that knows a few things, for pages that browse them. It keeps what is changed of its directions. */
export function knowledgeAnswers() {
  // Sorted once here, since the pager only slices: the order of the pages is the order of this
  // list.
  const concepts = [...CONCEPTS, ...MORE]
    .map(([id, title, explanation]) => ({ id, title, explanation, findings: id === 'c-lock00' ? 1 : 0 }))
    .toSorted((one, other) => one.title.localeCompare(other.title));
  // Gives a connection its end with the title as the concept list has it. An unknown id gets an
  // empty title instead of an error, so a mistyped id shows up as a nameless end.
  const end = (id: string) => named(id, concepts.find((concept) => concept.id === id)?.title ?? '');
  // The id is built from the finding, and fields() below relies on that form to give a finding its
  // own claim. The standing is looked up in FINDINGS, so the two cannot disagree.
  const claim = (finding: string, from: string, predicate: string, to: string): KnowledgeConnection => ({
    ...{
      kind: 'claim',
      id: `claim:${finding}`,
      finding,
      revision: 2,
      predicate,
      from: end(from),
      to: end(to),
    },
    standing: FINDINGS.find(([id]) => id === finding)?.[2] ?? 'unchecked',
  });
  const context = (from: string, to: string, reason: string): KnowledgeConnection => ({
    ...{ kind: 'context', id: `${from} ${to}`, from: end(from), to: end(to), reason },
  });
  const connections = [
    claim('f-pinned', 'c-lock00', 'pins', 'c-regist'),
    claim('f-rolled', 'c-roller', 'keeps', 'c-eviden'),
    context('c-builds', 'c-lock00', 'The build fails first when the lock file is stale.'),
    context('c-canary', 'c-roller', 'A canary that fails is rolled back by itself.'),
    context('c-topic1', 'c-topic2', 'They are told together.'),
  ];
  // Changes put a new array in place of this one and leave the rows alone, so rows that were
  // already handed out stay as they were.
  let directions: readonly KnowledgeDirectionRow[] = [
    {
      ...{ id: 'squash', scope: 'captain', scopeName: '', revision: 1, heard: 'turn:4' },
      text: 'Squash a branch before it is merged, and say in one sentence what it brings.',
    },
    {
      ...{ id: 'tests', scope: 'captain', scopeName: '', revision: 3 },
      text: 'Run the slow tests only before a release.',
    },
    {
      ...{ id: 'german', scope: 'shop', scopeName: 'Shop', revision: 1, heard: 'turn:9' },
      text: 'Texts for customers are in German.',
    },
  ];
  const changes: KnowledgeDirectionChange[] = [];
  const isOwn = (scope: string) => scope === 'captain';
  const paged = <Row>(rows: readonly Row[], page = 0) => {
    // A page past the end is served as the last one, and the answer names the page that was really
    // served. With 25 rows and a page size of 10, last is 2, so asking for page 9 gives page 2
    // with rows 20 to 24. An empty list would come to -1, which the lower bound turns into page 0.
    const last = Math.max(0, Math.ceil(rows.length / KNOWLEDGE_LIST_PAGE) - 1);
    const served = Math.min(page, last);
    const from = served * KNOWLEDGE_LIST_PAGE;
    return {
      ...({ state: 'ready', total: rows.length, page: served } as const),
      rows: rows.slice(from, from + KNOWLEDGE_LIST_PAGE),
    };
  };
  // Ignores case. The line break between the texts keeps a query from matching across the end of
  // one and the start of the next. A missing or empty query matches everything, which leaves the
  // list unfiltered.
  const holds = (query: string | undefined, ...texts: readonly string[]) =>
    texts
      .join('\n')
      .toLowerCase()
      .includes((query ?? '').toLowerCase());
  const sources: Sources = [
    {
      ...{ id: 's-1', kind: 'file', text: '"registry": "https://packages.example/"', capturedAt: AT },
      origin: {
        project: 'shop',
        path: 'package-lock.json',
        from: 4,
        to: 4,
        commit: 'a1b2c3d4e5f6',
        changed: false,
      },
      check: 'changed',
    },
    {
      ...{
        id: 's-2',
        kind: 'quote',
        text: 'It took us a day to find out.',
        capturedAt: AT,
        check: 'not-checked',
      },
      origin: { citation: 'The captain, on SCR-12' },
    },
  ];
  // What concepts and findings have in common. The latest revision is 2, so asking for revision 1
  // gives an entry that is marked as older than the latest. A concept gets the connections that it
  // is an end of; a finding is no end itself and gets its claim by the id "claim:" plus its own.
  const fields = (id: string, revision = 2) => ({
    ...{
      id,
      scope: 'captain',
      scopeName: '',
      revision,
      latest: 2,
      retired: false,
      createdAt: AT,
      updatedAt: AT,
    },
    connections: connections.filter(
      (each) => each.from.id === id || each.to.id === id || each.id === `claim:${id}`,
    ),
  });

  const answers: HomeAnswers = {
    'amx:knowledge:collections': () => ({
      state: 'ready',
      collections: ['captain', 'app', 'shop'].map((scope) => ({
        ...{ scope, name: { app: 'App', shop: 'Shop' }[scope] ?? '', private: isOwn(scope) },
        concepts: isOwn(scope) ? concepts.length : 0,
        findings: isOwn(scope) ? FINDINGS.length : 0,
        directions: directions.filter((direction) => direction.scope === scope).length,
      })),
    }),
    'amx:knowledge:graph': ({ scope }) => ({
      ...{ state: 'ready', concepts: isOwn(scope) ? concepts.map(({ id, title }) => ({ id, title })) : [] },
      connections: isOwn(scope) ? connections : [],
    }),
    'amx:knowledge:concepts': ({ scope, page, query }) =>
      paged(
        concepts.filter(({ title, explanation }) => isOwn(scope) && holds(query, title, explanation)),
        page,
      ),
    'amx:knowledge:findings': ({ scope, page, query }) =>
      paged(
        FINDINGS.filter(([, statement]) => isOwn(scope) && holds(query, statement)).map(
          ([id, statement, standing]) => ({ id, statement, standing, basis: 'observation' }),
        ),
        page,
      ),
    'amx:knowledge:directions': ({ scope, page } = {}) =>
      paged(
        directions.filter((direction) => scope === undefined || direction.scope === scope),
        page,
      ),
    'amx:knowledge:direction': ({ id }) => {
      const direction = directions.find((each) => each.id === id);
      // The defaults only keep the destructuring from failing when no direction has the id; the
      // answer is then null.
      const { text = '', revision = 1 } = direction ?? {};
      return {
        state: 'ready',
        direction: direction
          ? {
              ...{ ...direction, retired: false, updatedAt: AT, revisions: [{ revision, text, at: AT }] },
              origin: direction.heard === undefined ? 'steerwright' : 'captain',
            }
          : null,
      };
    },
    'amx:knowledge:entry': ({ id, revision }) => {
      const concept = concepts.find((each) => each.id === id);
      // Findings are tuples of id, statement and standing. With no match the title stays empty,
      // and the check further down takes that as "no such entry".
      const [, title = '', standing = 'unchecked'] = FINDINGS.find(([each]) => each === id) ?? [];
      if (concept) {
        const own = { aliases: ['Pin list'], findings: [], sources: [] };
        const { title: name, explanation } = concept;
        return {
          state: 'ready',
          entry: { kind: 'concept', title: name, explanation, ...own, ...fields(id, revision) },
        };
      }
      if (title === '') return { state: 'ready', entry: null };
      const entry = {
        kind: 'finding',
        title,
        standing,
        basis: 'observation',
        ...fields(id, revision),
      } as const;
      // Added only for a finding that counts as checked. The others get an empty list of
      // assessments.
      const check = {
        verdict: 'checked',
        method: 'Took the mirror down for a minute.',
        by: 'task:1',
        at: AT,
      } as const;
      return {
        state: 'ready',
        entry: {
          ...{
            ...entry,
            about: [end('c-lock00')],
            conditions: 'While no cache is warm.',
            sources,
          },
          assessments: standing === 'checked' ? [{ ...check, evidence: 'All four installs failed.' }] : [],
        },
      };
    },
    'amx:knowledge:direction:change': (change) => {
      // Noted before the lookup, so the log also holds a change that is then refused with an
      // error.
      changes.push(change);
      const id = change.op === 'add' ? 'new' : change.id;
      const before = directions.find((each) => each.id === id);
      if (!before) throw new Error('There is no such direction.');
      // The next revision keeps the id, the scope and where it was heard. Retiring "tests" takes
      // it from revision 3 to 4 with its text untouched, as only the other changes bring a text.
      const next = {
        ...before,
        revision: before.revision + 1,
        ...(change.op !== 'retire' && { text: change.text }),
      };
      // Returning an empty list drops the row when it is retired; otherwise the new row takes the
      // same place, so the order holds.
      directions = directions.flatMap((each) =>
        each !== before ? each : change.op === 'retire' ? [] : next,
      );
      return { ...next, retired: change.op === 'retire', origin: 'captain', updatedAt: AT };
    },
  };
  return { answers, changes };
}
