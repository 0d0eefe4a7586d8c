/*
 * Pins the words that wakes render to, because models and other code act on them. Two tables pair
 * input with expected text: WORDS becomes one test for each row, while CREW_WORDS is walked inside
 * a single test and allows patterns. The fixtures are shared by rows that spread and override
 * them, so a change to one moves many expectations. The remaining tests cover the names that keep
 * a fact from being told twice, the place of quoted words, the ways added as data, and saved rows
 * that cannot be worded.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captainTurn } from './captain.ts';
import { checksSettledWake, manualHoldWords } from './checks.ts';
import { replyWordsSpan } from './crewmate.ts';
import { dependencyClosedWake, waitMovedWake } from './dependencies.ts';
import { checkBackAsk, jobExitWake } from './jobs.ts';
import { ORDINARY_NOTE_READ_GUIDANCE } from './ordinaryNote.ts';
import { drainWakes, renderWake } from './renderWake.ts';
import { wakeBuiltOn } from './reports.ts';
import { mergeNewsWake, settledWake } from './settling.ts';
import { deadWaitWake, nothingMergedWake, systemWaitWake } from './starts.ts';
import { modelMovedWake, outageFailedWake, recoveredWake } from './turns.ts';
import type { PlainWords, SavedWake, TypedWake } from './wake.ts';
import type { WakeFacts } from './wakeWords.ts';

/**
 * The id and title stand literally in the expected words of the choice, closing and reply rows, so
 * change them together.
 */
const card = { id: 'card-t1', title: 'How to mock' };
const choice = { id: 'mock', label: 'Mock the clock' };
/**
 * The tail ends in a line break, and the crewmate's row expects that break to survive at the end.
 * Rows that want no "Output tail:" part override the tail with an empty string.
 */
const exit = {
  ownerId: 't1',
  jobId: 'j1',
  command: 'npm test',
  exitCode: 1,
  durationMs: 5,
  tail: '2 failed\n',
};
const request = { id: 'q1', taskId: 't1', question: 'Which port?' };
/**
 * Both requested-response rows pass this line, but only the answered one names message 7 in its
 * words; the one not yet answered asks for an answer on the original card instead.
 */
const line = { cardId: 'card-t1', messageId: 7 };
/**
 * Carries no key, which is all that wakeTask asks for; keyed further down is the same task for
 * wakes that need one.
 */
const task = { id: 't1', title: 'Fix' };
/**
 * The const assertion keeps kind as the literal 'report'. Widened to string, it would no longer
 * fit the WakeFacts union where the rows spread it.
 */
const report = {
  kind: 'report',
  task,
  crewmate: 'crewmate 1',
  excerpt: 'Done.',
  filed: [],
  cards: [],
} as const;
/**
 * One open and one closed task cover both forms of the list: the first reads "(active)", the
 * second adds its reason and label, as "(closed, done, change #12)".
 */
const builtOn = wakeBuiltOn([
  { key: 'A-2', title: 'Next', status: 'active', closedReason: null, change: {} },
  { key: 'A-3', title: 'Last', status: 'closed', closedReason: 'done', change: { label: '#12' } },
]);

/**
 * Each text is compared whole, down to spaces and line breaks. The first row keeps the captain's
 * outer spaces and the marker typed inside the message. The choice rows vary who chose and who is
 * told; the one with value 0 shows that a falsy value is still printed. The report rows show that
 * a turn that goes on is mentioned while cards is empty, but not once it holds card-t1, and that a
 * head of sixteen characters is cut to its first seven, 0123456.
 */
const WORDS: readonly (readonly [facts: WakeFacts, words: string])[] = [
  [captainTurn(' look at\n[zw-op] quota ', false).facts, '[user]\n look at\n[zw-op] quota '],
  [
    { kind: 'card-choice', to: 'steerwright', by: 'captain', choice, card },
    '[user]\nMock the clock\nChoice on card "How to mock" (card-t1).',
  ],
  [
    {
      kind: 'card-choice',
      to: 'steerwright',
      by: 'captain',
      choice,
      card,
      answers: ['- theme: "Dark" (dark), changed'],
      notes: [{ excerpt: 'the clock', comment: 'Bigger', line: 'Time' }],
      files: '[attached file: log.txt]\nfailed\n[full text: /log.txt]',
      attachments: [{ kind: 'image', mimeType: 'image/png', bytes: 8 }],
    },
    '[user]\nMock the clock\nChoice on card "How to mock" (card-t1).\n' +
      'Answers sent with it:\n- theme: "Dark" (dark), changed\n' +
      'Notes on the card:\n- on "the clock" (Time): Bigger\n' +
      '[attached file: log.txt]\nfailed\n[full text: /log.txt]\nPictures sent with it: 1.',
  ],
  [
    { kind: 'card-choice', to: 'steerwright', by: 'script', choice, card, value: { at: [1, null] } },
    '[zw-op] a script chose "Mock the clock" (mock) on card "How to mock" (card-t1).\n' +
      'Card action value (JSON): {"at":[1,null]}',
  ],
  [
    { kind: 'card-choice', to: 'crewmate', by: 'captain', choice, card },
    'The user chose "Mock the clock" (mock) on your card "How to mock" (card-t1).',
  ],
  [
    { kind: 'card-choice', to: 'crewmate', by: 'script', choice, card, value: 0 },
    'A script chose "Mock the clock" (mock) on your card "How to mock" (card-t1).\nCard action value (JSON): 0',
  ],
  [
    jobExitWake(exit, 'crewmate').facts,
    '[job] background job j1 finished: "npm test" exited 1. Output tail:\n2 failed\n',
  ],
  [
    jobExitWake({ ...exit, tail: '' }, 'steerwright').facts,
    '[zw-op] background job j1 finished: "npm test" exited 1',
  ],
  [
    { kind: 'requested-response', request, status: 'answered', text: 'Port 80', line },
    '[zw-op] the crewmate on task t1 responded to your question "Which port?" with the status "answered": Port 80\n' +
      'The crewmate wrote it as message 7 in the thread of card card-t1, where the captain reads it: it is the answer ' +
      "to the captain's message this request was asked for, so do not write it again.",
  ],
  [
    { kind: 'requested-response', request, status: 'not-yet-answered', text: 'Looking', line },
    '[zw-op] the crewmate on task t1 responded to your question "Which port?" with the status "not-yet-answered": Looking\n' +
      'Answer the captain on the original card when this request concerns their question.',
  ],
  [report, '[zw-op] crewmate 1 reported on task t1 "Fix": Done.'],
  [
    { ...report, turnGoesOn: true },
    '[zw-op] crewmate 1 reported on task t1 "Fix": Done.\n' +
      "Its crewmate's turn goes on after this report and it has shown no card yet: its card is still coming.",
  ],
  [
    {
      ...report,
      turnGoesOn: true,
      cards: ['card-t1'],
      result: { reproduced: false },
      stall: { kind: 'open-ended-wait', observation: 'No key came.', way: 'Ask for one.' },
      builtOn,
      ci: { overall: 'passed', readAt: 5, ageMinutes: 3, head: '0123456789abcdef' },
    },
    '[zw-op] crewmate 1 reported on task t1 "Fix": Done.\nIts typed result: {"reproduced":false}\n' +
      'Its work is stuck: No key came.\nThe way out that it sees: Ask for one.\n' +
      'Decide what comes of it and record it with update_task verdict, then in the same turn read the result through ' +
      'tasks/crew_status or its owner.\n' +
      'Work built on this task:\n- A-2 "Next" (active)\n- A-3 "Last" (closed, done, change #12)\n' +
      "The app's recorded checks: passed (read 3 min ago, head 0123456); a merge rechecks them fresh.",
  ],
  [
    {
      kind: 'seat-moved',
      onCaptainsWord: true,
      provider: 'Claude',
      model: 'claude-x',
      turns: [
        { asked: ['ship it'], tools: ['settle_task', 'emit_card'], said: 'Shipped' },
        { asked: [], tools: [], said: '', failed: true },
      ],
    },
    "[zw-op] Your seat moved on the captain's word: you now answer on Claude (claude-x). " +
      'Your last turns on the seat before, oldest first:\n' +
      '- the captain said "ship it"; you called settle_task, emit_card; you said "Shipped"\n- the turn failed',
  ],
];

/**
 * The same id and title as task, with the key that wakeKeyedTask requires.
 */
const keyed = { id: 't1', key: 'A-1', title: 'Fix' };
const other = { id: 't2', key: 'A-2', title: 'Next' };
/**
 * 7,260,000 ms are 121 minutes, which the timed-out row expects as "2h 1m". The long head is there
 * to show that the words carry only "0123456".
 */
const reading = { head: '0123456789abcdef', count: 2, waitedMs: 7_260_000, change: '#12' };
/**
 * Neither check has finished, so the timed-out words must list both with their states: "build
 * (pending), lint (queued)".
 */
const checks = [
  { name: 'build', state: 'pending' },
  { name: 'lint', state: 'queued' },
];

/** What the crew's wakes say, as far as others act on the very words. */
const CREW_WORDS: readonly (readonly [wake: TypedWake, words: string | RegExp])[] = [
  [
    outageFailedWake({ ...task, crewmate: 'crewmate 1' }, 'upstream 500', 'All green'),
    /^\[zw-op\] crewmate 1's turn on task t1 "Fix" failed at the provider: upstream 500\n.*\n.*All green$/s,
  ],
  [
    recoveredWake({ ...task, crewmate: 'crewmate 1' }, 2),
    /^\[zw-op\] crewmate 1 on task t1 "Fix" .* 2 failed turns/,
  ],
  [{ facts: { kind: 'task-failed', task, error: 'gone' } }, '[zw-op] task t1 "Fix" failed: gone'],
  [
    { facts: { kind: 'task-failed', task, error: 'gone', pull: '#7' } },
    /failed: gone\nIts pull request #7 stays open\. .* discard, which closes it\.$/,
  ],
  [
    settledWake(task, 'discard', 'Discarded.'),
    '[zw-op] the captain chose discard for task t1 "Fix". Discarded.',
  ],
  [
    mergeNewsWake({ what: 'conflict', change: '#7', head: 'v1' }, task),
    /check_change conflictRepair from v1 .*do not ask the captain to merge again/,
  ],
  [
    { facts: { kind: 'guidance-set-aside', task, attempts: 3, guidance: 'Stop' } },
    '[zw-op] guidance for task t1 "Fix" could not be delivered after 3 attempts and was set aside: Stop. You can interrupt the task or spawn a follow-up.',
  ],
  [
    modelMovedWake(keyed, { asked: 'Opus', answers: 'Sonnet', category: 'cyber', named: false }),
    '[zw-op] A-1 "Fix" now answers on Sonnet, not on Opus, the model it asked for: ' +
      "Claude Code moved it after Opus's safeguards stopped a reply (cyber). " +
      "The app's routing chose Opus; the captain named no model.",
  ],
  [
    { facts: { kind: 'queued-started', task, model: 'xai/grok', unavailable: 'Opus' } },
    '[zw-op] queued task t1 "Fix" started - its wait ended. A crewmate is working on it now, on xai/grok: Opus was not available.',
  ],
  [
    deadWaitWake(keyed, other, 'failed'),
    '[zw-op] queued task t1 A-1 "Fix" waits on A-2 "Next", which was failed, so its wait can never end; the dead edge is blocks A-2 -> A-1.',
  ],
  [
    {
      facts: {
        kind: 'reasoning-wait',
        task,
        requested: 'premium',
        empty: false,
        pictures: false,
        served: 'high',
      },
    },
    '[zw-op] task t1 "Fix" needs a premium model and none has quota right now; it waits on the premium quota reset unless you say otherwise, and a high model could serve it now.',
  ],
  [
    { facts: { kind: 'reasoning-wait', task, requested: 'high', empty: true, pictures: false } },
    '[zw-op] task t1 "Fix" needs a high model and no model is placed at high, so no quota reset will start it; it waits until one is placed at high in Settings → Intelligence → Models unless you say otherwise, and the default model could serve it now.',
  ],
  [
    systemWaitWake(keyed, ['macos', 'linux'], [{ name: 'Ship', system: 'windows' }]),
    /requires macOS or Linux, and no computer runs it: Ship runs Windows\. /,
  ],
  [
    nothingMergedWake(keyed, [other, { ...other, id: 't3', closed: 'failed' }]),
    /closed with nothing merged \(A-2 "Next" \(done\), A-2 "Next" \(failed\)\), so nothing has shipped/,
  ],
  [
    checksSettledWake({ head: reading.head, since: 5 }, { ...reading, outcome: 'timed-out', checks }),
    'The checks on #12 at 0123456 are still running after 2h 1m: build (pending), lint (queued). ' +
      'The app stopped watching them: read them with check_change, and report a blocker if they never finish.',
  ],
  [
    checksSettledWake({ head: reading.head, since: 5 }, { ...reading, outcome: 'passed', checks: [] }),
    /finished at 0123456/,
  ],
  [
    {
      facts: {
        kind: 'change-comments',
        change: '#12',
        comments: [{ by: 'ann', text: 'Why?', path: 'a.ts' }],
      },
    },
    /^New comments on #12\. .*\n- ann on a\.ts: Why\?$/,
  ],
  [
    dependencyClosedWake({ ...keyed, key: '', status: 'dropped', delivery: null }, 'blocks'),
    /^t1 "Fix", which your task waited for, is dropped\./,
  ],
  [
    { facts: { kind: 'card-closed', card } },
    'The user closed your card "How to mock" (card-t1) without choosing.',
  ],
  [
    { facts: { kind: 'card-closed', card, read: true } },
    `Got it on your note "How to mock" (card-t1). ${ORDINARY_NOTE_READ_GUIDANCE}`,
  ],
  [
    { facts: { kind: 'card-closed', card, read: true, duplicateOf: 'card-t1-a' } },
    'Got it on your note "How to mock" (card-t1).',
  ],
];

// Several rows hold a fallback in place. A wait without a closed reason reads "(done)", a
// reasoning wait without served offers "the default model", and a dependency whose key is empty is
// named by its id, t1. The first failing row ends this test, so later rows are not reached until
// it passes.
test('the crew and its crewmates hear what happened in words that say whose it is', () => {
  for (const [wake, words] of CREW_WORDS) {
    const text = renderWake(wake);
    // A string must equal the whole text; a pattern pins only the parts it spells out, which
    // leaves the wording between them free to change.
    if (typeof words === 'string') assert.equal(text, words);
    else assert.match(text, words);
  }
});

// A lane takes a name once, so a name that varied with order or with the moment of telling would
// let the same fact through twice.
test('a fact has one name, however it is told and whenever', () => {
  const names = (...wakes: readonly TypedWake[]) => wakes.map(({ once }) => once);
  // Both orders of macos and linux are sorted into "linux+macos". The check watch is named by the
  // head and since of its first argument, abc and 5, not by the head in the reading. The
  // check-back name holds the job and its start, 7, but neither 9 nor 10, so asking at another
  // time gives the same name.
  assert.deepEqual(
    names(
      systemWaitWake(keyed, ['macos', 'linux'], []),
      systemWaitWake(keyed, ['linux', 'macos'], []),
      waitMovedWake(keyed, other),
      checksSettledWake({ head: 'abc', since: 5 }, { ...reading, outcome: 'timed-out', checks }),
      checkBackAsk({ jobId: 'j1', command: 'make', startedAt: 7 }, 9, 10),
    ),
    [
      'system-wait:linux+macos',
      'system-wait:linux+macos',
      'wait-moved:t1:t2',
      'check-watch:abc:5:end',
      'check-back-ask:j1:7',
    ],
  );
});

test("the captain's own words are found in what a crewmate is served", () => {
  // The line break and the quotation marks matter: if rendering escaped or trimmed them, the slice
  // below would no longer equal these words.
  const words = 'Stop.\nThen "go on"';
  const wakes: readonly TypedWake[] = [
    { facts: { kind: 'crewmate-tab-line', words } },
    { facts: { kind: 'thread-reply', card, words, messageId: 7 } },
  ];
  for (const wake of wakes) {
    // The span is a pair of offsets into the text that renderWake makes, so the two must change in
    // step: a word added before the reply in one alone shifts the slice. assert.fail returns
    // never, which lets the compiler accept the destructuring although the span may be undefined.
    const { from, to } = replyWordsSpan(wake) ?? assert.fail(`no words in ${wake.facts.kind}`);
    assert.equal(renderWake(wake).slice(from, to), words);
  }
  // A kind that carries no words of the captain gives undefined, not an empty span, so callers can
  // tell the two apart.
  assert.equal(replyWordsSpan({ facts: { kind: 'card-closed', card } }), undefined);
});

test('checks that a person must start are named as a blocker', () => {
  // This function returns finished text, not a wake, so it is compared directly without
  // renderWake. The names are joined in the order given.
  assert.equal(
    manualHoldWords(['approve', 'deploy']),
    'approve, deploy wait for a person to start them where the project lives, and hold the merge until then. ' +
      'Nothing is running, so no wake comes for them: report that as a blocker naming each job, and the captain ' +
      'starts them, or passes the hold with a checks override.',
  );
});

// Runs while the module loads and registers a separate test for each row, so one wrong text does
// not hide the others.
for (const [facts, words] of WORDS) {
  // Only the first line goes into the name, which keeps it short but not unique: the three report
  // rows share one name, so look at the compared text to find which failed.
  test(`a "${facts.kind}" wake reads: ${words.split('\n')[0]}`, () => {
    assert.equal(renderWake({ facts }), words);
  });
}

test('the ways on that a wake offers follow its words as data', () => {
  const ways = [{ label: 'Drop it', tool: 'settle_task', args: { task_id: 't1', mode: 'discard' } }];
  // The empty tail keeps the wake's own words on one line. Everything after the first line break
  // is then the data block, which makes this split enough to part the two.
  const [first, ...data] = renderWake({ ...jobExitWake({ ...exit, tail: '' }, 'steerwright'), ways }).split(
    '\n',
  );
  assert.equal(first, '[zw-op] background job j1 finished: "npm test" exited 1');
  // The closing fence must be the very last line: a trailing line break would leave an empty
  // string at the end and fail here.
  assert.deepEqual([data.at(0), data.at(-1)], ['```json', '```']);
  // Taking off both fences must leave JSON that parses back to the same ways, nested arguments
  // included. The comparison also fails on any further key beside ways.
  assert.deepEqual(JSON.parse(data.slice(1, -1).join('\n')), { ways });
});

test('a retired hold says so and gives back the report it kept', () => {
  // Rows of a retired kind can still be served, so the kind needs words that give back the report
  // instead of dropping it.
  const words = renderWake({ facts: { kind: 'review-cap', task, rounds: 3, cap: 3, report: 'All green' } });
  // The s flag lets the dots cross line breaks, so the notice may grow by lines, but "All green"
  // must stay alone on the last one.
  assert.match(words, /^\[zw-op\] task t1 "Fix" .* retired, .*\nAll green$/s);
});

test('a lane drains whatever it holds: what has no words is served as its facts', () => {
  // Builds the expected fallback body: a notice, then the facts under a facts key in a fenced
  // block. The indent of 2 is part of the comparison, since bodies are compared as strings.
  const asData = (facts: object) =>
    `[zw-op] a wake this version cannot word:\n\`\`\`json\n${JSON.stringify({ facts }, null, 2)}\n\`\`\``;
  // Has a job's id but no command or exit code, so there is not enough to word it, and it must
  // come out as data without an error that stops the drain.
  const cutShort = { kind: 'job-exit', jobId: 'j1' };
  const newer = { kind: 'from-a-newer-build', at: [1] };
  // Every plain object inherits a constructor property, so a bare lookup by this kind would find a
  // function where words are expected. The row holds that an inherited name counts as an unknown
  // kind.
  const inherited = { kind: 'constructor' };
  // The third row has the same unknown kind as the second but brings its own text, and that text
  // wins over the data block. The last has no facts at all and is served as it stands.
  const rows: readonly (readonly [row: SavedWake | PlainWords, body: string])[] = [
    [{ facts: cutShort }, asData(cutShort)],
    [{ facts: newer }, asData(newer)],
    [{ facts: newer, text: '[zw-op] prose it carried' }, '[zw-op] prose it carried'],
    [{ facts: inherited }, asData(inherited)],
    [{ text: '[zw-op] next' }, '[zw-op] next'],
  ];
  // All rows go through one call, so this also holds that order is kept, that each row gives
  // exactly one item, and that a row without usable words does not disturb its neighbours.
  assert.deepEqual(
    drainWakes(rows.map(([row]) => ({ ...row, origin: 'agent' }))),
    rows.map(([, body]) => ({ kind: 'wake', origin: 'agent', body })),
  );
  // The origin 'captain' makes the item a 'user' one where 'agent' made a 'wake', and the body
  // keeps its "[user]" line unchanged.
  assert.deepEqual(drainWakes([{ text: '[user]\nhello', origin: 'captain' }]), [
    { kind: 'user', origin: 'captain', body: '[user]\nhello' },
  ]);
});
