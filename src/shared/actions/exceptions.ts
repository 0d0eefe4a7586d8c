import type {
  ChangingChannel,
  CoreInvokeChannel,
  HostInvokeChannel,
  InvokeChannel,
  WorkInvokeChannel,
} from '../ipc.ts';
import type { CoveredChannel } from './catalog.ts';
import type { Excuse } from './inventory.ts';

/** What computers that run work ask is the crew's own, and nobody's to ask for in words. */
type Uncovered = Exclude<ChangingChannel, CoveredChannel | WorkInvokeChannel>;

/**
 * Requests to the core that change something and are no line of the catalog. One that has neither does not compile, nor
 * does an excuse that is no longer needed.
 */
export const ACTION_EXCEPTIONS = {
  'amx:converse': ['conversation', 'The captain talks with the steerwright here.'],
  'amx:conversation:take-back': ['conversation', 'Only who said something can take it back.'],
  'amx:automation:notes:set': ['own-screen', 'The captain reads the notes beside the runs that wrote them.'],
  'amx:task:run': ['work', 'The steerwright starts, holds and drops tasks with its task tools.'],
  'amx:task:pin': ['work', 'The steerwright pins tasks with its task tools.'],
  'amx:task:steer': ['conversation', 'The captain talks with a crewmate here.'],
  'amx:task:interrupt': ['work', 'The steerwright stops crewmates with its own tool.'],
  'amx:cards:act': ['conversation', 'A card asks the captain; its author reads the answer.'],
  'amx:cards:reply': ['conversation', 'A card asks the captain; its author reads the answer.'],
  'amx:cards:draft': ['conversation', "An answer that the captain is still writing is nobody else's."],
  'amx:cards:close': ['conversation', 'The steerwright takes down its own cards with its card tools.'],
  'amx:cards:note-done': ['conversation', 'The captain says that a note was read.'],
  'amx:cards:minimize': ['window-state', 'It clears the stage and decides nothing.'],
  'amx:cards:seen': ['window-state', 'It records what stood on the screen.'],
  'amx:cards:seen-update': ['window-state', 'It records what stood on the screen.'],
  'amx:tasks:opened': ['window-state', 'It records what stood on the screen.'],
  'amx:cards:show': ['conversation', 'The steerwright brings a card forward with its card tools.'],
  'amx:cards:show-past': ['conversation', 'The steerwright brings a card forward with its card tools.'],
  'amx:app:note-crew-word': ['window-state', 'It records which words of the crew the stage has taught.'],
  'amx:own-window:here': ['machinery', 'The window says by itself that it is there.'],
  'amx:own-window:focused': ['machinery', 'The window says by itself whether it has the focus.'],
  'amx:own-window:answer': ['step-of-another', 'It answers what the core asked of the window.'],
  'amx:window:answer': ['step-of-another', 'It answers what the core asked of the window.'],
  'amx:accounts:add': ['credential', 'The person signs in.'],
  'amx:accounts:sign-in': ['credential', 'The person signs in.'],
  'amx:accounts:custom:prepare': ['credential', 'A connection holds a key.'],
  'amx:accounts:custom:models': ['step-of-another', 'The form fills itself with what the server lists.'],
  'amx:accounts:custom:check': ['step-of-another', 'A connection is checked before it is saved.'],
  'amx:accounts:custom:save': ['credential', 'A connection holds a key.'],
  'amx:accounts:custom:recheck': ['credential', "It sends the person's key."],
  'amx:projects:tag-check': ['own-screen', 'The captain sees there how many questions it takes.'],
  'amx:plugins:ask': ['conversation', 'The captain asks the steerwright itself.'],
  'amx:plugins:settings:change': ['step-of-another', 'It carries out the line that the panel names.'],
  'amx:plugins:db': ['machinery', 'A panel keeps what it needs for itself.'],
  'amx:plugins:invoke': ['machinery', 'A panel asks its own server module.'],
  'amx:plugins:mounts': ['machinery', 'The window says by itself how its panels stand.'],
  'amx:decisions:key:set': ['credential', 'It takes a key of the person.'],
  'amx:decisions:key:remove': ['credential', 'It drops a key of the person.'],
  'amx:forges:sign-in': ['credential', 'The person signs in.'],
  'amx:auth:prompt-reply': ['credential', "It answers a sign-in's question, which can ask for a key."],
  'amx:auth:return': ['step-of-another', 'It hands on what a provider answered.'],
  'amx:auth:stop': ['step-of-another', 'It ends a sign-in that the person began.'],
  'amx:secrets:put': ['credential', 'The captain types a secret.'],
  'amx:secrets:keep': ['credential', 'The captain types a secret.'],
  'amx:secrets:bring': ['credential', 'The captain ticks what is brought.'],
  'amx:secrets:decide': ['credential', 'The captain approves what a secret is used for.'],
  'amx:secrets:enroll': ['credential', 'It offers a key that approves uses of secrets.'],
  'amx:settings:key-reminders:answer': ['step-of-another', 'It answers what the core asked of the window.'],
  'amx:settings:keys:set': ['own-screen', 'Keys are recorded by pressing them.'],
  'amx:settings:local-orchestrator:set': ['machinery', 'Only a run from source has it.'],
} as const satisfies Readonly<Record<Extract<Uncovered, CoreInvokeChannel>, Excuse>>;

/** The same for requests that the window's own program answers. */
export const HOST_ACTION_EXCEPTIONS = {
  'amx:cards:save-file': ['own-screen', "It saves to the person's own downloads."],
  'amx:cards:save-files': ['own-screen', "It saves to the person's own downloads."],
  'amx:cards:save-picture': ['own-screen', "It saves to the person's own downloads."],
  'amx:devices:join': ['credential', 'It takes a link that is as good as a sign-in.'],
  'amx:devices:leave': ['own-screen', 'The window that would be asked is the one that leaves.'],
  'amx:frames:mount': ['machinery', 'The page asks for the frames that it draws.'],
  'amx:frames:unmount': ['machinery', 'The page lets go of the frames that it drew.'],
  'amx:app:start-here': ['own-screen', 'The steerwright that would be asked does not run yet.'],
  'amx:app:restart-command': ['own-screen', 'It starts the steerwright itself anew.'],
  'amx:app:quit': ['own-screen', 'It ends the steerwright itself.'],
} as const satisfies Readonly<Record<Extract<Uncovered, HostInvokeChannel>, Excuse>>;

/** Parts of a request that no line claims, by channel. */
export const ACTION_FIELD_EXCEPTIONS = {
  'amx:settings:appearance:set': {
    ownColorThemes: ['own-screen', 'Colours are chosen by looking at them.'],
    crewGrouping: ['step-of-another', 'It has a request, and a line, of its own.'],
  },
  'amx:secrets:action': {
    'kind=forget': ['credential', 'The captain gives up a secret by their own hand.'],
    ref: ['credential', 'It names the secret that the captain acts on.'],
    'kind=answer': ['step-of-another', 'It answers what the page asked once more.'],
    pass: ['step-of-another', 'It belongs to that answer.'],
    'kind=review-use': ['own-screen', 'It brings a card forward.'],
    request: ['own-screen', 'It names the use whose card comes forward.'],
    'kind=save-rules': ['credential', 'The captain confirms each change to what they decided.'],
    rules: ['credential', 'It is what is left of those decisions.'],
    'kind=delete-history': ['erasure', 'It takes away what tells who got which secret.'],
    'kind=ask-phone': ['credential', 'It lets a device approve uses.'],
    'kind=cancel-phone': ['credential', 'It takes that back.'],
    paired: ['credential', 'It names the device.'],
    'kind=forget-device': ['credential', 'The captain confirms that a device approves no more.'],
    device: ['credential', 'It names the device.'],
    'kind=backup-recovery': ['credential', 'It lets every value out into files.'],
    'kind=restore-recovery': ['credential', 'It replaces every secret.'],
    'kind=unlock': ['credential', 'The person opens their keyring.'],
    'kind=copy': ['credential', 'It copies a value.'],
    version: ['credential', 'It says which value.'],
    revision: ['credential', 'It says which value.'],
  },
  'amx:settings:layout:set': {
    focusedProjectId: ['window-state', 'It is where the captain looks.'],
  },
} as const satisfies Readonly<Partial<Record<InvokeChannel, Readonly<Record<string, Excuse>>>>>;
