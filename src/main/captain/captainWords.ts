/*
 * Turns the words of a command line into a typed request, or throws InvalidUseError before
 * anything is sent. readLine looks the first word up in COMMANDS, lets readWords sort the flags
 * that the entry declares, and hands the result to the entry's read function. The setup command
 * takes a path of its own, since it concerns the skill file and not the app. Help and usage texts
 * are built from the same table, so a new entry shows up in them by itself.
 */
import { InvalidUseError, readWords, type Words } from '../../axi/commandLine.ts';
import { INBOX_COMMAND } from '../../shared/integrations/inbox.ts';
import { CAPTAIN_COMMAND } from '../../shared/records/through.ts';
import type { CaptainAsk } from './captainRequest.ts';
import { SAY_SECONDS, TASK_BUTTONS, TASK_FIELDS, TASK_LANES, type TaskButton } from './captainTerms.ts';

/** What is asked of the app, or of the file of the command's skill alone. */
export type CaptainLine =
  | { readonly json: boolean; readonly ask: CaptainAsk }
  | { readonly json: boolean; readonly skill: 'write' | 'check'; readonly dir: string | undefined };

/**
 * A flag in valued takes a value, and one in switches stands alone. `json` is listed in neither,
 * because readLine adds it for each command.
 */
interface Command {
  readonly usage: string;
  readonly valued?: readonly string[];
  readonly switches?: readonly string[];
  readonly read: (words: Words) => Promise<CaptainAsk> | CaptainAsk;
}

const COMMANDS: Readonly<Record<string, Command>> = {
  task: {
    usage:
      'task [list [--lane waiting|working|queued|backlog|done] [--project <key>] | show <key> | search <words> | crewmate <key> | steer <key> <words> | interrupt <key> | start|stop|continue|drop|queue|unqueue <key>] [--limit <n>] [--fields a,b] [--full] [--json]',
    valued: ['lane', 'project', 'limit', 'fields'],
    switches: ['full'],
    read: taskAsk,
  },
  say: {
    usage:
      'say <words> [--card <id>] [--task <key>] [--project <key>] [--file <path>]... [--wait [--for <seconds>]] [--json]',
    valued: ['card', 'task', 'project', 'file', 'for'],
    switches: ['wait'],
    read: sayAsk,
  },
  watch: {
    usage: 'watch [--after <cursor>] [--json]',
    valued: ['after'],
    // `watch --after 5` becomes { command: 'watch', after: 5 }. Without the flag the key is left
    // out altogether, which the request's schema tells apart from 0.
    read: (words) => ({ ...nothingMore(words, 'watch'), ...after(words) }),
  },
  note: {
    usage: 'note <words> [--id <id>] [--source <name>] [--json]',
    valued: ['id', 'source'],
    read(words) {
      const [requestId, source] = [words.flag('id'), words.flag('source')];
      return {
        ...{ command: 'note', text: spoken(allOf(words), 'note needs its words') },
        ...(requestId !== undefined && { requestId }),
        ...(source !== undefined && { source }),
      };
    },
  },
  notes: {
    usage: 'notes [--after <number>] [--json]',
    valued: ['after'],
    // The word typed is `notes`, but the request goes out under the name `receipts`.
    read: (words) => ({ ...nothingMore(words, 'receipts'), ...after(words) }),
  },
  allowance: { usage: 'allowance [--json]', read: (words) => nothingMore(words, 'allowance') },
};
const SETUP_USAGE = 'setup [skill | --check] [--dir <skills folder>] [--json]';

export const HELP = `${CAPTAIN_COMMAND} reaches Ambrovex in your name, from any terminal.

${[...Object.values(COMMANDS).map(({ usage }) => usage), SETUP_USAGE].map((usage) => `  ${usage}`).join('\n')}

Notes left with \`${INBOX_COMMAND}\` reach automations that listen to the inbox.
It ends with 0 when it answered, 1 when it was refused or failed, and 2 when it was used in a way that can't work.
`;

/** The usage of the command that the words begin with. */
export function usageOf([word = '']: readonly string[]): string {
  if (word === 'setup') return `${CAPTAIN_COMMAND} ${SETUP_USAGE}`;
  if (Object.hasOwn(COMMANDS, word)) return `${CAPTAIN_COMMAND} ${COMMANDS[word]?.usage}`;
  // An unknown or absent first word gets the list of command names in place of one command's
  // usage.
  return `${CAPTAIN_COMMAND} [${[...Object.keys(COMMANDS), 'setup'].join(' | ')}]`;
}

/** Reads a command line; one that can never work is refused before anything is sent. */
export async function readLine([word = '', ...others]: readonly string[]): Promise<CaptainLine> {
  if (word === 'setup') return setupLine(readWords(others, ['dir'], ['check', 'json']));
  // The own-property test keeps words such as `constructor` from finding what each object
  // inherits.
  const command = Object.hasOwn(COMMANDS, word) ? COMMANDS[word] : undefined;
  if (!command) throw new InvalidUseError(`There is no command "${word}"`);
  const { valued = [], switches = [], read } = command;
  const words = readWords(others, valued, [...switches, 'json']);
  // Some read functions return a plain value and sayAsk a promise; awaiting covers both, and a
  // refusal from either rejects this call.
  return { json: words.has('json'), ask: await read(words) };
}

function setupLine(words: Words): CaptainLine {
  const [json, dir, isCheck] = [words.has('json'), words.flag('dir'), words.has('check')];
  const named = allOf(words);
  // With --check the word `skill` may be left out; without it, exactly that one word must stand
  // there. A bare `setup` is therefore refused, and so is `setup skill more`, which joins to
  // `skill,more`.
  if (isCheck ? named.length > 0 && named.join() !== 'skill' : named.join() !== 'skill') {
    throw new InvalidUseError('setup writes the skill, or checks it');
  }
  return { json, skill: isCheck ? 'check' : 'write', dir };
}

function taskAsk(words: Words): CaptainAsk {
  // A bare `task` means `task list`, so `task --lane done` works too.
  const [word = 'list', ...others] = allOf(words);
  const [lane, project] = [words.flag('lane'), words.flag('project')];
  if (word !== 'list' && (lane ?? project) !== undefined) {
    throw new InvalidUseError('--lane and --project belong to task list');
  }
  // When the switch is absent this is false, and spreading false adds no key to the request.
  const full = words.has('full') && { full: true };
  switch (word) {
    case 'list':
      if (others.length > 0) throw new InvalidUseError(`"${others.join(' ')}" is too much for task list`);
      return {
        ...{ command: 'task-list', ...rows(words), ...full },
        ...(lane !== undefined && { lane: oneOf(TASK_LANES, lane, 'lane') }),
        ...(project !== undefined && { project }),
      };
    case 'search':
      return {
        ...{ command: 'task-search', words: spoken(others, 'task search needs words') },
        ...rows(words),
        ...full,
      };
    // `task steer k1 fix the test` gives the task `k1` and the words `fix the test`.
    case 'steer': {
      const [task, ...said] = others;
      return { command: 'task-steer', task: keyIn(task), words: spoken(said, 'task steer needs words') };
    }
    case 'show':
    case 'crewmate':
      return { command: `task-${word}`, task: onlyKey(word, others), ...full };
    case 'interrupt':
      return { command: 'task-interrupt', task: onlyKey(word, others) };
    // What remains must be a button's word; the check also narrows the type so that it fits the
    // request.
    default:
      if (!isButton(word)) throw new InvalidUseError(`There is no task command "${word}"`);
      return { command: 'task-press', task: onlyKey(word, others), button: word };
  }
}

async function sayAsk(words: Words): Promise<CaptainAsk> {
  const seconds = words.flag('for');
  if (seconds !== undefined && !words.has('wait')) throw new InvalidUseError('--for needs --wait');
  // Number('abc') is NaN, and no comparison with NaN holds, so the negated test refuses text along
  // with zero and negative numbers.
  if (seconds !== undefined && !(Number(seconds) > 0)) {
    throw new InvalidUseError('--for is a number of seconds');
  }
  const text = spoken(allOf(words), 'say needs words');
  // The paths that come back are added to the words, one to a line below the text; the other keys
  // go into the request as they are.
  const { paths, ...files } = await attached(words.flags('file'));
  const [card, task, project] = [words.flag('card'), words.flag('task'), words.flag('project')];
  // The wait is capped at SAY_SECONDS, which is 45: `--wait --for 120` sends 45, `--wait --for 10`
  // sends 10, and `--wait` alone sends 45.
  return {
    ...{ command: 'say', words: [text, ...paths].join('\n'), ...files },
    ...(card !== undefined && { card }),
    ...(task !== undefined && { task }),
    ...(project !== undefined && { project }),
    ...(words.has('wait') && { waitSeconds: Math.min(Number(seconds ?? SAY_SECONDS), SAY_SECONDS) }),
  };
}

/** What reads files brings the schemas of messages along, which take longer to load than most commands run. */
async function attached(paths: readonly string[]) {
  if (paths.length === 0) return { paths };
  const { attachedFiles } = await import('./attachedFiles.ts');
  return attachedFiles(paths);
}

function rows(words: Words) {
  const [limit, fields] = [words.flag('limit'), words.flag('fields')];
  // Takes one to nine digits without a leading zero, so `0`, `-1` and `1e3` are refused.
  if (limit !== undefined && !/^[1-9]\d{0,8}$/.test(limit))
    throw new InvalidUseError('--limit is a whole number');
  // Spaces around the commas are allowed: `key, title` gives both fields. A trailing comma leaves
  // an empty name, which oneOf refuses.
  return {
    ...(limit !== undefined && { limit: Number(limit) }),
    ...(fields !== undefined && {
      fields: fields.split(',').map((field) => oneOf(TASK_FIELDS, field.trim(), 'field')),
    }),
  };
}

function after(words: Words): { readonly after?: number } {
  const given = words.flag('after');
  if (given === undefined) return {};
  // Fifteen digits stay below the largest integer that a number holds exactly, so the cursor
  // survives the conversion unchanged. Unlike --limit, 0 is allowed.
  if (!/^\d{1,15}$/.test(given)) throw new InvalidUseError('--after is a whole number');
  return { after: Number(given) };
}

/**
 * The type parameter keeps the command's literal name, so the result still fits one member of
 * CaptainAsk.
 */
function nothingMore<Name extends 'allowance' | 'receipts' | 'watch'>(words: Words, command: Name) {
  const [more] = allOf(words);
  if (more !== undefined) throw new InvalidUseError(`"${more}" is too much`);
  return { command };
}

function allOf({ plain, rest }: Words): readonly string[] {
  return [...plain, ...rest];
}

/**
 * Only the test for emptiness trims; the text goes out with its outer spaces.
 */
function spoken(words: readonly string[], missing: string): string {
  const text = words.join(' ');
  if (text.trim() === '') throw new InvalidUseError(missing);
  return text;
}

function onlyKey(command: string, [key, ...more]: readonly string[]): string {
  if (more.length > 0) throw new InvalidUseError(`task ${command} takes one task`);
  return keyIn(key);
}

/**
 * Refuses an absent or blank key, and otherwise returns it as typed.
 */
function keyIn(key: string | undefined): string {
  if (key === undefined || key.trim() === '') throw new InvalidUseError('Name the task by its key');
  return key;
}

/**
 * Returns the list's own element, which carries the narrow type that the typed word lacks.
 */
function oneOf<Known extends string>(known: readonly Known[], word: string, what: string): Known {
  const found = known.find((one) => one === word);
  if (found === undefined)
    throw new InvalidUseError(`"${word}" is no ${what}`, [`Known: ${known.join(', ')}`]);
  return found;
}

function isButton(word: string): word is TaskButton {
  return Object.hasOwn(TASK_BUTTONS, word);
}
