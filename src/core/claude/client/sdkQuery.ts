import { type ChildProcess, spawn } from 'node:child_process';
import {
  type HookCallback,
  type Options,
  query,
  type SDKUserMessage,
  type SpawnedProcess,
  type SpawnOptions,
} from '@anthropic-ai/claude-agent-sdk';
import { excerpt } from '../../../shared/common/cutText.ts';
import { readLines } from '../../common/lineReader.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { AgentProgram } from '../../processes/agentPrograms.ts';
import type { PromptPicture } from '../../session/contract.ts';
import { CLAUDE_SEAT_TOOL_SERVER } from '../../tools/toolNames.ts';
import { toolServer } from '../toolServer.ts';
import type { ClaudeQuery, ClientLaunch, RefuseCall } from './launch.ts';
import { type ClientMessage, readClientMessage } from './messages.ts';

/** How long its last words may come behind its exit. */
const LAST_WORDS_MS = 500;
const LAST_WORDS_CHARS = 300;

/** The longest that the client's timer for a tool's answer can be: an answer may wait for a person. */
export const TOOL_WAIT_MS = 2 ** 31 - 1;

/**
 * Tools of the client's own that no crewmate has. Some ask the person at the client's terminal, where nobody sits; the others
 * make branches and folders in the captain's own checkout, beside the working copy that the app keeps.
 */
const NOT_FOR_CREWMATES = [
  ...['AskUserQuestion', 'EnterPlanMode', 'ExitPlanMode'],
  ...['EnterWorktree', 'ExitWorktree'],
];

/** What the client answers beyond the calls that its kit types. */
interface ClientControls {
  interrupt(options: {
    readonly cancelQueued: boolean;
  }): Promise<{ readonly cancelled?: readonly string[] } | undefined>;
  cancelAsyncMessage?(uuid: string): Promise<boolean>;
}

/** Starts the client through the agent kit published for it. Loading this module loads the kit. */
export const sdkQuery: ClaudeQuery = async (launch) => {
  const client = new ClientProcess(launch.program);
  const running = query({ prompt: sent(launch), options: optionsFor(launch, client.spawn) });
  const controls: ClientControls = running;
  return {
    messages: read(running, client),
    hasExited: client.hasExited,
    exited: client.exited,
    interrupt: async () => (await controls.interrupt({ cancelQueued: true }))?.cancelled ?? [],
    takeBack: async (uuid) => (await controls.cancelAsyncMessage?.(uuid)) ?? true,
    setEffort: (effortLevel) => running.applyFlagSettings({ effortLevel }),
    stop: client.stop,
  };
};

/**
 * The client sees none of the settings files of the person or the project: what a session is served is the app's
 * to say, and a file in a working copy can't make it run commands. Managed settings hold always.
 */
function optionsFor(
  launch: ClientLaunch,
  spawnClaudeCodeProcess: (options: SpawnOptions) => SpawnedProcess,
): Options {
  const { conversation, coding, tools, instructions, refuseCall, afterCalls } = launch;
  const server = tools.length === 0 ? undefined : toolServer(tools);
  const isRoot = process.getuid?.() === 0;
  return {
    pathToClaudeCodeExecutable: launch.executable,
    cwd: launch.cwd,
    env: {
      ...launch.env,
      MCP_TOOL_TIMEOUT: String(TOOL_WAIT_MS),
      CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS: '1',
    },
    ...(launch.model === undefined ? {} : { model: launch.model }),
    ...conversationOptions(conversation),
    systemPrompt: coding ? { type: 'preset', preset: 'claude_code', append: instructions } : instructions,
    tools: coding ? { type: 'preset', preset: 'claude_code' } : [],
    disallowedTools: coding ? NOT_FOR_CREWMATES : [],
    // The client takes no order to skip its questions from root; they are answered instead.
    ...(isRoot ? { permissionMode: 'default' } : BYPASS),
    canUseTool: async (_, updatedInput) => ({ behavior: 'allow', updatedInput }),
    effort: launch.effort,
    ...(launch.thinking ? {} : { thinking: { type: 'disabled' } }),
    ...(server && {
      mcpServers: {
        [CLAUDE_SEAT_TOOL_SERVER]: {
          type: 'sdk',
          name: CLAUDE_SEAT_TOOL_SERVER,
          instance: server,
          timeout: TOOL_WAIT_MS,
        },
      },
    }),
    strictMcpConfig: true,
    plugins: launch.plugins.map((path) => ({ type: 'local', path })),
    settingSources: [],
    settings: { ...launch.settings },
    settingsDelivery: 'argv',
    includePartialMessages: true,
    extraArgs: { 'replay-user-messages': null },
    hooks: {
      ...(refuseCall && { PreToolUse: [{ hooks: [refusing(refuseCall)] }] }),
      ...(afterCalls && { PostToolBatch: [{ hooks: [stopping(afterCalls)] }] }),
    },
    spawnClaudeCodeProcess,
  };
}

function conversationOptions(conversation: ClientLaunch['conversation']): Options {
  if (conversation === 'unrecorded') return { persistSession: false };
  if ('startAs' in conversation) return { sessionId: conversation.startAs };
  const { resume, upTo } = conversation;
  return { resume, ...(upTo === undefined ? {} : { resumeSessionAt: upTo }) };
}

const BYPASS = { permissionMode: 'bypassPermissions', allowDangerouslySkipPermissions: true } as const;

function refusing(refuseCall: RefuseCall): HookCallback {
  return async (input, toolUseId = '') => {
    if (input.hook_event_name !== 'PreToolUse') return {};
    const { session_id: sessionId, tool_name: toolName, tool_input, cwd } = input;
    const reason = await refuseCall({ sessionId, toolUseId, toolName, input: tool_input, cwd });
    if (reason === undefined) return {};
    return {
      hookSpecificOutput: {
        hookEventName: 'PreToolUse',
        permissionDecision: 'deny',
        permissionDecisionReason: reason,
      },
    };
  };
}

/** A subagent's calls end nothing of the turn. */
function stopping(afterCalls: () => Promise<boolean>): HookCallback {
  return async ({ agent_id }) => ({ continue: agent_id !== undefined || (await afterCalls()) });
}

async function* sent({ input, coding }: ClientLaunch): AsyncGenerator<SDKUserMessage> {
  for await (const { uuid, text, pictures = [], joinsTurn } of input) {
    yield {
      type: 'user',
      message: { role: 'user', content: [...pictures.map(pictureBlock), { type: 'text', text }] },
      parent_tool_use_id: null,
      uuid,
      ...(joinsTurn ? { priority: 'next' } : {}),
      // Else the client would put a file's content in where the words name it ("@path"), which no session without file
      // tools may read, and take words that begin with a slash for a command of its own.
      ...(!coding || /^\s*\//.test(text) ? { client_composed: true } : {}),
    };
  }
}

type ContentBlock = Exclude<SDKUserMessage['message']['content'], string>[number];
const READABLE_PICTURES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const;

function pictureBlock({ mimeType, data }: PromptPicture): ContentBlock {
  const media_type = READABLE_PICTURES.find((type) => type === mimeType);
  return media_type === undefined
    ? { type: 'text', text: `[A picture of the type ${mimeType}, which this model cannot read]` }
    : { type: 'image', source: { type: 'base64', media_type, data } };
}

async function* read(messages: AsyncIterable<unknown>, client: ClientProcess): AsyncGenerator<ClientMessage> {
  try {
    for await (const message of messages) {
      const known = readClientMessage(message);
      if (known !== undefined) yield known;
    }
  } catch (error) {
    const words = await client.lastWords();
    if (!(error instanceof Error) || words === '') throw error;
    throw new Error(`${error.message}: ${words}`, { cause: error });
  }
}

/** The process of one client. It gives every command a process group of its own, so none ends with the client's. */
class ClientProcess {
  readonly #program: AgentProgram;
  readonly #exited = Promise.withResolvers<void>();
  readonly exited = this.#exited.promise;
  readonly #saidAll = Promise.withResolvers<void>();
  #lastWords = '';
  #child: ChildProcess | undefined;
  #ending: Promise<void> | undefined;

  constructor(program: AgentProgram) {
    this.#program = program;
  }

  readonly spawn = ({ command, args, cwd, env }: SpawnOptions): SpawnedProcess => {
    const child = spawn(command, args, {
      cwd,
      env,
      stdio: 'pipe',
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.#child = child;
    this.#program.started(child);
    child.on('exit', (code) => void this.#leave(child, code)).on('error', () => this.#exited.resolve());
    // An indented line only says where in the program it was.
    readLines(child.stderr, (line) => {
      if (/^\S/.test(line)) this.#lastWords = line.trim();
    });
    child.stderr.on('close', this.#saidAll.resolve);
    // A program that it left running can keep the output open.
    child.on('exit', () => setTimeout(() => child.stderr.destroy(), LAST_WORDS_MS));
    return child;
  };

  /** What it said last beside its stream: why it failed, in its own words. */
  async lastWords(): Promise<string> {
    await this.#saidAll.promise;
    return excerpt(redactSecretWords(this.#lastWords), LAST_WORDS_CHARS);
  }

  readonly hasExited = (): boolean => this.#child?.exitCode !== null || this.#child.signalCode !== null;

  readonly stop = (): void => {
    if (this.#child) this.#ending ??= this.#program.end(this.#child);
  };

  /** A client that ends by itself ends its commands as well; one that dies leaves them running. */
  async #leave(child: ChildProcess, code: number | null): Promise<void> {
    if (code !== 0 && this.#ending === undefined) this.#ending = this.#program.endAll(child);
    await this.#ending;
    this.#exited.resolve();
  }
}
