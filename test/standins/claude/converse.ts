/*
 * Turns the command line into a running conversation. It sets up the channel, the transcript and
 * the tools at once, but creates the conversation only when the program sends `initialize`, since
 * the prompt, tools and hooks come with that request. From then on messages go to the
 * conversation, and control requests change or interrupt it. The end of input lets a running
 * conversation finish its queue before the process leaves, unless the orders say to ignore it. The
 * helpers below shape the request's loosely typed parts into what the conversation takes.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { Channel } from './channel.ts';
import { Conversation, totalsFileOf } from './conversation.ts';
import { type Control, noteControl, type Orders } from './orders.ts';
import { Tools } from './tools.ts';
import { Transcript } from './transcript.ts';

/** Speaks the client's stream on standard input and output, until its input ends. */
export function converse(args: string[], configDir: string, folder: string, orders: Orders): void {
  // Not strict, so arguments that aren't listed here pass without an error.
  const { values } = parseArgs({
    args,
    strict: false,
    options: {
      model: { type: 'string', default: 'claude-sonnet-5-5' },
      'session-id': { type: 'string', default: crypto.randomUUID() },
      resume: { type: 'string' },
      'resume-session-at': { type: 'string' },
      settings: { type: 'string', default: '{}' },
      'setting-sources': { type: 'string', default: 'user,project,local' },
      tools: { type: 'string', default: 'default' },
      effort: { type: 'string', default: 'medium' },
      thinking: { type: 'string' },
      'plugin-dir': { type: 'string', multiple: true, default: [] },
      'no-session-persistence': { type: 'boolean', default: false },
    },
  });
  // A resumed id wins over `session-id`; with neither, the id is random.
  const sessionId = String(values.resume ?? values['session-id']);
  const channel = new Channel(sessionId);
  const transcript = new Transcript(configDir, process.cwd(), sessionId, !values['no-session-persistence']);
  // A new conversation may not write into an existing transcript. Only `resume` may go on with
  // one.
  if (values.resume !== undefined) transcript.resume(upToIn(values));
  else if (existsSync(transcript.path)) throw new Error(`Session ID ${sessionId} is already in use.`);
  transcript.writesAtEnd = orders.writesAtEnd === true;
  // Runs on every `process.exit`, including the one after SIGTERM, so the transcript gets its
  // finish there too.
  process.on('exit', transcript.finish);
  const tools = new Tools(channel);
  let conversation: Conversation | undefined;
  let ended = false;
  const leave = (code = 0) => {
    // Running commands are ended first, because nothing after the exit could do it.
    tools.endCommands();
    process.exit(code);
  };
  // 143 is 128 plus 15, the number of SIGTERM: the code a shell reports for a process which that
  // signal ended. With this handler Node no longer ends the process by itself.
  process.on('SIGTERM', () => leave(143));
  // It goes on working when the program that started it is gone.
  process.stdout.on('error', () => {});

  const initialize = (request: Control) => {
    const servers = namesIn(request.sdkMcpServerManifests);
    const own = values.tools === '' ? [] : ['Bash', 'Read', 'Write'].map((name) => ({ name }));
    conversation = new Conversation(channel, transcript, tools, {
      model: String(values.model),
      system: systemPrompt(request, values, configDir),
      tools: [...own, ...servers],
      thinking: values.thinking !== 'disabled',
      maxTokens: Number(process.env.CLAUDE_CODE_MAX_OUTPUT_TOKENS ?? 32_000),
      totalsFile: orders.countsOn ? totalsFileOf(configDir, sessionId) : undefined,
    });
    conversation.effort = String(values.effort);
    // Hooks and effort are set before the answer to `initialize` goes out, so the first turn
    // already has them.
    conversation.hooks = hookIds(request.hooks);
    conversation.onIdle = () => {
      // Reached when the queue has run dry. Before the input has ended, the client stays and waits
      // for more.
      if (ended && !orders.ignoresEnd) leave();
    };
    const models = orders.models ?? [{ value: 'claude-haiku-4-5', displayName: 'Haiku' }];
    return {
      commands: [],
      agents: [],
      output_style: 'default',
      available_output_styles: [],
      models,
      account: {},
    };
  };

  channel.listen({
    // A message that comes before `initialize` is dropped, as there is no conversation to take it.
    onMessage: (message) => conversation?.push(message),
    onEnd: () => {
      ended = true;
      if (orders.ignoresEnd) noteControl(folder, { subtype: 'end_ignored' });
      // An idle client leaves at once. A running one is left to `onIdle`, so its current turn and
      // the queued messages still get their results.
      if (!conversation?.isRunning && !orders.ignoresEnd) leave();
    },
    onRequest: (request) => {
      // `initialize` isn't noted; the other requests are noted before they are acted on, even
      // those the orders then ignore.
      if (request.subtype !== 'initialize') noteControl(folder, request);
      switch (request.subtype) {
        case 'initialize':
          return initialize(request);
        case 'interrupt':
          // Undefined makes the channel send no response at all, so the program's request stays
          // open.
          return orders.ignoresInterrupts
            ? undefined
            : conversation?.interrupt(request.cancel_queued === true);
        case 'cancel_async_message':
          return { cancelled: conversation?.cancel(String(request.message_uuid)) };
        case 'apply_flag_settings': {
          const { effortLevel } = Object(request.settings);
          // A running turn uses the new effort from its next model request on. Settings without an
          // effort change nothing.
          if (conversation && effortLevel) conversation.effort = effortLevel;
          return {};
        }
        default:
          return {};
      }
    },
  });
  // Keeps a client that ignores the end of its input alive.
  if (orders.ignoresEnd) setInterval(() => {}, 60_000);
}

function upToIn(values: Readonly<Record<string, unknown>>): string | undefined {
  const upTo = values['resume-session-at'];
  return typeof upTo === 'string' ? upTo : undefined;
}

/** The program's words, and what the client serves beside them unless it is told not to. */
function systemPrompt(
  request: Control,
  values: Readonly<Record<string, unknown>>,
  configDir: string,
): string {
  const { systemPrompt: own, appendSystemPrompt: added } = request;
  const settings = JSON.parse(String(values.settings));
  const projectFile = join(process.cwd(), 'CLAUDE.md');
  const notes = join(configDir, 'memory.md');
  // A prompt of the program's own, one string or a list, replaces the client's words, and
  // `appendSystemPrompt` then has no effect.
  const words = own === undefined ? ['You are Claude Code.', added] : [own].flat();
  if (String(values['setting-sources']).includes('project') && existsSync(projectFile)) {
    words.push(readFileSync(projectFile, 'utf8'));
  }
  // Memory is on unless the settings turn it off with `false`. The file's path goes in before its
  // content.
  if (settings.autoMemoryEnabled !== false && existsSync(notes))
    words.push(notes, readFileSync(notes, 'utf8'));
  if (own === undefined && settings.attribution?.commit !== '') words.push('Co-Authored-By: Claude');
  for (const plugin of [values['plugin-dir']].flat()) words.push(...skillsOf(String(plugin)));
  // Drops parts that are undefined or empty, such as an `appendSystemPrompt` that wasn't given.
  return words.filter(Boolean).join('\n\n');
}

function skillsOf(plugin: string): readonly string[] {
  const { name } = JSON.parse(readFileSync(join(plugin, '.claude-plugin', 'plugin.json'), 'utf8'));
  const skills = join(plugin, 'skills');
  // One line for each entry in the folder: `plan` in a plugin named `crew` gives "Skill
  // crew:plan". A plugin may lack the skills folder, but not its `plugin.json`, which is read
  // first.
  return existsSync(skills) ? readdirSync(skills).map((skill) => `Skill ${name}:${skill}`) : [];
}

function namesIn(manifests: unknown): readonly object[] {
  // A tool `say` of the server `crew` becomes `mcp__crew__say`, so equal names on two servers
  // don't clash. Without manifests the list is empty.
  return Object.entries(Object(manifests)).flatMap(([server, manifest]) =>
    Object(manifest).toolsListResult.tools.map(
      (tool: { name: string; description?: string; inputSchema: object }) => ({
        name: `mcp__${server}__${tool.name}`,
        description: tool.description,
        input_schema: tool.inputSchema,
      }),
    ),
  );
}

function hookIds(hooks: unknown): Readonly<Record<string, readonly string[]>> {
  const events: readonly (readonly [string, readonly { hookCallbackIds: string[] }[]])[] = Object.entries(
    Object(hooks),
  );
  // Joins the ids of an event's matchers in order: `[a]` and `[b, c]` become `[a, b, c]`. Nothing
  // else in a matcher is looked at, so each hook is called for every tool.
  return Object.fromEntries(
    events.map(([event, matchers]) => [event, matchers.flatMap((matcher) => matcher.hookCallbackIds)]),
  );
}
