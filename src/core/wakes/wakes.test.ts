import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captainTurn } from './captain.ts';
import { jobExitWake } from './jobs.ts';
import { drainWakes, renderWake } from './renderWake.ts';
import { wakeBuiltOn } from './reports.ts';
import type { PlainWords, SavedWake } from './wake.ts';
import type { WakeFacts } from './wakeWords.ts';

const card = { id: 'card-t1', title: 'How to mock' };
const choice = { id: 'mock', label: 'Mock the clock' };
const exit = {
  ownerId: 't1',
  jobId: 'j1',
  command: 'npm test',
  exitCode: 1,
  durationMs: 5,
  tail: '2 failed\n',
};
const request = { id: 'q1', taskId: 't1', question: 'Which port?' };
const line = { cardId: 'card-t1', messageId: 7 };
const task = { id: 't1', title: 'Fix' };
const report = {
  kind: 'report',
  task,
  crewmate: 'crewmate 1',
  excerpt: 'Done.',
  filed: [],
  cards: [],
} as const;
const builtOn = wakeBuiltOn([
  { key: 'A-2', title: 'Next', status: 'active', closedReason: null, change: {} },
  { key: 'A-3', title: 'Last', status: 'closed', closedReason: 'done', change: { label: '#12' } },
]);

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

for (const [facts, words] of WORDS) {
  test(`a "${facts.kind}" wake reads: ${words.split('\n')[0]}`, () => {
    assert.equal(renderWake({ facts }), words);
  });
}

test('the ways on that a wake offers follow its words as data', () => {
  const ways = [{ label: 'Drop it', tool: 'settle_task', args: { task_id: 't1', mode: 'discard' } }];
  const [first, ...data] = renderWake({ ...jobExitWake({ ...exit, tail: '' }, 'steerwright'), ways }).split(
    '\n',
  );
  assert.equal(first, '[zw-op] background job j1 finished: "npm test" exited 1');
  assert.deepEqual([data.at(0), data.at(-1)], ['```json', '```']);
  assert.deepEqual(JSON.parse(data.slice(1, -1).join('\n')), { ways });
});

test('a retired hold says so and gives back the report it kept', () => {
  const words = renderWake({ facts: { kind: 'review-cap', task, rounds: 3, cap: 3, report: 'All green' } });
  assert.match(words, /^\[zw-op\] task t1 "Fix" .* retired, .*\nAll green$/s);
});

test('a lane drains whatever it holds: what has no words is served as its facts', () => {
  const asData = (facts: object) =>
    `[zw-op] a wake this version cannot word:\n\`\`\`json\n${JSON.stringify({ facts }, null, 2)}\n\`\`\``;
  const cutShort = { kind: 'job-exit', jobId: 'j1' };
  const newer = { kind: 'from-a-newer-build', at: [1] };
  const inherited = { kind: 'constructor' };
  const rows: readonly (readonly [row: SavedWake | PlainWords, body: string])[] = [
    [{ facts: cutShort }, asData(cutShort)],
    [{ facts: newer }, asData(newer)],
    [{ facts: newer, text: '[zw-op] prose it carried' }, '[zw-op] prose it carried'],
    [{ facts: inherited }, asData(inherited)],
    [{ text: '[zw-op] next' }, '[zw-op] next'],
  ];
  assert.deepEqual(
    drainWakes(rows.map(([row]) => ({ ...row, origin: 'agent' }))),
    rows.map(([, body]) => ({ kind: 'wake', origin: 'agent', body })),
  );
  assert.deepEqual(drainWakes([{ text: '[user]\nhello', origin: 'captain' }]), [
    { kind: 'user', origin: 'captain', body: '[user]\nhello' },
  ]);
});
