import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import { z } from 'zod';
import {
  type CrewmateSpec,
  crewmateResumeToken,
  type ModelRef,
  type ModelSession,
  type QuestionSpec,
  type SeatSpec,
  type SessionBinding,
  type SessionEvent,
  type SessionFactory,
  StoppedBeforeStartError,
} from '../../src/core/session/contract.ts';
import {
  cleanConversation,
  type KeepsConversations,
} from '../../src/core/session/outsideWords/cleanConversation.ts';
import { REMOVED_WORDS_NOTE } from '../../src/core/session/outsideWords/scrub.ts';
import { type BoundTool, boundTool } from '../../src/core/tools/boundTool.ts';
import { fencedAnswer } from '../../src/shared/outsideWords.ts';
import { filesWith } from '../standins/filesWith.ts';
import type { ModelServer } from '../standins/modelServer.ts';
import { NO_SHELL } from '../standins/noShell.ts';

/** What a backend brings, so that the contract's cases can run against it. */
export interface ContractBackend {
  readonly name: string;
  /** What not every backend can do. */
  readonly can: {
    /** A seat lets go of everything that it holds open, and goes on at its next turn. */
    readonly detach: boolean;
    /**
     * When this is false, the level case expects that no level is told and that all of its
     * requests carry the same effort.
     */
    readonly chooseLevel: boolean;
    /** Its conversations are held on this computer. Others hold crewmates alone, with records of their own. */
    readonly holdHere: boolean;
  };
  /** A world of its own for each case; what it starts, it ends with the case. */
  readonly start: (t: TestContext, folder: string) => Promise<ContractWorld>;
}

/**
 * What a backend hands over for one case. The factory opens the sessions, and the binding and
 * model go into each spec unless the case overrides them.
 */
export interface ContractWorld {
  readonly factory: SessionFactory;
  readonly binding: SessionBinding;
  readonly model: ModelRef;
  /** Whatever the backend is, its requests end here. */
  readonly server: ModelServer;
  /** A crewmate's token as another backend makes it. */
  readonly foreignToken: string;
  /** Another program that keeps the conversations too, and everything that it writes. */
  readonly keptBy?: { readonly client: KeepsConversations; readonly folder: string };
}

/**
 * The backend's world with ways to open each role. A case passes only the fields it cares about,
 * and they replace the defaults that openCase sets.
 */
interface Case extends ContractWorld {
  readonly folder: string;
  /** The working copy. */
  readonly cwd: string;
  readonly crewmate: (spec?: Partial<CrewmateSpec>) => Promise<Heard>;
  readonly seat: (spec?: Partial<SeatSpec>) => Promise<Heard>;
  readonly question: (spec?: Partial<QuestionSpec>) => Promise<Heard>;
}

/** A session with everything it told. */
interface Heard {
  readonly session: ModelSession;
  /**
   * The list goes on growing while the session runs, so a case can keep it and read its last entry
   * after each prompt.
   */
  readonly events: readonly SessionEvent[];
  /** The types of what it told, without the streamed words and the facts that only some backends know. */
  readonly told: () => readonly string[];
  /**
   * Picks the events of one type, in the order they came, and narrows them so that their own
   * fields can be read without a cast.
   */
  readonly of: <Type extends SessionEvent['type']>(
    type: Type,
  ) => readonly Extract<SessionEvent, { type: Type }>[];
}

const TASK = 'task-1';
const SEAT = 'steerwright';
const CUT = 'The turn ran out of time.';

/** Every backend passes the same cases: what the owners of sessions rely on, and nothing of one backend. */
export function testSessionContract(backend: ContractBackend): void {
  // Gives each case its own temporary folder and its own list of opened sessions, so that no
  // conversation or record passes from one case to the next.
  const contract = (name: string, run: (world: Case) => Promise<void>) =>
    test(name, { timeout: 60_000 }, async (t) => {
      const folder = mkdtempSync(join(tmpdir(), 'session-contract-'));
      const opened: ModelSession[] = [];
      // Sessions are told to end first, then awaited, and only then does the folder go, since a
      // session may still be writing to it. One that fails to close doesn't keep the others from
      // being awaited or the folder from being removed.
      t.after(async () => {
        for (const session of opened) session.dispose();
        await Promise.allSettled(opened.map((session) => session.closed()));
        rmSync(folder, { recursive: true, force: true });
      });
      await run(openCase(await backend.start(t, folder), folder, opened));
    });

  // On a backend that holds nothing here, these cases are not registered at all, so they don't
  // show up as skipped.
  const here: typeof contract = backend.can.holdHere ? contract : async () => {};

  describe(`the session contract on ${backend.name}`, () => {
    contract('a turn tells its words, its spend and its close', async ({ crewmate, server, factory }) => {
      const { session, events, told, of } = await crewmate();
      assert.equal(session.controlProfile, factory.controlProfile);
      // The pieces are cut inside a word and have space at both ends. The streamed words must keep
      // that space, giving " Hello. \n", while the closing event has it trimmed to "Hello."
      server.answer({ text: [' Hel', 'lo. \n'], usage: { input: 30, output: 4 } });
      await session.prompt('say hello');
      assert.deepEqual(told(), ['request_started', 'turn_end', 'turn_closed']);
      assert.equal(
        of('assistant_delta')
          .map(({ text }) => text)
          .join(''),
        ' Hello. \n',
      );
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Hello.' });
      const [end] = of('turn_end');
      assert.deepEqual([end?.taskId, end?.usage?.input, end?.usage?.output], [TASK, 30, 4]);
      assert.equal(session.isStreaming(), false);
    });

    contract(
      "a tool's call runs once, under its bare name, and the next request reads its answer",
      async (world) => {
        const calls: unknown[] = [];
        const { session, of } = await world.crewmate({
          tools: [tool('tasks', async (args) => String(calls.push(args)))],
        });
        world.server.answer({ calls: [{ name: served(world, 'tasks'), args: { key: 'A-1' } }] }, 'Done.');
        await session.prompt('look');
        assert.deepEqual(calls, [{ key: 'A-1' }]);
        const [start, end] = [of('tool_start')[0], of('tool_end')[0]];
        assert.deepEqual([start?.toolName, end?.toolName, end?.isError], ['tasks', 'tasks', false]);
        // The shared call id is what lets a listener pair the end of a call with its start.
        assert.equal(start?.callId, end?.callId);
        // The tool answers with the new length of the list, so "1" says both that its result
        // reached the model and that this was the first run.
        assert.deepEqual(lastSaid(world.server), { role: 'tool', text: '1' });
      },
    );

    contract(
      'what a tool declares reaches it whole, and a field it has not is refused by name',
      async (world) => {
        const calls: unknown[] = [];
        const plan = boundTool({
          name: 'plan',
          label: 'Plan',
          description: 'Plans a task.',
          parameters: z.object({
            at: z.object({ line: z.string().trim() }),
            result_schema: z.record(z.string(), z.unknown()),
          }),
          run: async (args) => String(calls.push(args)),
        });
        const { session } = await world.crewmate({ tools: [plan] });
        const call = (args: object) => ({ calls: [{ name: served(world, 'plan'), args: { ...args } }] });
        // This value looks like a schema itself and holds a null. It must arrive unchanged, so
        // nothing on the way may interpret it or drop the null.
        const result_schema = {
          type: 'object',
          properties: { n: { const: null, default: '1' } },
          required: ['n'],
        };
        // The misspelt field lies one level down. The refusal goes back to the model with its full
        // path, "at.colunm", and the tool's work does not run.
        world.server.answer(call({ at: { line: '1', colunm: 2 }, result_schema }), 'Again.');
        await session.prompt('plan it');
        assert.match(lastSaid(world.server)?.text ?? '', /at\.colunm: this tool has no such field/);
        assert.deepEqual(calls, []);
        // The second call is valid, and its line " 1 " arrives as "1": the tool's own parsing is
        // applied before the work runs.
        world.server.answer(call({ at: { line: ' 1 ' }, result_schema }), 'Done.');
        await session.prompt('plan it');
        assert.deepEqual(calls, [{ at: { line: '1' }, result_schema }]);
      },
    );

    contract('a failure that the provider reports is one event, and the prompt resolves', async (world) => {
      const { session, events, told } = await world.crewmate();
      await whileRefusing(world.server, () => session.prompt('try'));
      // Only the last three are compared, because a client may send the request several times
      // before it gives up. The next check makes sure that this still counts as one failure.
      assert.deepEqual(told().slice(-3), ['turn_failed', 'turn_end', 'turn_closed']);
      assert.equal(told().filter((type) => type === 'turn_failed').length, 1);
      // A failed turn closes without any text field; the strict comparison would notice even one
      // that is undefined.
      assert.deepEqual(events.at(-1), { type: 'turn_closed' });
      await session.prompt('again');
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Aye.' });
    });

    contract('a prompt that failed before any answer leaves the conversation', async (world) => {
      const { session } = await world.crewmate();
      const { server } = world;
      // Splitting on the words gives one piece more than there are occurrences, so the count is
      // the pieces minus one.
      const readOf = (words: string) => JSON.stringify(server.requests.at(-1)?.body).split(words).length - 1;
      const retried = async (words: string) => {
        await whileRefusing(server, async () => {
          // Three prompts fail and a fourth is answered. If failed prompts stayed in the
          // conversation, the last request would hold the words four times instead of once.
          for (let failed = 0; failed < 3; failed += 1) await session.prompt(words);
        });
        await session.prompt(words);
        assert.equal(readOf(words), 1, 'its owner sends it whole again');
      };
      await retried('the word is heron');
      await retried('which word?');
      // The first words were answered in the end, so they belong to the conversation, and cleaning
      // up after later failures must not remove them.
      assert.equal(readOf('the word is heron'), 1);
    });

    contract('a steer joins the running turn beside the result of its tool', async (world) => {
      // The tool's work stays open until the test finishes it, which makes sure that the steer
      // arrives in the middle of the turn.
      const work = held();
      const { session, events, of } = await world.crewmate({ tools: [tool('build', work.run)] });
      world.server.answer({ calls: [{ name: served(world, 'build') }] }, 'Both done.');
      const prompt = session.prompt('build it');
      await work.started;
      await session.steer('and test it');
      work.finish('built');
      await prompt;
      // The result and the steer are looked for among the last two turns in either order. The
      // steer may have any role but the assistant's, since backends pass it on differently.
      const read = world.server.requests.at(-1)?.turns.slice(-2) ?? [];
      assert(read.some(({ role, text }) => role === 'tool' && text.includes('built')));
      assert(read.some(({ role, text }) => role !== 'assistant' && text.includes('and test it')));
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Both done.' });
      assert.equal(of('turn_closed').length, 1);
      assert.deepEqual(session.takeUndeliveredSteers(), []);
    });

    contract('a steer that no turn takes in is given back once, in order', async ({ crewmate, server }) => {
      const { session } = await crewmate();
      await session.prompt('hello');
      await session.steer('one more thing');
      await session.steer('and another');
      // Both steers came while no turn ran. A new prompt must not carry them along, as they are
      // still their owner's to send.
      await session.prompt('something newer');
      assert(!JSON.stringify(server.requests.at(-1)?.body).includes('one more thing'));
      assert.deepEqual(session.takeUndeliveredSteers(), ['one more thing', 'and another']);
      // Taking the steers also empties the list, so the same words can't be delivered twice.
      assert.deepEqual(session.takeUndeliveredSteers(), []);
    });

    contract(
      'an interrupt without a reason ends the turn quietly, one with a reason fails it',
      async (world) => {
        const { session, events, of } = await world.crewmate();
        // Nothing runs yet, so this must leave no trace: the list of failures below has room for
        // one entry only.
        await session.abort();
        for (const reason of [undefined, CUT]) {
          const request = world.server.hold();
          const prompt = session.prompt('think');
          await request.asked;
          await session.abort(reason);
          // Checked before the prompt is awaited: once the abort has resolved, the turn is already
          // over.
          assert.equal(session.isStreaming(), false);
          await prompt;
        }
        // Two turns were interrupted, but only the one that was given a reason is told as a
        // failure, and with exactly that reason.
        assert.deepEqual(
          of('turn_failed').map(({ taskId, error }) => [taskId, error]),
          [[TASK, CUT]],
        );
        await session.prompt('go on');
        assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Aye.' });
      },
    );

    contract('one prompt at a time, and none after the end', async (world) => {
      const { session, of } = await world.crewmate();
      const request = world.server.hold();
      const prompt = session.prompt('think');
      await request.asked;
      await assert.rejects(session.prompt('more'), /still working/);
      assert.equal(session.isStreaming(), true);
      // Ending the session in the middle of a turn lets the running prompt resolve. It is not told
      // as a failure, and only later prompts are rejected.
      session.dispose();
      await prompt;
      await session.closed();
      // What another computer still told comes with the next conversation.
      if (backend.can.holdHere) assert.equal(of('turn_end').length, 1);
      assert.equal(of('turn_failed').length, 0);
      await assert.rejects(session.prompt('more'), /has ended/);
    });

    here('a seat goes on with its own conversation', async ({ seat, server }) => {
      const first = await seat();
      server.answer('Noted.');
      await first.session.prompt('the word is heron');
      // The handle is taken before the session ends, and it is all that the next session gets.
      // Waiting for the close comes before opening again, so that two sessions don't hold one
      // conversation.
      const resume = first.session.resume();
      assert(resume);
      first.session.dispose();
      await first.session.closed();
      const { session, of } = await seat({ resume });
      assert.deepEqual(session.resume(), resume);
      assert.equal(session.sessionId, first.session.sessionId);
      assert.equal(session.recordPath(), first.session.recordPath());
      await session.prompt('which word?');
      const said =
        server.requests
          .at(-1)
          ?.turns.map(({ text }) => text)
          .join('\n') ?? '';
      assert.match(said, /the word is heron(.|\n)*Noted\.(.|\n)*which word\?/);
      assert.equal(of('turn_end')[0]?.taskId, SEAT);
    });

    here('a seat that let go of everything still remembers', async ({ seat, server }) => {
      const { session } = await seat();
      // The method exists exactly when the backend says it can detach. Without it the optional
      // call below does nothing, and the case still checks that the seat remembers.
      assert.equal(session.detach !== undefined, backend.can.detach);
      await session.prompt('the word is heron');
      await session.detach?.();
      await session.prompt('which word?');
      assert(server.requests.at(-1)?.turns.some(({ text }) => text.includes('heron')));
    });

    here(
      'a conversation goes on once words from outside were taken out of all that keeps it',
      async (world) => {
        const { folder, server, keptBy } = world;
        // Builds the same outside words under a given fence. They enter the conversation twice,
        // once as a tool's answer and once inside a prompt, because both places have to be
        // cleaned.
        const mail = (fence: string) => fencedAnswer('google-data', fence, 0, 'A heron\nat dusk');
        const tools = [tool('mail', async () => mail('0123456789abcdef'))];
        const first = await world.crewmate({ tools });
        server.answer({ calls: [{ name: served(world, 'mail') }] }, 'Read.');
        await first.session.prompt('look');
        await first.session.prompt(`More came:\n${mail('fedcba9876543210')}\nThat is all.`);
        const handle = first.session.resume();
        assert(handle);
        first.session.dispose();
        await first.session.closed();
        // Looks through the case's folder and, if there is one, the folder of the other keeper.
        // Without a keeper the same folder is searched twice, which doesn't change whether the
        // result is empty.
        const holding = () => [folder, keptBy?.folder ?? folder].flatMap((one) => filesWith(one, 'at dusk'));
        // Shows that the words did reach the disk; without this, finding nothing after the
        // cleaning would prove nothing.
        assert(holding().length > 0);
        const sessions = join(folder, 'sessions');
        const rule = { labels: ['google-data'], keptDays: 30 };
        const due = { since: 0, rules: [{ rule, at: Date.now() }], files: [] };
        // Without another keeper, this stands in as a client that has no conversations of its own
        // to clean.
        const client = keptBy?.client ?? { keptOf: async () => [] };
        const places = { conversations: sessions, folders: [sessions] };
        assert.equal(await cleanConversation(places, due, client), 'changed');
        assert.deepEqual(holding(), []);
        const again = await world.crewmate({ tools, resumeToken: crewmateResumeToken(handle) });
        await again.session.prompt('go on');
        assert.deepEqual(again.session.resume(), handle);
        const read =
          server.requests
            .at(-1)
            ?.turns.map(({ text }) => text)
            .join('\n') ?? '';
        // Three pieces mean two notes: one for the tool's answer and one for the part of the
        // prompt. The words around the second must still be there.
        assert.equal(read.split(REMOVED_WORDS_NOTE).length, 3);
        assert(read.includes(`More came:\n${REMOVED_WORDS_NOTE}\nThat is all.`));
        assert.equal(again.of('turn_failed').length, 0);
      },
    );

    here("a crewmate goes on from its task's token, and starts fresh from a foreign one", async (world) => {
      const first = await world.crewmate();
      await first.session.prompt('the word is heron');
      const handle = first.session.resume();
      assert(handle);
      first.session.dispose();
      await first.session.closed();
      const again = await world.crewmate({ resumeToken: crewmateResumeToken(handle) });
      assert.deepEqual(again.session.resume(), handle);
      await again.session.prompt('which word?');
      assert(world.server.requests.at(-1)?.turns.some(({ text }) => text.includes('heron')));
      // One token was made by another backend, the other is a path in this case's folder at which
      // no file was written. Neither may fail the turn; both lead to a new conversation.
      for (const resumeToken of [world.foreignToken, join(world.folder, 'swept-away.jsonl')]) {
        const fresh = await world.crewmate({ resumeToken });
        const before = world.server.requests.length;
        await fresh.session.prompt('hello');
        // A single request means that no attempt to go on from the unusable token reached the
        // model first.
        assert.equal(world.server.requests.length, before + 1);
        const read = world.server.requests.at(-1)?.turns ?? [];
        assert(read.every(({ role, text }) => role !== 'assistant' && !text.includes('heron')));
        const token = fresh.session.resume();
        // The new conversation has its own token, so its owner won't store the unusable one again.
        assert(token && crewmateResumeToken(token) !== resumeToken);
        assert.equal(fresh.of('turn_failed').length, 0);
      }
    });

    contract(
      "a crewmate reads its working copy's AGENTS.md with its path, and no CLAUDE.md",
      async (world) => {
        writeFileSync(join(world.cwd, 'AGENTS.md'), 'Use tabs here.');
        writeFileSync(join(world.cwd, 'CLAUDE.md'), 'Use semicolons here.');
        const { session } = await world.crewmate();
        await session.prompt('hello');
        const request = world.server.requests.at(-1);
        assert(request);
        assert(request.system.includes('You are crew.'));
        assert(
          request.system.includes('Use tabs here.') && request.system.includes(join(world.cwd, 'AGENTS.md')),
        );
        // The whole body is searched, because the words could also have come in as a turn and not
        // in the system text.
        assert(!JSON.stringify(request.body).includes('semicolons'));
      },
    );

    contract('a crewmate that is kept apart has no tool and no word but its own', async (world) => {
      // The file lies where the case before shows that it is read, so its absence from the request
      // comes from being kept apart.
      writeFileSync(join(world.cwd, 'AGENTS.md'), 'Use tabs here.');
      const { session } = await world.crewmate({ apart: true, tools: [] });
      await session.prompt('hello');
      const request = world.server.requests.at(-1);
      assert.deepEqual(request?.tools, []);
      assert(request.system.includes('You are crew.') && !JSON.stringify(request.body).includes('tabs'));
    });

    here("a crewmate's record lies in its task's folder and holds what was said", async (world) => {
      const { session } = await world.crewmate();
      world.server.answer('All tidy.');
      await session.prompt('tidy up');
      const path = session.recordPath() ?? '';
      assert(path.startsWith(join(world.folder, 'sessions')) && path.endsWith('.jsonl'));
      const record = readFileSync(path, 'utf8');
      assert(record.includes(session.sessionId));
      // Comparing the first place of the prompt with the last place of the answer checks their
      // order, even if the record repeats either of them.
      assert(record.indexOf('tidy up') < record.lastIndexOf('All tidy.'));
    });

    here("a seat's level holds from the very next request until it changes", async ({ seat, server }) => {
      const { session } = await seat({ thinking: { level: 'low' } });
      assert.equal(session.reasoning?.()?.level, backend.can.chooseLevel ? 'low' : undefined);
      // Medium is set twice and low comes back at the end. So the second and third requests must
      // agree, and the fourth must equal the first.
      for (const level of ['low', 'medium', 'medium', 'low'] as const) {
        session.setThinkingLevel?.(level);
        await session.prompt('think');
      }
      const [first, second, third, fourth] = server.requests.map(({ effort }) => effort);
      // Where the level can be chosen, low and medium must reach the server as different efforts;
      // elsewhere the two have to be the same.
      assert.equal(first !== second, backend.can.chooseLevel);
      assert.deepEqual([third, fourth], [second, first]);
    });

    here('a question is one request with its instruction and no tools, and leaves nothing', async (world) => {
      const { session, events } = await world.question({ instructions: { base: 'Answer with one word.' } });
      world.server.answer({ text: ' chore\n', usage: { input: 900, output: 3 } });
      await session.prompt('which kind?');
      const [request, ...others] = world.server.requests;
      assert.deepEqual(others, []);
      assert(request);
      // A client says a little of its own before and behind.
      assert(request.system.trimEnd().endsWith('Answer with one word.'));
      assert.deepEqual(request.tools, []);
      assert(request.turns[0]?.text.endsWith('which kind?'));
      // Only the first turn is the user's. What follows may come from the client as system text,
      // but an assistant's turn would mean an earlier exchange.
      assert(request.turns.every(({ role }, place) => role === (place === 0 ? 'user' : 'system')));
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'chore' });
      session.dispose();
      await session.closed();
      assert.equal(session.resume(), undefined);
      // The question is searched for in the whole folder of the case, so a record left in an
      // unexpected place is found too.
      assert.deepEqual(filesNaming(world.folder, 'which kind?'), []);
    });

    here('a safe stop of an idle session, or one withdrawn at once, stops nothing', async (world) => {
      const { session, events } = await world.crewmate();
      // With no turn running there is nothing to wait for, and the stop succeeds at once.
      assert.equal(await session.stopSafely?.(), 'stopped');
      const request = world.server.hold();
      const prompt = session.prompt('think');
      await request.asked;
      // The signal is already aborted when the stop is asked for, so the held request goes on and
      // its answer closes the turn as usual.
      assert.equal(await session.stopSafely?.({ signal: AbortSignal.abort() }), 'withdrawn');
      request.release('Thought.');
      await prompt;
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Thought.' });
    });

    here('a safe stop ends a turn at once when only a request runs', async (world) => {
      const { session, events, of } = await world.crewmate();
      const request = world.server.hold();
      const prompt = session.prompt('think');
      await request.asked;
      const waits: unknown[] = [];
      // The held request is never released, so the stop has to end the turn without waiting for
      // the model's answer.
      assert.equal(await session.stopSafely?.({ waiting: (calls) => waits.push(calls) }), 'stopped');
      await prompt;
      // The callback was called once, with an empty list: no tool call was holding the stop up.
      assert.deepEqual(waits, [[]]);
      assert.equal(of('turn_failed').length, 0);
      await session.prompt('go on');
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Aye.' });
    });

    here('a safe stop waits for running calls, and nothing is sent or lost behind them', async (world) => {
      const work = held();
      const { session } = await world.crewmate({ tools: [tool('build', work.run)] });
      world.server.answer({ calls: [{ name: served(world, 'build') }] });
      const prompt = session.prompt('build it');
      await work.started;
      const waits: string[] = [];
      // Not awaited here, because the stop settles only after the tool has finished, and the test
      // finishes it further down.
      const stopped = session.stopSafely?.({
        waiting: (calls) => waits.push(...calls.map(({ toolName }) => toolName)),
      });
      await session.steer('first');
      await session.steer('second');
      work.finish('built');
      assert.equal(await stopped, 'stopped');
      await prompt;
      assert.deepEqual(waits, ['build']);
      // The only request is the one whose answer called the tool. Its result is not sent on while
      // stopping, and the steers are handed back in order.
      assert.equal(world.server.requests.length, 1);
      assert.deepEqual(session.takeUndeliveredSteers(), ['first', 'second']);
      await session.prompt('go on');
      // The result was kept in the conversation, so the next prompt carries it to the model and
      // the work need not be repeated.
      assert(world.server.requests.at(-1)?.turns.some(({ text }) => text.includes('built')));
    });

    here('a safe stop withdrawn while it waits leaves the turn as it was', async (world) => {
      const work = held();
      const { session, events } = await world.crewmate({ tools: [tool('build', work.run)] });
      world.server.answer({ calls: [{ name: served(world, 'build') }] }, 'Built.');
      const prompt = session.prompt('build it');
      await work.started;
      const update = new AbortController();
      const stop = session.stopSafely?.({ signal: update.signal });
      // The stop must answer "withdrawn" while the tool is still running, since the work is
      // finished only after that answer has come.
      update.abort();
      assert.equal(await stop, 'withdrawn');
      work.finish('built');
      await prompt;
      assert.deepEqual(events.at(-1), { type: 'turn_closed', text: 'Built.' });
    });

    here('a safe stop before the words were sent gives them back whole', async (world) => {
      const { session } = await world.crewmate();
      await session.prompt('hello');
      const prompt = session.prompt('build it');
      // The rejection is expected from the start. Attaching this only after the stop would leave a
      // moment in which the rejected prompt has no handler.
      const refused = assert.rejects(prompt, StoppedBeforeStartError);
      await session.steer('with tests');
      assert.equal(await session.stopSafely?.(), 'stopped');
      await refused;
      assert.deepEqual(session.takeUndeliveredSteers(), ['with tests']);
      // The one request is that of the earlier "hello", so the stopped prompt never reached the
      // server.
      assert.equal(world.server.requests.length, 1);
      await session.prompt('build it');
      const said = world.server.requests.at(-1)?.turns.filter(({ text }) => text.includes('build it'));
      // The owner sends the same words again, and they must stand in one turn only: the stopped
      // prompt left no copy behind.
      assert.equal(said?.length, 1);
    });

    here('a binding of another backend is refused before anything is made', async (world) => {
      // Picks a kind of binding that differs from the one under test, so the case works whichever
      // backend runs it.
      const other: SessionBinding =
        world.binding.backend === 'pi'
          ? { backend: 'claude', accountId: 'a1' }
          : { backend: 'pi', runtime: undefined };
      await assert.rejects(
        world.crewmate({ binding: other }),
        new RegExp(`cannot serve a ${other.backend} binding`),
      );
      // openCase only names this folder and doesn't create it, so its absence shows that the
      // refusal came before anything was written.
      assert(!existsSync(join(world.folder, 'sessions')));
    });
  });
}

/**
 * Makes the working copy and returns the world with its three openers. The list of opened sessions
 * belongs to the caller, which ends them when the case is over.
 */
function openCase(world: ContractWorld, folder: string, opened: ModelSession[]): Case {
  const cwd = join(folder, 'work');
  mkdirSync(cwd);
  const { binding, model } = world;
  // Shared by the three roles. In each opener the case's own spec is spread last, so it can
  // replace anything here, as the case with another binding does.
  const common = { binding, model, cwd, tools: [] };
  const sessionsDir = join(folder, 'sessions');
  const open = async (spec: CrewmateSpec | SeatSpec | QuestionSpec): Promise<Heard> => {
    const session = await world.factory.open(spec);
    // Noted before anything else is done with it, so that the session is ended with the case even
    // if a later step throws.
    opened.push(session);
    return hear(session);
  };
  return {
    ...world,
    folder,
    cwd,
    crewmate: (spec) =>
      open({
        ...common,
        role: 'crewmate',
        owner: TASK,
        instructions: { base: 'You are crew.' },
        sessionsDir,
        commands: NO_SHELL,
        ...spec,
      }),
    seat: (spec) =>
      open({
        ...common,
        role: 'seat',
        owner: SEAT,
        instructions: { base: 'You steer.' },
        sessionsDir,
        ...spec,
      }),
    question: (spec) =>
      open({ ...common, role: 'question', owner: TASK, instructions: { base: 'Answer.' }, ...spec }),
  };
}

/**
 * Subscribes as soon as the session is open and before any prompt, so each turn is heard from its
 * beginning. Both filters work on the list as it stands when they are called.
 */
function hear(session: ModelSession): Heard {
  const events: SessionEvent[] = [];
  session.subscribe((event) => events.push(event));
  return {
    session,
    events,
    // Drops the types that end in "_delta", and "model_served". How many pieces a text comes in
    // would otherwise change the sequence that the cases compare.
    told: () => events.map(({ type }) => type).filter((type) => !/_delta$|^model_served$/.test(type)),
    of: <Type extends SessionEvent['type']>(type: Type) =>
      events.filter((event): event is Extract<SessionEvent, { type: Type }> => event.type === type),
  };
}

/**
 * Builds a small tool around the given work. Its one field is optional, so a model's call may come
 * without arguments.
 */
function tool(name: string, run: (args: unknown) => Promise<string>): BoundTool {
  return boundTool({
    name,
    label: name,
    description: `The ${name} tool.`,
    parameters: z.object({ key: z.string().optional() }),
    run,
  });
}

/** The name under which the backend serves a tool to its model, as the last request of the case will show. */
function served({ binding }: ContractWorld, name: string): string {
  return binding.backend === 'claude' ? `mcp__ambrovex__${name}` : name;
}

/** A tool's work that the test lets finish. */
function held() {
  // One promise tells the test that the work has begun, the other keeps it open until finish is
  // called with the result. Waiting for the first is what makes the order certain, without any
  // timing.
  const started = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<string>();
  const run = () => {
    started.resolve();
    return answer.promise;
  };
  return { run, started: started.promise, finish: answer.resolve };
}

/** A client may repeat what was refused, so the provider refuses for as long as the work takes. */
async function whileRefusing(server: ModelServer, work: () => Promise<void>): Promise<void> {
  // The server's standing answer is kept aside and put back after the work, so prompts sent later
  // are answered normally again.
  const { otherwise } = server;
  server.otherwise = () => ({ status: 400, body: { error: { message: 'no such thing' } } });
  await work();
  server.otherwise = otherwise;
}

/**
 * The last turn of the newest request, or undefined if nothing was sent yet.
 */
function lastSaid(server: ModelServer) {
  return server.requests.at(-1)?.turns.at(-1);
}

/**
 * Goes through the folder at every depth and returns the paths of plain files whose text holds the
 * words. Folders are filtered out first, since reading one as a file would throw.
 */
function filesNaming(folder: string, words: string): readonly string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((path) => readFileSync(path, 'utf8').includes(words));
}
