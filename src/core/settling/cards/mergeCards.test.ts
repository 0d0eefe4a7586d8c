/*
 * Drives merge cards from the moment a crewmate asks for one to the captain's press and what is
 * kept of it. The tests set `walk`, `head` and `checks` on a shared home, ask for the card with
 * `show()`, end the turn with `ends()`, and then read the card back through `cards.shown()`.
 * `read()` and `push()` bring a new state to a card that is already up, so the order of these
 * calls decides whether it is redrawn or held. What the captain agreed to is read from the
 * delivery record, and what the crewmate heard from `home.told`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MergeCardHome, readyAt } from '../../../../test/standins/mergeCardHome.ts';
import type { ChangeCheck } from '../../../shared/records/changeChecks.ts';
import { approvalsOf, standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import { crewCall } from '../../tools/crewCall.ts';

/**
 * Both `home.show()` without an argument and a crewmate's own card with the id `meter` end up
 * under this id on task t1.
 */
const CARD = 'card-t1-meter';
const RED: ChangeCheck[] = [{ name: 'lint', state: 'failure' }];
const RUNNING: ChangeCheck[] = [{ name: 'lint', state: 'pending' }];

test('a walk to the merge card says what is missing and who supplies it, and shows nothing until all is there', async (t) => {
  const home = new MergeCardHome(t);
  const { service } = home.world.tasks;
  const { did } = home.walk;
  // The `did` of the first walk is kept, so the text still opens with what was done. `step` and
  // `missing` fill the second line, and `by` is put into words on the third.
  home.walk = {
    did,
    stop: { step: 'proof', missing: 'No independent review at this version.', by: 'reviewer' },
  };
  assert.equal(
    await home.show(),
    [
      'Did: Prepared story revision 1 at the committed version.',
      'Missing (proof): No independent review at this version.',
      'Supplied by: the independent reviewer, through the steerwright',
    ].join('\n'),
  );
  // With the walk complete, whatever still stops the card below comes from the checks or from the
  // waiting task.
  home.walk = readyAt('v1', 1);
  home.world.tasks.file('first', { repoId: 'web' });
  // This link holds the merge in all five cases, yet it is reported just in the last one, where
  // the checks have passed. The checks are therefore named ahead of the waits.
  service.graph.link('first', 't1', 'blocks', 'captain', { holdsMerge: true });
  // The flag says whether the refusal stays in the delivery record. Failed checks and a check that
  // a person must start are kept with the reason `checks`; running checks, absent checks and a
  // waiting task leave nothing there.
  const cases: readonly (readonly [ChangeCheck[], RegExp, isKept: boolean])[] = [
    [RUNNING, /Missing \(checks\): .*running: lint.*\n.*end your turn, and the app wakes you/, false],
    [
      RED,
      /Card refused: the checks read failed: lint.*check_change diagnosis.*"Merge anyway".*\n.*: you\.$/,
      true,
    ],
    [
      [
        { name: 'approve', state: 'neutral', manual: true },
        { name: 'test', state: 'success' },
      ],
      /the checks read waiting to be started.*approve waits for a person to start it.*\n.*: you\.$/,
      true,
    ],
    [[], /check_change absentChecks.*\n.*: you\.$/, false],
    [[{ name: 'test', state: 'success' }], /Missing \(waits\): .*\nSupplied by: the steerwright$/, false],
  ];
  for (const [checks, words, isKept] of cases) {
    // Two cases leave a refusal behind, and the ones after them expect none, so the record is
    // emptied before each show.
    service.delivery.recordPermissionRecords('t1', { cardRefusal: undefined });
    home.checks = checks;
    assert.match(await home.show(), words);
    assert.equal(home.delivery?.cardRefusal?.reason, isKept ? 'checks' : undefined, String(words));
  }
  assert.deepEqual(home.cards.snapshot(), []);
});

test('one card offers the merge, and its click is a yes to the version that it shows', async (t) => {
  const home = new MergeCardHome(t);
  // The angle brackets prove that a title is escaped on its way into the card: `<old>` has to come
  // out as `&lt;old&gt;`.
  home.world.tasks.file('later', { repoId: 'web', title: 'Mend the <old> scale' });
  home.world.tasks.service.graph.link('later', 't1', 'discovered-from', 'crewmate');
  assert.match(await home.show(), /Showed the merge card from story revision 1/);
  assert.match(
    await home.show('meter-4'),
    /open merge card is meter, so this revises it instead of putting up meter-4/,
  );
  await home.ends();
  const { title, body, actions } = home.cards.shown(CARD) ?? assert.fail();
  assert.equal(title, 'A steadier meter');
  assert.match(body, /Filed while working on this.*Mend the &lt;old&gt; scale.*data-fact="checks"/);
  assert.deepEqual(
    actions.map(({ id, label }) => [id, label]),
    [
      ['merge', 'Merge the pull request'],
      ['decline', 'Decline'],
    ],
  );
  // No new `show()` follows, so the list of filed tasks has to follow the task list by itself on a
  // card that stands.
  home.world.tasks.close('later');
  assert.doesNotMatch(home.cards.shown(CARD)?.body ?? '', /Filed while/);
  await home.press(CARD);
  assert.deepEqual([home.ran, home.cards.has(CARD)], [['t1'], false]);
  const { approvedHead, card, passedChecks } = standingAuthorization(home.delivery) ?? assert.fail();
  // The button said "Merge the pull request" and named no failure, so the yes covers v1 and passes
  // over no check.
  assert.deepEqual([approvedHead, card.id, passedChecks], ['v1', CARD, undefined]);
  assert.equal(home.delivery?.mergeClick?.offerId, card.offerId);
  assert.match(
    await home.show(),
    /merge approval is kept and covers v1\. Put up no merge card and end your turn/,
  );
  assert.equal(home.cards.has(CARD), false);
  // A card at a newer version takes the place of that yes.
  home.head = 'v2';
  home.walk = readyAt('v2', 2);
  assert.match(await home.show(), /Showed/);
  assert.equal(home.delivery?.mergeAuthorization?.status, 'superseded');
});

test('the merge button says what its click does, and only failures that it named are passed', async (t) => {
  const home = new MergeCardHome(t);
  const { delivery } = home.world.tasks.service;
  // A function, because the words must be read again after every change of the checks.
  const label = () => home.cards.shown(CARD)?.actions[0]?.label;
  await home.show();
  await home.ends();
  const labels: unknown[] = [];
  // An empty list reads like running checks: the button promises to wait and does not offer to
  // merge anyway.
  for (const checks of [RUNNING, RED, []]) {
    home.checks = checks;
    home.read();
    labels.push(label());
  }
  assert.deepEqual(labels, ['Merge when checks pass', 'Merge anyway', 'Merge when checks pass']);
  home.checks = RED;
  home.read();
  // The card already says "Merge anyway", but the press carries the words from before. `asPressed`
  // puts those words on the action before the approval is made, so the failed lint is not passed
  // over.
  await home.press(CARD, 'merge', 'Merge when checks pass');
  assert.equal(
    standingAuthorization(home.delivery)?.passedChecks,
    undefined,
    'the window showed older words',
  );
  // A standing yes would turn the next `show()` away, as the approval is still for v1.
  home.approvals.endAuthorization('t1', 'invalidated', 'the test goes on');
  // A red check stops a card until its failure is explained, so `lint` needs a diagnosis at v1
  // before the card can be shown again.
  const diagnosis = {
    headSha: 'v1',
    check: 'lint',
    classification: 'baseline-blocked',
    evidence: 'main too',
  };
  delivery.recordCheckFacts('t1', { ciRepair: { diagnoses: [diagnosis] } });
  assert.match(await home.show(), /Showed/);
  await home.ends();
  // This time the words pressed are those on the card, "Merge anyway", and so the approval names
  // `lint` as passed.
  await home.press(CARD);
  assert.deepEqual(standingAuthorization(home.delivery)?.passedChecks, ['lint']);
});

test('a card behind its change offers no merge until its story is published there', async (t) => {
  const home = new MergeCardHome(t);
  await home.show();
  await home.ends();
  // Longer than seven characters on purpose: the message cuts a version to seven, which makes
  // `v2-of-the-change` into `v2-of-t`.
  home.head = 'v2-of-the-change';
  // The record now knows the new head while the card still shows v1. The press falls into that
  // gap, and `refuseOtherVersion` has to hold the card before it throws.
  home.read();
  // The captain is quicker than the app.
  await assert.rejects(
    home.press(CARD),
    /A newer version, v2-of-t, was pushed after this card went up, so I did not merge\. The card now shows it\./,
  );
  const held = home.cards.shown(CARD) ?? assert.fail();
  assert.match(
    held.body,
    /^<p [^>]*data-amx-merge-held=.*A newer version was pushed after this card went up\./,
  );
  assert.deepEqual([held.actions, held.noteDone?.text], [[], 'Put aside']);
  // Putting a held card aside minimizes it and does not remove it, since it has to return once its
  // story is published.
  home.cards.pressNote(home.cards.get(CARD) ?? assert.fail());
  assert.equal(home.cards.shown(CARD)?.minimized, true, 'it comes back');
  home.walk = { did: [], stop: { step: 'story', missing: 'The words changed.', by: 'crewmate' } };
  await home.parts.held.look('t1');
  // The second look at the same version must add no message; the count below stays at one.
  await home.parts.held.look('t1');
  assert.equal(home.told.length, 1);
  assert.match(home.told[0] ?? '', /Your merge card "A steadier meter"/);
  // Set before the push, because the push itself redraws the card when the walk is ready. The
  // crewmate is then told nothing more, and the offer is recorded for v3.
  home.walk = readyAt('v3', 3);
  await home.push('v3');
  const again = home.cards.shown(CARD) ?? assert.fail();
  assert.match(again.body, /^<h3>Why<\/h3><p>Story 3/);
  assert.doesNotMatch(again.body, /merge-held/);
  const offer = { cardId: CARD, headSha: 'v3', presentationRevision: 3 };
  assert.deepEqual([home.delivery?.completionOffers?.at(-1), home.told.length], [offer, 1]);
  await home.press(CARD);
  assert.equal(standingAuthorization(home.delivery)?.approvedHead, 'v3');
});

test('a yes counts for the version that the captain saw when they gave it', async (t) => {
  const home = new MergeCardHome(t);
  await home.show();
  await home.ends();
  // Taken while the card shows v1. The later press brings this id along, `refuseOtherOffer` finds
  // v1 behind it and v2 on the card, and throws.
  const seen = home.cards.shown(CARD)?.offerId;
  home.walk = readyAt('v2', 2);
  await home.push('v2');
  assert.equal(home.cards.shown(CARD)?.headSha, 'v2', 'drawn again while the press was on its way');
  await assert.rejects(home.press(CARD, 'merge', undefined, seen), /A newer version, v2, was pushed/);
  // The refusal comes before anything is written, so neither a run nor an approval is left over.
  assert.deepEqual([home.ran, standingAuthorization(home.delivery)], [[], undefined]);
  await home.press(CARD, 'merge', undefined, home.cards.shown(CARD)?.offerId);
  assert.equal(standingAuthorization(home.delivery)?.approvedHead, 'v2');
});

test('a card behind its change is no note: nobody else rewrites it, and it goes with its task', async (t) => {
  const home = new MergeCardHome(t);
  await home.show();
  await home.ends();
  // A walk that stops at the story keeps the push from redrawing the card, which leaves it held at
  // v1 without actions.
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  await home.push('v2');
  assert.deepEqual(home.cards.shown(CARD)?.actions, []);
  const change = { id: CARD, title: 'All is well', body: '', actions: [] };
  assert.equal(home.cards.shared.contribute({ actor: 'steerwright' }, change).effect, 'refused');
  home.world.tasks.close('t1', 'merged');
  // Notes survive this call. The held card has no actions either, but it must not pass for a note
  // and has to go.
  home.cards.retireTaskCards('t1', 'merged', { keepNotes: true });
  assert.equal(home.cards.has(CARD), false);
});

test('a window hears at once when a task leaves the list on a merge card', async (t) => {
  const home = new MergeCardHome(t);
  const { pushes, tasks } = home.world;
  tasks.file('later', { repoId: 'web', title: 'Mend the scale' });
  tasks.service.graph.link('later', 't1', 'discovered-from', 'crewmate');
  await home.show();
  await home.ends();
  home.follow(t);
  home.cards.flushBroadcast();
  // This has to match first: the check after the closing falls back to an empty text and would
  // pass even if the title had been missing from the start.
  assert.match(pushes.at(-1)?.[0]?.body ?? '', /Mend the scale/);
  tasks.close('later');
  home.cards.flushBroadcast();
  assert.doesNotMatch(pushes.at(-1)?.[0]?.body ?? '', /Mend the scale/);
});

test("a merge on the steerwright's card is for the version that it was shown at, too", async (t) => {
  const home = new MergeCardHome(t);
  const id = 'card-zw-merge';
  const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
  const card = { id, taskId: 't1', author: 'steerwright', priority: 1, meta: '', title: 'Merge it' } as const;
  // Reads `home.head` at the time of the call, so calling it again is what brings the card to the
  // newer version.
  const show = () => home.cards.put({ ...card, body: '', actions: [merge], headSha: home.head });
  show();
  home.head = 'v2';
  home.read();
  await assert.rejects(home.press(id), /A newer version, v2, was pushed/);
  assert.deepEqual([home.cards.shown(id)?.actions, home.told.length], [[], 1]);
  assert.match(home.told[0] ?? '', /Your merge card "Merge it".*until you show it again/);
  // The crewmate heard of v2 with the press that was refused, so the push of the same version must
  // not repeat it.
  await home.push('v2');
  assert.equal(home.told.length, 1);
  show();
  await home.press(id);
  // The first entry is the ask that is kept along with the choice, the second the merge that runs
  // afterwards. Both carry the version on the card.
  assert.deepEqual(home.settled, ['keeps merge-pr v2', 'merge-pr v2']);
});

test('a version that is pushed while a card is drawn holds that card', async (t) => {
  const home = new MergeCardHome(t);
  // Moves the change on in the middle of drawing, so the card is already behind when it goes up
  // and has to be held by the end of the turn.
  home.drawing = () => {
    home.head = 'v2';
    home.read();
  };
  await home.show();
  home.drawing = () => {};
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  await home.ends();
  assert.deepEqual([home.delivery?.headSha, home.cards.shown(CARD)?.actions], ['v2', []]);
});

test('a merge card goes up with the record of what it offers, or not at all', async (t) => {
  const home = new MergeCardHome(t);
  // The offer's record fails to be written. A card without it could not be merged, as the click
  // looks for a recorded offer, so no card may remain.
  const write = t.mock.method(home.world.tasks.service.delivery, 'recordCompletionOffer', () => {
    throw new Error('The disk is full.');
  });
  await assert.rejects(home.show(), /disk is full/);
  assert.equal(home.cards.has(CARD), false);
  write.mock.restore();
  await home.show();
  assert.deepEqual([home.cards.has(CARD), home.delivery?.completionOffers?.length], [true, 1]);
});

test('a crewmate hears once more of its merge card when its story may not have been published', async (t) => {
  const home = new MergeCardHome(t);
  await home.show();
  await home.ends();
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  await home.push('v2');
  const publication = { revision: 2, head: 'v2', state: 'uncertain', at: 0 } as const;
  // The empty `revisions` is a fallback for a task without a ledger; an existing ledger is spread
  // over it and keeps its own.
  home.world.tasks.service.delivery.updateChangePresentation('t1', (ledger) => ({
    revisions: [],
    ...ledger,
    publication,
  }));
  // The push told the crewmate once. The uncertain publication earns one more message, and the
  // second look adds none, which makes two.
  await home.parts.held.look('t1');
  await home.parts.held.look('t1');
  assert.deepEqual([home.told.length, home.cards.shown(CARD)?.actions], [2, []]);
});

test('a crewmate can neither hold a merge nor give itself one', async (t) => {
  const home = new MergeCardHome(t);
  await home.show();
  await home.ends();
  await home.push('v2');
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  const copied = home.cards.get(CARD)?.body ?? '';
  const { onCard } = home.crewmateCards.toolsOf('t1', () => 'crewmate 1');
  // Joins the held card's own text with a forged hold mark and a forged facts block. The sentence
  // has to survive as a plain paragraph, without the marks, the hold notice or the facts.
  const body = `${copied}<p data-zw-merge-held="[]">The meter reads true.</p><div class="amx-facts" data-facts>Checks passed</div>`;
  // `AbortSignal.any` with an empty list gives a signal that does not abort, so the call runs to
  // its end.
  const id =
    (await onCard?.({ id: 'note', title: 'N', body, actions: [] }, crewCall(AbortSignal.any([])))) ?? '';
  await home.ends();
  const note = home.cards.shown(id) ?? assert.fail();
  assert.match(note.body, /<p>The meter reads true\.<\/p>$/);
  assert.doesNotMatch(note.body, /merge-held|newer version|Checks passed/);
  assert.deepEqual(note.actions, []);
});

test('a merge after which the task goes on is held behind its change as well, and stays such a merge', async (t) => {
  const home = new MergeCardHome(t);
  const { onCard } = home.crewmateCards.toolsOf('t1', () => 'crewmate 1');
  const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'continue' } } as const;
  const card = {
    id: 'meter',
    title: 'One part',
    body: '<p>So.</p>',
    presentationRevision: 1,
    actions: [merge],
  };
  await onCard?.(card, crewCall(AbortSignal.any([])));
  await home.ends();
  // Although the story is ready at v2, the push does not redraw this card. It is held and its
  // crewmate told, until the crewmate shows it again.
  home.walk = readyAt('v2', 2);
  await home.push('v2');
  assert.deepEqual([home.cards.shown(CARD)?.actions, home.told.length], [[], 1]);
  await onCard?.(card, crewCall(AbortSignal.any([])));
  await home.ends();
  // The effect has to keep `after: 'continue'`; if it turned into `close`, the merge would end a
  // task that still has work.
  assert.deepEqual(home.cards.shown(CARD)?.actions[0]?.effect, merge.effect);
});

test('a card that a crewmate writes itself offers a merge under the same rules', async (t) => {
  const home = new MergeCardHome(t);
  const { onCard } = home.crewmateCards.toolsOf('t1', () => 'crewmate 1');
  const merge = {
    id: 'merge',
    label: 'Merge',
    default: true,
    effect: { kind: 'merge', after: 'close' },
  } as const;
  const emit = () =>
    onCard?.(
      { id: 'meter', title: 'Done', body: '<p>So.</p>', actions: [merge] },
      crewCall(AbortSignal.any([])),
    ) ?? assert.fail();
  home.checks = RUNNING;
  await assert.rejects(emit(), { name: 'CardRefusedError', reason: 'checks', running: true });
  home.checks = [{ name: 'lint', state: 'success' }];
  assert.equal(await emit(), CARD);
  await home.ends();
  assert.equal(home.cards.shown(CARD)?.headSha, 'v1');
  // The body is empty because the published story supplies the text. `sinceSeen` becomes the line
  // in front of it.
  const told = {
    id: 'meter',
    title: 'Done',
    body: '',
    presentationRevision: 1,
    sinceSeen: 'One digit less.',
  };
  home.walk = { did: [], stop: { step: 'push', missing: 'Push it.', by: 'crewmate' } };
  await assert.rejects(
    async () => onCard?.({ ...told, actions: [merge] }, crewCall(AbortSignal.any([]))),
    /Push it/,
  );
  // Same version, newer story: the revision alone is enough to let the card be shown again, now
  // with Story 2.
  home.walk = readyAt('v1', 2);
  await onCard?.({ ...told, actions: [merge] }, crewCall(AbortSignal.any([])));
  await home.ends();
  assert.match(home.cards.shown(CARD)?.body ?? '', /Since you looked: One digit less\..*Story 2/);
  await home.press(CARD);
  await assert.rejects(emit(), /The captain's merge approval is kept and covers v1/);
});

test('a task that merges by itself shows its story once the app has merged', async (t) => {
  const home = new MergeCardHome(t, { autonomy: true });
  const { notes } = home.parts;
  await home.show();
  await home.ends();
  const card = home.cards.get(CARD) ?? assert.fail();
  assert.equal(home.cards.shown(CARD)?.awaiting, 'close-out', 'off the stage');
  const approval = home.approvals.fromCard(card, 'merge', { issuer: 'autonomy' });
  // `fromCard` answers with a string when it gives no approval, so this both fails the test early
  // and narrows the type for `take`.
  assert.ok(typeof approval !== 'string');
  home.approvals.take('t1', approval);
  notes.merging(CARD);
  assert.deepEqual([home.cards.get(CARD)?.actions, home.cards.shown(CARD)?.awaiting], [[], 'close-out']);
  home.approvals.consumeStanding('t1', { head: 'v1' });
  home.world.tasks.close('t1', 'merged');
  // `keepNotes` lets the card outlive its task, as it lost its actions when the merge began.
  // `releaseNotes` then brings it out from `close-out`.
  home.cards.retireTaskCards('t1', 'merged', { keepNotes: true });
  home.cards.releaseNotes('t1');
  const shown = home.cards.shown(CARD) ?? assert.fail();
  assert.match(shown.body, /^<p [^>]+><span [^>]+>The app merged this change\.<\/span><\/p><h3>Why/);
  assert.deepEqual(
    [shown.awaiting, home.world.tasks.kinds('t1').filter((kind) => kind === 'card_raised')],
    [undefined, ['card_raised']],
  );
});

test("a merge that the app could not make is the captain's to decide", async (t) => {
  const home = new MergeCardHome(t, { autonomy: true });
  await home.show();
  await home.ends();
  home.parts.notes.merging(CARD);
  // Undoes `merging`: both buttons return, the card leaves `close-out`, and `asks_first` marks the
  // merge as the captain's decision. The approval is then issued by the captain, even on a task
  // with autonomy.
  home.parts.notes.offerAgain(CARD);
  const { awaiting, actions } = home.cards.shown(CARD) ?? assert.fail();
  assert.deepEqual([awaiting, actions[0]?.id, actions.length], [undefined, 'merge', 2]);
  assert.deepEqual(actions[0]?.effect, { kind: 'merge', after: 'close', asks_first: 'captain-decides' });
  await home.press(CARD);
  assert.equal(approvalsOf(home.delivery)[0]?.issuer, 'captain');
});

test('a merge card that was sent back returns once there is something to decide on it', async (t) => {
  const home = new MergeCardHome(t);
  const { delivery } = home.world.tasks.service;
  await home.show();
  await home.ends();
  // Plays one round: the captain writes on the card, a turn begins, and the crewmate answers that
  // message within it.
  const answered = async (words: string) => {
    const { id } = home.cards.addMessage(CARD, 'captain', words);
    home.begins();
    home.cards.threads.replyFromCrewmate('t1', { cardId: CARD, text: 'Done.', answersMessage: id });
  };
  // Gives where the card waits, whether it is minimized and whether it offers a merge, so one
  // comparison covers all three.
  const state = () => {
    const { awaiting, minimized, actions = [] } = home.cards.shown(CARD) ?? {};
    return [awaiting, minimized, actions.some(({ id }) => id === 'merge')];
  };
  await answered('Why so?');
  await home.ends();
  assert.deepEqual(state(), [undefined, undefined, true], 'nothing was pushed');

  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  await answered('Make it blue.');
  [home.head, home.checks] = ['v2', RUNNING];
  delivery.recordCheckFacts('t1', { ciWatch: { head: 'v2', since: 0 } });
  // Three turns in a row show that the running checks keep the card back, however many turns end
  // meanwhile.
  for (const turn of [1, 2, 3]) {
    await home.ends();
    assert.deepEqual(state(), ['close-out', true, false], `checks run at the end of turn ${turn}`);
    home.begins();
  }
  home.checks = [{ name: 'lint', state: 'success' }];
  delivery.recordCheckFacts('t1', { ciWatch: undefined });
  home.walk = readyAt('v2', 2);
  assert.match(await home.show(), /Showed/);
  await home.ends();
  assert.deepEqual(state(), [undefined, undefined, true], 'the checks are over');

  // Nothing is checked there, so only the next turn could bring the card up to its change.
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  await answered('And green?');
  // Without checks there is nothing to wait for but the next turn. The card stays back at the
  // first end, and returns at the second as a held card without a merge.
  [home.head, home.checks] = ['v3', []];
  await home.ends();
  assert.equal(state()[0], 'close-out');
  home.begins();
  await home.ends();
  assert.deepEqual(state(), [undefined, undefined, false]);
});

test('a merge card says what follows the merge, and goes when its task works with more care', async (t) => {
  const home = new MergeCardHome(t);
  const { service } = home.world.tasks;
  const careOf = async (rigor: 'quick' | 'standard' | 'reviewed') => {
    service.updateFields('t1', { policies: { rigor } }, 'steerwright');
    await home.parts.held.careChanged('t1');
  };
  const afterMerge = [{ title: 'Tell the crew', goal: 'They know it', uses: 'the mailing list' }];
  service.delivery.updateChangePresentation('t1', () => ({
    revisions: [{ revision: 1, head: 'v1', title: 'A steadier meter', afterMerge }],
  }));
  // Starts from the least care, so that the step to `standard` is a rise, which takes the card
  // down and tells the crewmate.
  await careOf('quick');
  await home.show();
  await home.ends();
  assert.deepEqual(home.cards.shown(CARD)?.afterMerge, [
    { title: 'Continue: Tell the crew · the mailing list', goal: 'They know it', waitsFor: [] },
  ]);
  await careOf('standard');
  assert.equal(home.cards.has(CARD), false);
  assert.match(home.told.at(-1) ?? '', /Your merge card .* more care now/);
  await home.show();
  // Less care leaves the card up. The step to `reviewed` after it takes the card down again.
  await careOf('quick');
  assert.equal(home.cards.has(CARD), true);
  await careOf('reviewed');
  assert.equal(home.cards.has(CARD), false);
});

test('work that stays on this computer lands by the same card, at the version that it shows', async (t) => {
  const home = new MergeCardHome(t, { delivery: 'local-only' });
  // On a task that stays local, red checks neither stop the card nor change the words on its
  // button.
  home.checks = RED;
  assert.match(await home.show(), /Showed/, 'there are no checks to wait for');
  await home.ends();
  assert.equal(home.cards.shown(CARD)?.actions[0]?.label, 'Merge into the project');
  home.walk = { did: [], stop: { step: 'story', missing: '', by: 'crewmate' } };
  // Neither `read()` nor `push()` is called: the end of the turn alone has to notice the new
  // version and hold the card.
  home.head = 'v2';
  await home.ends();
  assert.deepEqual(home.cards.shown(CARD)?.actions, []);
  home.walk = readyAt('v2', 2);
  await home.show();
  await home.ends();
  await home.press(CARD);
  // The local policy picks the mode `land` instead of `merge-pr`, and the ask is again kept before
  // it is carried out.
  assert.deepEqual(home.settled, ['keeps land v2', 'land v2']);
  const [{ action } = {}] = home.cards.captainResolutionsSince(0, 1);
  assert.equal(action?.label, 'Merge into the project', 'later readers are told what was pressed');
});
