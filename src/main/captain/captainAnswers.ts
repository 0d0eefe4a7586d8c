/*
 * Turns each request of the captain's command into calls on the core, the command door or the
 * inbox, and gives back the value to print. The handler that captainAnswers builds checks the
 * switch, then branches on the command, and looks up named tasks and projects first where a core
 * call needs their ids. Its calls on the core share one actor, which marks them as made through
 * the command. What the app won't do ends in a CommandRefusal whose message says why.
 */
import { CAPTAIN, type CaptainActor } from '../../core/actor.ts';
import type { Core } from '../../core/index.ts';
import type { InboxNotes } from '../../core/integrations/inbox/inboxNotes.ts';
import { INBOX_COMMAND, INBOX_ID } from '../../shared/integrations/inbox.ts';
import type { AskReply } from '../../shared/records/ask.ts';
import type { TaskView } from '../../shared/records/taskBoard.ts';
import type { TaskDetail } from '../../shared/records/taskDetail.ts';
import { CAPTAIN_COMMAND, THROUGH_THE_COMMAND } from '../../shared/records/through.ts';
import type { TaskOperation } from '../../shared/taskWords/taskMoves.ts';
import type { CaptainAsk } from './captainRequest.ts';
import { TASK_BUTTONS, type TaskButton } from './captainTerms.ts';
import type { CommandDoor } from './commandDoor.ts';
import { sayToSteerwright } from './sayToSteerwright.ts';
import { crewmateOf, holdsWords, laneOf, listTasks, recordOf } from './taskLines.ts';

/** The app doesn't do what was asked: the words say why. */
export class CommandRefusal extends Error {
  override readonly name = 'CommandRefusal';
}

/**
 * The handler itself uses neither events nor replyTo: they are here because the whole host is
 * passed on to sayToSteerwright.
 */
export interface CaptainAnswersHost extends Pick<Core, 'dispatch' | 'events'> {
  readonly door: Pick<CommandDoor, 'cursor' | 'watch'>;
  readonly inbox: Pick<InboxNotes, 'note' | 'receipts'>;
  /** Whether the captain lets the command reach the app. */
  readonly isOn: () => boolean;
  /** Has the rules that listen to a service look at once. */
  readonly lookNow: (integration: string) => Promise<void>;
  readonly replyTo: (askId: string) => AskReply | null;
}

/** What the command prints after a button was pressed. */
const TASK_DONE: Readonly<Record<TaskButton, string>> = {
  start: 'started',
  stop: 'stopped',
  continue: 'continued',
  drop: 'dropped',
  queue: 'queued',
  unqueue: 'unqueued',
};
/**
 * Still the captain, but marked, so that records can tell what came through the command from what
 * was done in a window.
 */
const ACTOR: CaptainActor = { ...CAPTAIN, through: THROUGH_THE_COMMAND };
const OFF = `${CAPTAIN_COMMAND} is off in Settings → Integrations. Only the person who uses Ambrovex can turn it on there.`;
const ALLOWANCE = {
  allowed: [
    'read, start, stop, continue, queue and drop tasks',
    "speak with the steerwright and with tasks' crewmates in the captain's name",
    'watch what changes, and leave notes in the inbox',
  ],
  notes: 'Saved notes stay only while notes are kept: for a month, and until the inbox is removed.',
};

/** Answers the captain's command with what it prints. It may do what a window may, and is never told more than one. */
export function captainAnswers(host: CaptainAnswersHost) {
  const { door, inbox, isOn, lookNow } = host;
  const request: Core['dispatch'] = (channel, args) => host.dispatch(channel, args, ACTOR);
  // Reads the switch anew at each call, because a watch can outlast a change of it.
  const checkSwitch = () => {
    if (!isOn()) throw new CommandRefusal(OFF);
  };

  // The signal reaches only the two commands that may wait, say and watch.
  return async (ask: CaptainAsk, signal: AbortSignal): Promise<unknown> => {
    checkSwitch();
    switch (ask.command) {
      case 'task-list': {
        const { tasks, projects } = await request('amx:tasks:board', []);
        // An unknown project refuses the command here, where filtering by it would just print an
        // empty list.
        const project = ask.project === undefined ? undefined : await projectNamed(ask.project);
        const listed = tasks.filter(
          (task) =>
            isListed(task) &&
            (ask.lane === undefined || laneOf(task) === ask.lane) &&
            (project === undefined || task.projectId === project),
        );
        return listTasks(listed, projects, ask);
      }
      case 'task-search': {
        const { tasks, projects } = await request('amx:tasks:board', []);
        const older = await request('amx:tasks:search', [ask.words]);
        // A task can be both on the board and among the search results. The Map below keeps one
        // entry per id, in the place where the id came first but with the record that came last:
        // board A, B and results B, C give A, B, C, with B as the search returned it.
        const found = [...tasks.filter((task) => holdsWords(task, ask.words)), ...older];
        return listTasks([...new Map(found.map((task) => [task.id, task])).values()], projects, ask);
      }
      case 'task-show': {
        const task = await taskNamed(ask.task);
        return recordOf(task, (await request('amx:tasks:board', [])).projects, ask.full);
      }
      case 'task-crewmate':
        return crewmateOf(await taskNamed(ask.task), ask.full);
      case 'task-steer': {
        const { id, key } = await taskNamed(ask.task);
        const { text } = accepted(await request('amx:task:steer', [id, ask.words]));
        // An answer without text prints true, so the field is there either way.
        return { task: key, steered: text ?? true };
      }
      case 'task-interrupt': {
        const { id, key, activity } = await taskNamed(ask.task);
        // The app takes an interrupt at any time, and where nothing runs it ends nothing.
        if (activity !== 'starting' && activity !== 'running') {
          throw new CommandRefusal(`No crewmate works on ${key} now, so there is nothing to interrupt.`);
        }
        accepted(await request('amx:task:interrupt', [id]));
        return { task: key, done: 'interrupted' };
      }
      case 'task-press':
        return press(await taskNamed(ask.task), ask.button);
      case 'say': {
        // The names are taken out of the ask and go back in as ids: task becomes taskId, while
        // project keeps its field name but then holds the id.
        const { task, project, ...others } = ask;
        const place = {
          ...(task !== undefined && { taskId: (await taskNamed(task)).id }),
          ...(project !== undefined && { project: await projectNamed(project) }),
        };
        return sayToSteerwright({ ...host, request }, { ...others, ...place }, signal);
      }
      case 'allowance':
        return ALLOWANCE;
      case 'watch': {
        // Without a cursor the watch begins at the door's present one, so it doesn't bring up what
        // came before the command.
        const watched = await door.watch(ask.after ?? door.cursor, signal);
        // The wait may have been long. If the switch went off meanwhile, what was gathered is
        // refused instead of handed out.
        checkSwitch();
        const next = `${CAPTAIN_COMMAND} watch --after ${watched.cursor} waits for what comes next`;
        return { ...watched, next };
      }
      case 'note': {
        const receipt = inbox.note(ask);
        // Not awaited, so the receipt is printed without waiting for the rules to finish looking.
        void lookNow(INBOX_ID);
        // The hint starts one below this note's own number, so that reading on from there includes
        // it: note 8 prints --after 7.
        return { ...receipt, receipts: `${INBOX_COMMAND}s --after ${receipt.number - 1}` };
      }
      case 'receipts':
        return { receipts: inbox.receipts(ask.after ?? 0) };
    }
  };

  // The reference goes to the core unchanged, which decides what names a task. Callers can count
  // on a task, since finding none throws.
  async function taskNamed(reference: string): Promise<TaskDetail> {
    const task = await request('amx:tasks:detail', [reference]);
    if (!task) throw new CommandRefusal(`There is no task ${JSON.stringify(reference)}.`);
    return task;
  }

  // Looks for an exact id or a key in any case first, and for a project's name only when no
  // project matches that way. So "sea" finds the project with the key SEA even if another one
  // called Sea is listed before it. Where two share a name, the first listed is taken.
  async function projectNamed(name: string): Promise<string> {
    const { projects } = await request('amx:tasks:board', []);
    const wanted = name.toLowerCase();
    const found =
      projects.find(({ id, key }) => id === name || key.toLowerCase() === wanted) ??
      projects.find((project) => project.name.toLowerCase() === wanted);
    if (found) return found.id;
    const known = projects.map(({ key }) => key).join(', ');
    throw new CommandRefusal(
      `There is no project ${JSON.stringify(name)}. Projects: ${known || 'none yet'}.`,
    );
  }

  // The button is looked up twice: for the operation that the core runs, and for the word to
  // print, which is reached only once the core has accepted.
  async function press({ id, key }: TaskDetail, button: TaskButton) {
    const operation: TaskOperation = TASK_BUTTONS[button];
    accepted(await request('amx:task:run', [id, operation]));
    return { task: key, done: TASK_DONE[button] };
  }
}

/** What the steerwright settled by itself is no work that anybody looks for. */
function isListed(task: TaskView): boolean {
  // Work is listed in every lane, a question in none, and any other kind until its lane is done.
  return task.kind === 'work' || (task.kind !== 'question' && laneOf(task) !== 'done');
}

/**
 * Hands an accepted answer back as it is, so that a call can be checked and read in one
 * expression. A refused one throws, with the app's own words where it gave some.
 */
function accepted<Answer extends { readonly ok: boolean; readonly text?: string | undefined }>(
  answer: Answer,
): Answer {
  if (!answer.ok) throw new CommandRefusal(answer.text ?? 'The app refused it.');
  return answer;
}
