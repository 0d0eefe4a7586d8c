/*
 * Decides whether a command can run now and, if not, gives the sentence that says why. What holds
 * the whole window is asked first; then a table gives each command its own reason, and ids outside
 * the table's commands are answered by the window's facts. The reasons are built from small checks
 * joined with `??`, so the first one that objects supplies the words and their order matters.
 * Everything is read from the state and facts passed in, and nothing is changed.
 */
import type { Card } from '../../../shared/cards/card.ts';
import {
  refuseCardCoversComputers,
  refuseCardCoversProjects,
  refuseDevicesElsewhere,
  refuseDialogOpen,
  refuseEveryProjectShown,
  refuseFirstComputers,
  refuseFirstProjects,
  refuseLastComputers,
  refuseLastProjects,
  refuseNoButtons,
  refuseNoCardShown,
  refuseNoNewCard,
  refuseNoOtherTab,
  refuseNoPageToPointAt,
  refuseNoPictureOpen,
  refuseNoQuestions,
  refuseNoReleaseNotesYet,
  refuseNoReply,
  refuseNoSecrets,
  refuseNoSuchChoice,
  refuseNoSuchTab,
  refuseNoTabs,
  refuseNoTask,
  refuseNoThread,
  refuseNothingToClose,
  refuseNoUpdateIsAvailable,
  refuseOnlyCard,
  refuseOnlyProject,
  refusePickingKey,
  refuseRecording,
  refuseRecordingKey,
  refuseSearchOpen,
  refuseSecretsElsewhere,
  refuseSettingsOpen,
  refuseSettingsShown,
  refuseTabShown,
  refuseThisCardHasNoChangeLinks,
  refuseThreadAtLatest,
  refuseUpdateThere,
} from '../../../shared/i18n/messages.ts';
import { type AnyCommandId, type CommandId, isCommandId } from '../../../shared/keyboard/commands.ts';
import { cardTakesReplies } from '../state/cards/cardTakesReplies.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { changesOff, changesOffWords, isView } from '../state/home/place.ts';
import type { ShellState } from '../state/shellStore.ts';
import { taskOfEntry } from '../state/stack/heldEntry.ts';
import { focusedProject, shownProjects } from '../state/stack/projectHold.ts';
import { isHeldEntry, nextNewEntry, shownEntry, visibleStack } from '../state/stack/stack.ts';
import type { CardTab, WindowFacts } from './windowFacts.ts';

type Refusal = string | undefined;
/**
 * A reason gets both the store's state and the window's facts, and takes from them what it needs.
 * Undefined means no objection, which is what lets reasons be chained with `??`.
 */
type Reason = (state: ShellState, facts: WindowFacts) => Refusal;

/** Why a command can't run now, as a short sentence; undefined where it can. */
export function commandRefusal(id: AnyCommandId, state: ShellState, facts: WindowFacts): Refusal {
  // The program runs these itself, whatever the page is doing.
  if (id.startsWith('size.')) return undefined;
  // Several of these can hold at once, and the first that does gives the words. With both a
  // dictation key awaited and command search open, the person is told of the dictation key.
  if (state.pickingDictationKey) return refusePickingKey();
  if (state.recordingKeys) return refuseRecordingKey();
  if (state.commandSearchOpen) return id === 'commands.search' ? undefined : refuseSearchOpen();
  // An open dialog stops everything except the viewer's own commands, which go on to their entries
  // in the table.
  if (facts.dialogOpen && !isOfViewer(id, facts)) return refuseDialogOpen();
  // A command without an entry gives undefined here, which means it can run. An id that isn't one
  // of the keyboard commands is left to `panelCommand`, which is told only whether a recording
  // runs.
  return isCommandId(id) ? REASONS[id]?.(state, facts) : facts.panelCommand(id, state.recording);
}

/** The picture viewer is a dialog with commands of its own. */
function isOfViewer(id: AnyCommandId, { viewerOpen, viewerPointAt }: WindowFacts): boolean {
  // Each of the two depends on its own fact: an open viewer alone lets a picture be saved, but
  // doesn't let it be pointed at.
  return (id === 'pictures.save' && viewerOpen) || (id === 'cards.point-at' && viewerPointAt);
}

/** Why nothing can be done with the shown card. */
export function cardRefusal(state: ShellState): Refusal {
  // Settings is named first, even when there is no card behind it. The `focus` commands ask
  // `noCard` directly instead, so Settings doesn't stop them.
  return state.view === 'settings' ? refuseSettingsOpen() : noCard(state);
}

/**
 * Has to stand above `REASONS`, which reads it while the module loads. The helpers below are
 * function declarations and can be used before their place.
 */
const page: Reason = (state) =>
  cardRefusal(state) ?? (visibleStack(state).length === 1 ? refuseOnlyCard() : undefined);

/** Commands that aren't named here can always run. */
const REASONS: Readonly<Partial<Record<CommandId, Reason>>> = {
  'focus.main-message': mainMessageRefusal,
  'focus.card-reply': (state, { browserReply }) =>
    whileRecording(state) ?? noCard(state) ?? (browserReply ? undefined : noReply(state)),
  'focus.card-body': (state) => whileRecording(state) ?? noCard(state),
  'focus.card-actions': (state, { answerDoneReady }) =>
    whileRecording(state) ??
    (answerDoneReady
      ? undefined
      : (noCard(state) ?? (shownCard(state)?.actions.length ? undefined : refuseNoButtons()))),
  'regions.next': whileRecording,
  'regions.previous': whileRecording,

  'cards.next': page,
  'cards.previous': page,
  'cards.next-new': (state) => cardRefusal(state) ?? (nextNewEntry(state) ? undefined : refuseNoNewCard()),
  'cards.minimize': cardRefusal,
  'cards.maximize': cardRefusal,
  'cards.thread': (state, { browserReply }) =>
    cardRefusal(state) ??
    whileRecording(state) ??
    (browserReply ? undefined : (noReply(state) ?? noThread(state))),
  'cards.thread-new': (state, { threadJump }) =>
    cardRefusal(state) ?? (threadJump ? undefined : refuseThreadAtLatest()),
  'cards.next-revision': (state) =>
    cardRefusal(state) ??
    whileRecording(state) ??
    (threadOf(state).some(({ revision }) => revision?.targets.length)
      ? undefined
      : refuseThisCardHasNoChangeLinks()),
  'cards.point-at': (state, { viewerPointAt, browserPointAt }) => {
    // Asked before anything about cards: pointing in the viewer has to work with Settings open or
    // no card shown, which `cardRefusal` would turn down.
    if (viewerPointAt) return undefined;
    const refusal = cardRefusal(state);
    // Either there is a refusal already, which is passed on, or something other than the browser
    // is shown, and then pointing needs a card that takes replies.
    if (refusal !== undefined || !isBrowserShown(state)) return refusal ?? noReply(state);
    return browserPointAt ? undefined : refuseNoPageToPointAt();
  },
  'cards.decline': choice(({ declines }) => declines === true, 0),
  'choices.recommended': choice(isChoice, 0),
  'choices.second': choice(isChoice, 1),
  'choices.third': choice(isChoice, 2),
  'choices.fourth': choice(isChoice, 3),
  'questions.next': noQuestions,
  'questions.previous': noQuestions,
  'find.open': cardRefusal,
  'find.next': cardRefusal,
  'find.previous': cardRefusal,
  'pictures.save': (_, { viewerOpen }) => (viewerOpen ? undefined : refuseNoPictureOpen()),

  'cards.show-info': tab('info'),
  'cards.show-crewmate': tab('crewmate'),
  'cards.show-browser': tab('browser'),
  'cards.show-activity': tab('activity'),
  'cards.show-cards': tab('cards'),
  'tabs.next': noOtherTab,
  'tabs.previous': noOtherTab,
  'tasks.close-done': (state, { closeDoneReady }) =>
    noTask(state) ?? (closeDoneReady ? undefined : refuseNothingToClose()),
  'tasks.edit-tags': noTask,
  'tasks.move': noTask,

  'computers.previous': computers(({ page }) => page === 0, refuseFirstComputers, refuseFirstProjects),
  'computers.next': computers(
    ({ page, pages }) => page >= pages - 1,
    refuseLastComputers,
    refuseLastProjects,
  ),
  'projects.focus': ({ board }) => (shownProjects(board).length > 1 ? undefined : refuseOnlyProject()),
  'projects.show-all': (state) => (focusedProject(state) ? undefined : refuseEveryProjectShown()),

  'settings.open': ({ view }) => (view === 'settings' ? refuseSettingsShown() : undefined),
  'settings.secrets': noSecrets,
  'feedback.send': mainMessageRefusal,
  'cards.own-window': mainMessageRefusal,
  'secrets.move-in': (state, facts) => noSecrets(state, facts) ?? mainMessageRefusal(state),
  'devices.try-again': ({ thisMac }) =>
    isView(thisMac) ? refuseDevicesElsewhere({ computer: thisMac.name }) : undefined,
  'usage.unit': olderThere,
  'allowance.recheck': olderThere,
  'whats-new.show': ({ releaseNotes }) =>
    releaseNotes?.notes.length ? undefined : refuseNoReleaseNotesYet(),
  'updates.home': ({ thisMac }) =>
    isView(thisMac) && thisMac.homeUpdates ? undefined : refuseNoUpdateIsAvailable(),
  'updates.show': (_, { updateAvailable }) => (updateAvailable ? undefined : refuseNoUpdateIsAvailable()),
  'updates.later': (_, { updateAvailable }) => (updateAvailable ? undefined : refuseNoUpdateIsAvailable()),
  'browser.control': ({ thisMac }) =>
    isView(thisMac) && changesOff(thisMac) ? changesOffWords(thisMac) : undefined,
};

function whileRecording({ recording }: ShellState): Refusal {
  return recording ? refuseRecording() : undefined;
}

/**
 * A held entry, such as a task's browser or record, counts as shown here, though `shownCard` gives
 * undefined for it.
 */
function noCard(state: ShellState): Refusal {
  return shownEntry(state) ? undefined : refuseNoCardShown();
}

/**
 * Also refuses where a held entry is shown. Callers that accept a reply to the browser therefore
 * look at `browserReply` before they ask this.
 */
function noReply(state: ShellState): Refusal {
  const card = shownCard(state);
  return card && cardTakesReplies(card) ? undefined : refuseNoReply();
}

/**
 * Messages and reply notes count together, so a single note without a message already makes a
 * thread. `cards.thread` asks `noReply` first, so a card is there by the time this runs.
 */
function noThread(state: ShellState): Refusal {
  const notes = state.replyNotes[shownCard(state)?.id ?? ''] ?? [];
  return threadOf(state).length + notes.length === 0 ? refuseNoThread() : undefined;
}

function noQuestions(state: ShellState): Refusal {
  const reading = state.cardAnswers[shownCard(state)?.id ?? ''];
  // The reading is looked up beforehand, but `cardRefusal` still speaks first. A card without a
  // reading and one whose `of` is 0 are refused alike.
  return cardRefusal(state) ?? (reading?.of ? undefined : refuseNoQuestions());
}

function noTask(state: ShellState): Refusal {
  const entry = shownEntry(state);
  // Undefined both where nothing is shown and where the entry has no task. `cardRefusal` comes
  // first below, so the former is told as a missing card.
  const task = entry && (isHeldEntry(entry) ? taskOfEntry(entry) : entry.taskId);
  return cardRefusal(state) ?? (task === undefined ? refuseNoTask() : undefined);
}

/**
 * Tells two cases apart: no tabs at all, and a single tab with nothing to go to. `offered:
 * ['info']` is the second.
 */
function noOtherTab(state: ShellState, { tabs }: WindowFacts): Refusal {
  if (!tabs) return cardRefusal(state) ?? refuseNoTabs();
  return cardRefusal(state) ?? (tabs.offered.length > 1 ? undefined : refuseNoOtherTab());
}

/**
 * Refuses only on a view whose home needs an update first. On the home itself these commands have
 * no objection from here.
 */
function olderThere({ thisMac }: ShellState): Refusal {
  return isView(thisMac) && thisMac.needsUpdateThere
    ? refuseUpdateThere({ computer: thisMac.name })
    : undefined;
}

/**
 * Makes the reason for one tab. With `offered: ['info']` and `shown: 'info'`, wanting `info` gives
 * that it is already shown, and wanting `browser` that there is no such tab.
 */
function tab(wanted: CardTab): Reason {
  return (state, { tabs }) => {
    const refusal = cardRefusal(state);
    if (refusal !== undefined || !tabs) return refusal ?? refuseNoTabs();
    if (!tabs.offered.includes(wanted)) return refuseNoSuchTab();
    return tabs.shown === wanted ? refuseTabShown() : undefined;
  };
}

/**
 * `place` counts from 0 among the actions that `isMeant` keeps, not among all of them. With the
 * actions Land it and Decline, `isChoice` keeps one: place 0 is there and place 1 is refused,
 * while the decline command finds its action at place 0 of its own list.
 */
function choice(isMeant: (action: Card['actions'][number]) => boolean, place: number): Reason {
  return (state) =>
    cardRefusal(state) ??
    (shownCard(state)?.actions.filter(isMeant)[place] ? undefined : refuseNoSuchChoice());
}

/**
 * Makes the reason for one direction of paging. `isEnd` says whether the shown page is the last
 * that way, and the two sets of words are for pages of computers and pages of projects. With
 * `page` 0 of 2, going on asks whether 0 >= 1 and may run; with `page` 1 it asks whether 1 >= 1
 * and is refused.
 */
function computers(
  isEnd: (shown: NonNullable<WindowFacts['computers']>) => boolean,
  noMoreComputers: () => string,
  noMoreProjects: () => string,
): Reason {
  return (state, { computers: shown }) => {
    const byProject = shown?.byProject === true;
    // A shown entry hides the pages, so this is told before whether there is another page to go
    // to.
    if (shownEntry(state)) return byProject ? refuseCardCoversProjects() : refuseCardCoversComputers();
    // Where no computers are given, the answer is the same as at an end, in the words for
    // computers.
    if (shown && !isEnd(shown)) return undefined;
    return byProject ? noMoreProjects() : noMoreComputers();
  };
}

/**
 * An action that leaves `declines` out counts as a choice, as does one that sets it to false.
 */
function isChoice({ declines }: Card['actions'][number]): boolean {
  return !declines;
}

function isBrowserShown(state: ShellState): boolean {
  const entry = shownEntry(state);
  // Other held entries, such as a task's record, are shown too but fail the last test.
  return entry !== undefined && isHeldEntry(entry) && entry.held === 'browser';
}

/** The shown entry, where it is one of the home's cards. */
function shownCard(state: ShellState): Card | undefined {
  const entry = shownEntry(state);
  return entry && !isHeldEntry(entry) ? entry : undefined;
}

function threadOf(state: ShellState) {
  // Gives an empty list where no thread is kept, so callers can use `length` and `some` without a
  // check of their own.
  return state.threads[shownCard(state)?.id ?? ''] ?? [];
}

function noSecrets({ thisMac }: ShellState, { secretsMissing }: WindowFacts): string | undefined {
  // Asked before `secretsMissing`: on a view the person is sent to the home by name, whatever that
  // fact says.
  if (isView(thisMac)) return refuseSecretsElsewhere({ computer: thisMac.name });
  return secretsMissing ? refuseNoSecrets() : undefined;
}
