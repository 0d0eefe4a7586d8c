/*
 * Describes the app's own keyboard commands in one table, and gives the types and small tests
 * through which other code reads it. A row ties an id to a label, search words, a risk, a scope
 * and whether a held key repeats it; commandEntry fills in the usual values, so a row states only
 * what differs. The id types are taken from the table's own keys, so a new row needs no second
 * list. Commands of panels are not in the table: panelCommandId builds their ids, and isCommandId
 * tells the two kinds apart before anything is looked up. Neither the keys nor the work of a
 * command is held here.
 */
import { fieldNames } from '../common/fieldNames.ts';
import {
  commandAllowanceRecheck,
  commandAllowanceRecheckWords,
  commandAmbientChoose,
  commandAmbientChooseWords,
  commandAmbientPlay,
  commandAmbientPlayWords,
  commandAutomationPauseAll,
  commandAutomationPauseAllWords,
  commandBrowserControl,
  commandBrowserPage,
  commandCardsBack,
  commandCardsDecline,
  commandCardsDeclineWords,
  commandCardsDone,
  commandCardsMaximize,
  commandCardsMaximizeWords,
  commandCardsMinimize,
  commandCardsMinimizeWords,
  commandCardsNext,
  commandCardsNextNew,
  commandCardsNextNewWords,
  commandCardsNextRevision,
  commandCardsNextWords,
  commandCardsOwnWindow,
  commandCardsOwnWindowWords,
  commandCardsPointAt,
  commandCardsPointAtWords,
  commandCardsPrevious,
  commandCardsPreviousWords,
  commandCardsShowActivity,
  commandCardsShowBrowser,
  commandCardsShowCards,
  commandCardsShowCrewmate,
  commandCardsShowInfo,
  commandCardsSound,
  commandCardsThread,
  commandCardsThreadNew,
  commandCardsThreadNewWords,
  commandCardsThreadWords,
  commandChoicesFourth,
  commandChoicesRecommended,
  commandChoicesSecond,
  commandChoicesThird,
  commandCommandsSearch,
  commandCommandsSearchWords,
  commandComputersNext,
  commandComputersNextWords,
  commandComputersPrevious,
  commandComputersPreviousWords,
  commandDevicesTryAgain,
  commandDevicesTryAgainWords,
  commandFeedbackSend,
  commandFeedbackSendWords,
  commandFindNext,
  commandFindOpen,
  commandFindOpenWords,
  commandFindPrevious,
  commandFocusCardActions,
  commandFocusCardBody,
  commandFocusCardReply,
  commandFocusCardReplyWords,
  commandFocusMainMessage,
  commandFocusMainMessageWords,
  commandMessageDeleteToLineEnd,
  commandMessageDeleteToLineStart,
  commandMessageDeleteWordBefore,
  commandMessagePutBack,
  commandMessageRecall,
  commandMessageTakeBack,
  commandMessageTakeBackWords,
  commandMoveCancel,
  commandMoveDown,
  commandMoveEnd,
  commandMoveLeft,
  commandMovePageDown,
  commandMovePageUp,
  commandMoveRight,
  commandMoveStart,
  commandMoveUp,
  commandPicturesSave,
  commandPicturesSaveWords,
  commandProjectsFocus,
  commandProjectsFocusWords,
  commandProjectsShowAll,
  commandQuestionsNext,
  commandQuestionsPrevious,
  commandRegionsDown,
  commandRegionsLeft,
  commandRegionsNext,
  commandRegionsPrevious,
  commandRegionsRight,
  commandRegionsUp,
  commandRunbooksFolder,
  commandSecretsMoveIn,
  commandSettingsAutomation,
  commandSettingsAutomationWords,
  commandSettingsIntegrations,
  commandSettingsIntegrationsWords,
  commandSettingsKeyboard,
  commandSettingsKeyboardWords,
  commandSettingsOpen,
  commandSettingsOpenWords,
  commandSettingsPanels,
  commandSettingsPanelsWords,
  commandSettingsRunbooks,
  commandSettingsSecrets,
  commandSettingsSecretsWords,
  commandSettingsUsage,
  commandSettingsUsageWords,
  commandSizeLarger,
  commandSizeLargerWords,
  commandSizeReset,
  commandSizeResetWords,
  commandSizeSmaller,
  commandSizeSmallerWords,
  commandSteerwrightReply,
  commandSteerwrightReplyWords,
  commandTabsNext,
  commandTabsPrevious,
  commandTasksCloseDone,
  commandTasksEditTags,
  commandTasksMove,
  commandUpdatesCheck,
  commandUpdatesCheckWords,
  commandUpdatesHome,
  commandUpdatesLater,
  commandUpdatesShow,
  commandUpdatesShowWords,
  commandUsageUnit,
  commandUsageUnitWords,
  commandWhatsNewShow,
  commandWhatsNewShowWords,
} from '../i18n/messages.ts';

/** What running a command does: a held key never repeats one that goes somewhere or closes something. */
export type CommandRisk = 'navigate' | 'close' | 'edit' | 'answer' | 'change' | 'play';
/** Where a command's keys work: anywhere in the window, in a message field, or in the main message alone. */
export type CommandScope = 'window' | 'message-field' | 'main-message';

/**
 * What is known of a command apart from its keys. The three fields risk, scope and repeat are
 * independent of each other, and none is worked out from another, so a new command has to have
 * each of them considered.
 */
export interface KeyboardCommand {
  /**
   * A function and not a text, so the words are fetched when they are shown and not when this
   * module loads. Call it each time: the message about a key that is taken does so with the label
   * of the command that has it.
   */
  readonly label: () => string;
  /** More words that people search the command by, with commas between them. */
  readonly otherWords?: () => string;
  /**
   * Has no default in commandEntry, so each row must name one. It doesn't decide repeating:
   * message.recall and message.delete-word-before are both 'edit', yet only the second repeats,
   * and move.left is 'navigate' and repeats.
   */
  readonly risk: CommandRisk;
  /**
   * True only for the four directions, the two page moves, and deleting a word or back to the
   * line's start. Deleting to the line's end runs once per press, as do move.start and move.end,
   * where a second run would find nothing further to move to.
   */
  readonly scope: CommandScope;
  /** Whether a held key runs it again and again. */
  readonly repeat: boolean;
}

/**
 * Builds one row. Label and risk are required because no value would suit all commands; the rest
 * is optional, and Pick limits it to the three fields that may be left out, so a misspelt field is
 * a type error.
 */
function commandEntry(
  label: () => string,
  risk: CommandRisk,
  rest: Partial<Pick<KeyboardCommand, 'otherWords' | 'scope' | 'repeat'>> = {},
): KeyboardCommand {
  // The spread stands last so that a row's own values replace the defaults. With { scope:
  // 'message-field' } the result has that scope and still repeat: false; with nothing given, the
  // command works in the whole window and runs once per press.
  return { label, risk, scope: 'window', repeat: false, ...rest };
}

/**
 * The ids are more than labels, so rename one with care. The part before the dot is read
 * elsewhere: `size.` ids make up SizeCommandId, and `move.` ids are what isMoveCommand answers to,
 * so a new row with either prefix joins that group by its name alone. The rules for bindings also
 * name several ids as the commands that may take a key with a job of its own. satisfies checks the
 * shape of each row while the exact ids stay known to the compiler.
 */
const COMMANDS = {
  'commands.search': commandEntry(commandCommandsSearch, 'navigate', {
    otherWords: commandCommandsSearchWords,
  }),
  'settings.open': commandEntry(commandSettingsOpen, 'navigate', { otherWords: commandSettingsOpenWords }),
  'settings.keyboard': commandEntry(commandSettingsKeyboard, 'navigate', {
    otherWords: commandSettingsKeyboardWords,
  }),
  'settings.secrets': commandEntry(commandSettingsSecrets, 'navigate', {
    otherWords: commandSettingsSecretsWords,
  }),
  'settings.integrations': commandEntry(commandSettingsIntegrations, 'navigate', {
    otherWords: commandSettingsIntegrationsWords,
  }),
  'settings.usage': commandEntry(commandSettingsUsage, 'navigate', { otherWords: commandSettingsUsageWords }),
  'settings.panels': commandEntry(commandSettingsPanels, 'navigate', {
    otherWords: commandSettingsPanelsWords,
  }),
  'settings.automation': commandEntry(commandSettingsAutomation, 'navigate', {
    otherWords: commandSettingsAutomationWords,
  }),
  'settings.runbooks': commandEntry(commandSettingsRunbooks, 'navigate'),
  'runbooks.folder': commandEntry(commandRunbooksFolder, 'navigate'),
  'cards.next': commandEntry(commandCardsNext, 'navigate', { otherWords: commandCardsNextWords }),
  'cards.previous': commandEntry(commandCardsPrevious, 'navigate', { otherWords: commandCardsPreviousWords }),
  'cards.next-new': commandEntry(commandCardsNextNew, 'navigate', { otherWords: commandCardsNextNewWords }),
  'cards.maximize': commandEntry(commandCardsMaximize, 'navigate', { otherWords: commandCardsMaximizeWords }),
  'cards.minimize': commandEntry(commandCardsMinimize, 'close', { otherWords: commandCardsMinimizeWords }),
  'cards.thread': commandEntry(commandCardsThread, 'navigate', { otherWords: commandCardsThreadWords }),
  'cards.thread-new': commandEntry(commandCardsThreadNew, 'navigate', {
    otherWords: commandCardsThreadNewWords,
  }),
  'cards.show-info': commandEntry(commandCardsShowInfo, 'navigate'),
  'cards.show-crewmate': commandEntry(commandCardsShowCrewmate, 'navigate'),
  'cards.show-activity': commandEntry(commandCardsShowActivity, 'navigate'),
  'cards.show-cards': commandEntry(commandCardsShowCards, 'navigate'),
  'cards.show-browser': commandEntry(commandCardsShowBrowser, 'navigate'),
  'cards.back': commandEntry(commandCardsBack, 'navigate'),
  'tabs.next': commandEntry(commandTabsNext, 'navigate'),
  'tabs.previous': commandEntry(commandTabsPrevious, 'navigate'),
  'questions.next': commandEntry(commandQuestionsNext, 'navigate'),
  'questions.previous': commandEntry(commandQuestionsPrevious, 'navigate'),
  'choices.recommended': commandEntry(commandChoicesRecommended, 'answer'),
  'choices.second': commandEntry(commandChoicesSecond, 'answer'),
  'choices.third': commandEntry(commandChoicesThird, 'answer'),
  'choices.fourth': commandEntry(commandChoicesFourth, 'answer'),
  'cards.decline': commandEntry(commandCardsDecline, 'answer', { otherWords: commandCardsDeclineWords }),
  'cards.done': commandEntry(commandCardsDone, 'answer'),
  'cards.next-revision': commandEntry(commandCardsNextRevision, 'navigate'),
  'cards.point-at': commandEntry(commandCardsPointAt, 'navigate', { otherWords: commandCardsPointAtWords }),
  'cards.own-window': commandEntry(commandCardsOwnWindow, 'navigate', {
    otherWords: commandCardsOwnWindowWords,
  }),
  'cards.sound': commandEntry(commandCardsSound, 'play'),
  'find.open': commandEntry(commandFindOpen, 'navigate', { otherWords: commandFindOpenWords }),
  'find.next': commandEntry(commandFindNext, 'navigate'),
  'find.previous': commandEntry(commandFindPrevious, 'navigate'),
  'pictures.save': commandEntry(commandPicturesSave, 'change', { otherWords: commandPicturesSaveWords }),
  'focus.card-actions': commandEntry(commandFocusCardActions, 'navigate'),
  'focus.card-body': commandEntry(commandFocusCardBody, 'navigate'),
  'focus.card-reply': commandEntry(commandFocusCardReply, 'navigate', {
    otherWords: commandFocusCardReplyWords,
  }),
  'focus.main-message': commandEntry(commandFocusMainMessage, 'navigate', {
    otherWords: commandFocusMainMessageWords,
  }),
  'message.recall': commandEntry(commandMessageRecall, 'edit', { scope: 'main-message' }),
  'message.take-back': commandEntry(commandMessageTakeBack, 'change', {
    otherWords: commandMessageTakeBackWords,
  }),
  'message.delete-to-line-start': commandEntry(commandMessageDeleteToLineStart, 'edit', {
    scope: 'message-field',
    repeat: true,
  }),
  'message.delete-to-line-end': commandEntry(commandMessageDeleteToLineEnd, 'edit', {
    scope: 'message-field',
  }),
  'message.delete-word-before': commandEntry(commandMessageDeleteWordBefore, 'edit', {
    scope: 'message-field',
    repeat: true,
  }),
  'message.put-back': commandEntry(commandMessagePutBack, 'edit', { scope: 'message-field' }),
  'move.left': commandEntry(commandMoveLeft, 'navigate', { repeat: true }),
  'move.down': commandEntry(commandMoveDown, 'navigate', { repeat: true }),
  'move.up': commandEntry(commandMoveUp, 'navigate', { repeat: true }),
  'move.right': commandEntry(commandMoveRight, 'navigate', { repeat: true }),
  'move.page-up': commandEntry(commandMovePageUp, 'navigate', { repeat: true }),
  'move.page-down': commandEntry(commandMovePageDown, 'navigate', { repeat: true }),
  'move.start': commandEntry(commandMoveStart, 'navigate'),
  'move.end': commandEntry(commandMoveEnd, 'navigate'),
  'move.cancel': commandEntry(commandMoveCancel, 'close'),
  'regions.next': commandEntry(commandRegionsNext, 'navigate'),
  'regions.previous': commandEntry(commandRegionsPrevious, 'navigate'),
  'regions.up': commandEntry(commandRegionsUp, 'navigate'),
  'regions.down': commandEntry(commandRegionsDown, 'navigate'),
  'regions.left': commandEntry(commandRegionsLeft, 'navigate'),
  'regions.right': commandEntry(commandRegionsRight, 'navigate'),
  'size.larger': commandEntry(commandSizeLarger, 'change', {
    otherWords: commandSizeLargerWords,
  }),
  'size.smaller': commandEntry(commandSizeSmaller, 'change', {
    otherWords: commandSizeSmallerWords,
  }),
  'size.reset': commandEntry(commandSizeReset, 'change', { otherWords: commandSizeResetWords }),
  'projects.focus': commandEntry(commandProjectsFocus, 'navigate', { otherWords: commandProjectsFocusWords }),
  'projects.show-all': commandEntry(commandProjectsShowAll, 'navigate'),
  'tasks.close-done': commandEntry(commandTasksCloseDone, 'change'),
  'tasks.edit-tags': commandEntry(commandTasksEditTags, 'navigate'),
  'tasks.move': commandEntry(commandTasksMove, 'navigate'),
  'browser.control': commandEntry(commandBrowserControl, 'change'),
  'browser.page': commandEntry(commandBrowserPage, 'navigate'),
  'computers.next': commandEntry(commandComputersNext, 'navigate', { otherWords: commandComputersNextWords }),
  'computers.previous': commandEntry(commandComputersPrevious, 'navigate', {
    otherWords: commandComputersPreviousWords,
  }),
  'devices.try-again': commandEntry(commandDevicesTryAgain, 'change', {
    otherWords: commandDevicesTryAgainWords,
  }),
  'automation.pause-all': commandEntry(commandAutomationPauseAll, 'change', {
    otherWords: commandAutomationPauseAllWords,
  }),
  'allowance.recheck': commandEntry(commandAllowanceRecheck, 'change', {
    otherWords: commandAllowanceRecheckWords,
  }),
  'usage.unit': commandEntry(commandUsageUnit, 'change', { otherWords: commandUsageUnitWords }),
  'ambient.play': commandEntry(commandAmbientPlay, 'play', { otherWords: commandAmbientPlayWords }),
  'ambient.choose': commandEntry(commandAmbientChoose, 'navigate', { otherWords: commandAmbientChooseWords }),
  'whats-new.show': commandEntry(commandWhatsNewShow, 'navigate', { otherWords: commandWhatsNewShowWords }),
  'updates.check': commandEntry(commandUpdatesCheck, 'change', { otherWords: commandUpdatesCheckWords }),
  'updates.show': commandEntry(commandUpdatesShow, 'navigate', { otherWords: commandUpdatesShowWords }),
  'updates.home': commandEntry(commandUpdatesHome, 'change'),
  'updates.later': commandEntry(commandUpdatesLater, 'change'),
  'secrets.move-in': commandEntry(commandSecretsMoveIn, 'navigate'),
  'feedback.send': commandEntry(commandFeedbackSend, 'navigate', { otherWords: commandFeedbackSendWords }),
  'steerwright.reply': commandEntry(commandSteerwrightReply, 'navigate', {
    otherWords: commandSteerwrightReplyWords,
  }),
} as const satisfies Readonly<Record<string, KeyboardCommand>>;

/**
 * Follows the table by itself: adding a row widens this union, and removing one turns each typed
 * use of its id into a compile error.
 */
export type CommandId = keyof typeof COMMANDS;
/**
 * The same object as COMMANDS under a wider type. Through it a lookup by any CommandId gives a
 * plain KeyboardCommand, so otherWords can be read on every row, including those that have none
 * and give undefined.
 */
export const KEYBOARD_COMMANDS: Readonly<Record<CommandId, KeyboardCommand>> = COMMANDS;
/**
 * Taken from the table too, so it can't fall out of step with the ids that the type allows.
 */
export const COMMAND_IDS: readonly CommandId[] = fieldNames(COMMANDS);

/** Panels' commands stand before this one wherever commands are listed. */
export const APP_PANEL_COMMANDS_BEFORE: CommandId = 'projects.focus';

/** Run by the program itself, whatever the page is doing. */
export type SizeCommandId = Extract<CommandId, `size.${string}`>;

/** A command of a panel, by the panel's id and the name that the panel gave it. */
export type PanelCommandId = `panel:${string}:${string}`;
/**
 * What code should accept when a key may belong to either kind. Narrow it with isCommandId before
 * reading KEYBOARD_COMMANDS, which has no entry for a panel's command; the binding rules do this
 * for both the scope and the label.
 */
export type AnyCommandId = CommandId | PanelCommandId;

/**
 * panelCommandId neither measures nor cuts what it joins, so a caller that must keep to this limit
 * has to check the finished id.
 */
export const PANEL_COMMAND_ID_MAX = 200;

/**
 * The panel `notes` with the name `add` gives `panel:notes:add`. The parts are joined as they
 * stand, with no escaping, so a colon inside them blurs where one ends: `a` with `b:c` and `a:b`
 * with `c` give the same id. No id in the table starts with `panel:`, so the two kinds can't be
 * confused.
 */
export function panelCommandId(panelId: string, name: string): PanelCommandId {
  return `panel:${panelId}:${name}`;
}

/**
 * Looks at the table's own keys only, so an inherited name such as "constructor" is refused. As a
 * type guard it also works the other way: where it is false for an AnyCommandId, the compiler
 * knows that the id is a panel's.
 */
export function isCommandId(id: string): id is CommandId {
  return Object.hasOwn(COMMANDS, id);
}

/** Whether a command's keys work anywhere in the window, not just in a field for messages. */
export function isWindowCommand(id: CommandId): boolean {
  // False for message.recall, message.put-back and the three that delete, as these alone set
  // another scope. message.take-back is a window command in spite of its prefix, so go by this
  // answer and not by the id. It takes ids of the table only; a panel's command must be sorted out
  // before the call.
  return KEYBOARD_COMMANDS[id].scope === 'window';
}

/** Whether a command stands for one of the keys that move through things, in the person's own keymap. */
export function isMoveCommand(id: string): boolean {
  // Tests the start of the id and not the table, so it takes any string, a panel's id included,
  // for which it is false. move.cancel counts, though its risk is 'close'; tasks.move and
  // secrets.move-in don't, because there the word is not the prefix.
  return id.startsWith('move.');
}
