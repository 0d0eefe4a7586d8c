/*
 * Checks the text of the briefs that a crewmate is given: for new work, a retry, a review, a
 * follow-up, and work built on or telling of other work. Most tests render a brief and match its
 * wording, and also match what must be absent. Several put lines into the free text that look like
 * the brief's own, because later edits find their place in the finished text and must not hit the
 * captain's or a crewmate's words.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SpawnIntent } from '../../../shared/records/taskIntent.ts';
import { amendBriefGoal } from '../../tasks/briefGoal.ts';
import { type BriefedBasis, basisSectionParts, briefText, renderBasisSection } from './basisSection.ts';
import { NO_WORDS_FOR_THIS_TASK } from './briefSections.ts';
import {
  renderFollowupBrief,
  renderProvenanceSection,
  withoutOriginReadLine,
  withWorkLines,
} from './followupBrief.ts';
import { renderEscalationBrief, renderIntentBrief, renderReviewBrief } from './intentBrief.ts';
import { renderSideEffectSection } from './sideEffectSection.ts';

const LOCAL = { delivery: 'local-only' } as const;
/**
 * The words hold a line that starts like the brief's own goal line.
 */
const intent: SpawnIntent = {
  goal: 'Mend the login',
  userWords: 'the login is broken\nGoal: keep it simple',
};

test('a brief opens with what the captain said and the goal, and has no heading without content', () => {
  const brief = renderIntentBrief(intent, LOCAL);
  // Without the m flag the pattern is tied to the very start, so the captain's "Goal:" line must
  // come before the real one.
  assert.match(
    brief,
    /^The user's words, verbatim.*\nthe login is broken\nGoal: keep it simple\n\nGoal: Mend the login\n\n/,
  );
  assert.match(
    brief,
    /^Delivery: local-only - work merges on a local branch and never leaves the machine\.\nRigor: Default \(standard\)$/m,
  );
  assert.doesNotMatch(brief, /Constraints:|Delivery note:/);
  const wordless = renderIntentBrief({ goal: 'Mend it', userWords: '' }, LOCAL);
  assert(wordless.startsWith(`${NO_WORDS_FOR_THIS_TASK}\n\nGoal: Mend it\n`));
  // A brief without words must not point to any.
  assert.doesNotMatch(wordless, /words above|user's words/);
});

test('constraints stand in their order, also one that an earlier version saved', () => {
  const constraints = [
    { kind: 'free', text: 'No new packages' },
    { kind: 'plan-first', text: 'which store' },
    { kind: 'plan-first' },
    { kind: 'read-only' },
  ];
  const brief = renderIntentBrief({ ...intent, constraints, deliveryNote: 'On top of SCR-2' }, LOCAL);
  // A dot matches no line break, so each constraint must stand on a line of its own, in the order
  // given. The plan-first without text gets other wording than the one that names what to plan.
  assert.match(
    brief,
    /Constraints:\n- No new packages\n- plan first: present your plan and wait .*\(which store\)\n- plan first: present your plan before .*\n- read-only.*\n\nDelivery note: On top of SCR-2\n\nDelivery: /,
  );
});

test('an answer is told that it ships nothing', () => {
  // Rigor is asked for here, but an answer ships nothing, so the brief must say none.
  const brief = renderIntentBrief(intent, { ...LOCAL, deliverable: 'answer', rigor: 'reviewed' });
  assert.match(brief, /this task's deliverable is an answer, not a change/);
  assert.match(brief, /commit nothing, push nothing, and open no pull request/);
  assert.match(brief, /\nAnswer: show it on a card marked as answering\..* A preview ships nothing/);
  assert.match(brief, /Rigor: none - this task ships nothing$/);
  assert.doesNotMatch(brief, /^Delivery: |Rigor: (Default|Careful)/m);
});

test('an amended goal gives the same brief as a new one, whatever the words say', () => {
  // The last case is the hardest: the words equal the old goal line exactly, and only the second
  // of the two may change.
  for (const userWords of [intent.userWords, '', 'Goal: Mend the login']) {
    const before = { ...intent, userWords };
    // The new goal has two lines, so the amended brief must take in a line break as well.
    const after = { ...before, goal: 'Replace it\nwhole' };
    const amended = amendBriefGoal(renderIntentBrief(before, LOCAL), before.goal, after.goal, userWords);
    assert.equal(amended, renderIntentBrief(after, LOCAL));
  }
  // A brief without the goal line comes back unchanged.
  assert.equal(amendBriefGoal('Do it.', 'Mend the login', 'Replace it', ''), 'Do it.');
});

test('a retry works the goal again, and points to no words that are not there', () => {
  const attempt = { attempt: 1, from: 'SCR-1', tier: 'premium' } as const;
  assert.match(
    renderEscalationBrief(intent, LOCAL, attempt),
    /attempt 1 at the premium tier.*Work the goal again\./,
  );
  const wordless = renderEscalationBrief({ ...intent, userWords: '' }, LOCAL, attempt);
  assert(wordless.startsWith(NO_WORDS_FOR_THIS_TASK));
  assert.match(wordless, /Work the goal again\. Judge your work by the goal above/);
});

test('a review reads one commit, also beside an open pull request', () => {
  const head = 'a'.repeat(40);
  const review = { branch: 'zw/task-t1', head, files: ['src/a b.ts'] };
  // The reviewed work is itself an answer, yet the brief must ask for a verdict and not carry the
  // lines about a preview or the captain accepting it.
  const answer = { ...LOCAL, deliverable: 'answer' } as const;
  const brief = renderReviewBrief(intent, answer, { ...review, pullRequest: 'https://host.test/1' });
  assert(brief.includes(`Review branch zw/task-t1 at head ${head}`));
  assert(brief.includes(`git diff <default>...${head}`));
  // A path with a space is quoted, so that it reads as one name.
  assert(brief.includes('\n- "src/a b.ts"'));
  assert(brief.includes('already open at https://host.test/1; review the assigned commit, not that pull'));
  assert.doesNotMatch(brief, /evidence|override/);
  assert.match(brief, /\nAnswer: report it\. The first line is your verdict/);
  assert.doesNotMatch(brief, /the captain accepts it|preview/);
  // Null files stand for a commit that can't be read here. The brief then says so, and leaves out
  // the diff command, the file list and the pull request, though one is passed in.
  const lost = renderReviewBrief(intent, answer, {
    ...review,
    files: null,
    pullRequest: 'https://host.test/1',
  });
  assert(lost.includes(`The assigned commit ${head} is not in this working copy.`));
  assert.match(lost, /do not claim a clean review/);
  assert.doesNotMatch(lost, /git diff|pull request is already open|Changed files/);
});

test('a follow-up loses the line that points to its origin, and only that one', () => {
  const line = "Read the origin's report and card with the tasks query (SCR-1) before continuing.";
  // The reason quotes the origin line and a delivery line after it, just as the brief itself ends.
  // Only the later pair belongs to the brief.
  const why = `The cache is stale. I was told:\n\n${line}\n\nDelivery: none`;
  const origin = { key: 'SCR-1', title: 'Look' };
  const brief = renderFollowupBrief({ ...LOCAL, goal: 'Clear it', why, filedBy: 'crewmate 1', origin });
  assert(brief.includes(`${why}\n\n${line}\n\nDelivery: local-only`));
  const without = withoutOriginReadLine(brief, 'SCR-1');
  assert(without.includes(`${why}\n\nDelivery: local-only`));
  // Another task's key matches no line, so nothing is taken out.
  assert.equal(withoutOriginReadLine(brief, 'SCR-2'), brief);
  // The work lines are swapped for those of an answer, while the quoted delivery line in the
  // reason stays.
  const answer = withWorkLines(brief, { ...LOCAL, deliverable: 'answer' });
  assert(answer.includes(`${why}\n\n${line}\n\nDeliverable: `));
  const provenance = renderProvenanceSection({ ...origin, report: 'It is stale.' });
  assert.equal(provenance.split('Recorded origin ').length, 2);
  assert.match(provenance, /Recorded origin SCR-1 "Look"[\s\S]*It is stale\./);
});

test('what the work is built on is told whole, with the latest report first and once', () => {
  // Twenty messages of over 4,600 characters each would show any shortening of the thread.
  const long = 'x'.repeat(4_600);
  const thread = Array.from({ length: 20 }, (_, at) => ({
    who: at % 2 ? 'crewmate 1' : 'captain',
    text: `${at} ${long}`,
  }));
  const basis: BriefedBasis = {
    id: 't1',
    key: 'SCR-1',
    title: 'Which store',
    userWords: 'which store is best?',
    reports: [
      { eventId: 4, text: 'First look.' },
      { eventId: 9, text: 'SQLite.', result: { store: 'sqlite' } },
    ],
    card: { body: '<p>SQLite</p>', pictures: ['/e/one.png'], recordings: [], thread },
  };
  const section = renderBasisSection(basis);
  assert.equal(section, renderBasisSection(basis));
  assert.match(section, /grounded in SCR-1 "Which store"[\s\S]*which store is best\?/);
  assert.match(
    section,
    /Its report - the final answer it recorded:\nSQLite\.\n\nIts typed result:\n\{"store":"sqlite"\}\n\nIts earlier reports in chronological order \(history, not additional approval\):\nReport event 4:\nFirst look\./,
  );
  // Two pieces after the split mean that the latest report stands there once. The card's body has
  // no full stop after the word, so it doesn't count.
  assert.equal(section.split('SQLite.').length, 2);
  for (const { who, text } of thread) assert(section.includes(`\n- ${who}: ${text}`));
  assert.match(section, /open them to see the design the captain saw.*\n- \/e\/one\.png\n/);
  // There are no recordings, so their heading is left out too.
  assert.doesNotMatch(section, /play them/);
  // Only copied reports carry an event id; the strings between them are dropped. The latest, 9,
  // comes before 4.
  const reports = basisSectionParts(basis).flatMap((part) => (typeof part === 'string' ? [] : part.eventId));
  assert.deepEqual(reports, [9, 4]);
  assert.equal(briefText(basisSectionParts(basis)), section);
  // Dropping the first report leaves one, which is the latest, so no earlier ones are announced.
  const single = renderBasisSection({ ...basis, reports: basis.reports.slice(1) });
  assert.doesNotMatch(single, /earlier reports/);
});

test('work that tells of other work knows what shipped', () => {
  const wait = { key: 'SCR-1', title: 'Mend', isClosed: true, delivery: 'direct-pr' } as const;
  // The merged task tells its report and typed result. The open one has both as well, but its line
  // must end at "still open".
  const section = renderSideEffectSection([
    { ...wait, closedReason: 'merged', outcomeSummary: 'The login works.', result: { n: 1 } },
    { ...wait, key: 'SCR-2', isClosed: false, outcome: 'Half done.', result: { n: 2 } },
  ]);
  assert.match(section, /- SCR-1 "Mend": merged \(direct-pr\)\. Its report: The login works\..*\{"n":1\}/);
  assert.match(section, /- SCR-2 "Mend": still open$/);
});
