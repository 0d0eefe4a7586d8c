/*
 * Joins a work computer to a home core through a link, lets both reach one model server, and
 * yields figures for what the distance adds. A task whose project stays at home is compared with
 * one whose project is set to run on the joined device, so that both sides share core, server and
 * machine. The turns share the server's `otherwise` answer, so one must end before the next
 * begins. Whatever is opened registers its own end, and these run last to first, also after a
 * failure.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startConnection } from '../../src/main/link/startConnection.ts';
import { CrewHome, serveModels } from '../../test/standins/crewHome.ts';
import { commit, git, repositoriesFolder, repository } from '../../test/standins/gitRepos.ts';
import { ModelServer } from '../../test/standins/modelServer.ts';
import { WorkComputer } from '../../test/standins/workComputer.ts';
import { atMost, type Figure, median, timeRatio } from '../figures.ts';

const PROMPTS = 20;
const PIECES = 5_000;
/**
 * The joined run rests this long before its memory is read, so that the work of starting is not
 * counted as waiting.
 */
const WAITING_MS = 3_000;

/** What it costs that a crewmate works on another computer, which is a process of its own on loopback. */
export default async function* (): AsyncGenerator<Figure> {
  const ends: (() => unknown)[] = [];
  const t = { after: (end: () => unknown) => void ends.push(end) };
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  // Registered first and therefore run last, once what lives in the folder has been stopped.
  t.after(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  try {
    const server = await ModelServer.start();
    t.after(() => server.close());
    const projects = repositoriesFolder('', t);
    const data = join(root, 'home');
    serveModels(data, server);
    const home = await CrewHome.start(data);
    t.after(() => home.stop());
    const { services } = home.core;
    const connection = await startConnection(home.core, { userDataDir: data, packaged: false });
    t.after(() => connection.close());
    const there = new WorkComputer(t, join(root, 'there'));
    serveModels(there.dir, server);
    const { device, run } = await there.join(home.core);
    await home.until(() => services.deviceLink.inReach(device.id));
    await delay(WAITING_MS);
    // Linux gives the resident size here in kB, so dividing by 1,024 makes MB: 81,920 kB are 80
    // MB.
    const status = readFileSync(`/proc/${run.child.pid}/status`, 'utf8');
    const [, kilobytes] = /^VmRSS:\s+(\d+)/m.exec(status) ?? [];
    yield atMost('placed: a run that waits', Number(kilobytes) / 1_024, 'MB', 90);

    // Sets up a project and a task in it, and resolves with the task's id once its first turn has
    // ended. The history goes into the origin before the clone, so that the clone carries it. The
    // project is given its computer before the task is commissioned, so the task starts there.
    const start = async (title: string, computer: string | null, commits = 1) => {
      const origin = repository(join(projects, `${title}-origin`));
      addHistory(origin, commits);
      const path = join(projects, title);
      git(projects, 'clone', '-q', origin, path);
      const { repo } = await services.repoRegistry.setup({ kind: 'adopt', path });
      if (computer !== null) await home.core.dispatch('amx:devices:runs-on', [repo.id, computer]);
      const intent = { goal: title, userWords: '' };
      const { taskId } = await services.supervisor.members.intake.commission({
        title,
        intent,
        repoId: repo.id,
      });
      await home.until(() => home.activity(taskId) === 'idle');
      return taskId;
    };
    // The elements are awaited in order, so the second task starts after the first has come to
    // rest.
    const [here, away] = [await start('here', null), await start('away', device.id)];

    /** From the captain's words to the model's request, and to the end of the turn. */
    const turn = async (taskId: string, answer: readonly string[] = ['Done.']) => {
      // Resolved from within the server's answer, which runs in this process, so both moments come
      // from one clock. A further request in the same turn changes nothing, as a promise settles
      // once.
      const asked = Promise.withResolvers<number>();
      server.otherwise = () => {
        asked.resolve(performance.now());
        return { text: answer };
      };
      const began = performance.now();
      await services.supervisor.members.steer.steerCrewmate(taskId, 'Go on.', 'captain');
      const request = (await asked.promise) - began;
      // Waited for after the request has come in, because the task was idle before the turn as
      // well.
      await home.until(() => home.activity(taskId) === 'idle');
      return request;
    };
    const times: { readonly here: number; readonly away: number }[] = [];
    for (let prompt = 0; prompt < PROMPTS; prompt += 1) {
      // Home and away alternate, so that a slow spell of the machine touches both. The fields are
      // evaluated in the order they are written.
      times.push({ here: await turn(here), away: await turn(away) });
    }
    // With medians of 12 ms away and 9 ms at home, the figure is 3 ms.
    const more = median(times.map((time) => time.away)) - median(times.map((time) => time.here));
    yield atMost("placed: to the model's request, more than at home", more, 'ms', 5);

    const pieces = Array.from({ length: PIECES }, (_, place) => `word ${place} `);
    // Here the whole turn counts, up to idle, and the time to the request that `turn` returns is
    // left unused.
    const streamed = await timeRatio(
      () => turn(here, pieces),
      () => turn(away, pieces),
      5,
    );
    yield atMost(`placed: a turn of ${PIECES} pieces`, streamed, 'times as long as at home', 1.2);

    const [short, long] = [await start('short', device.id, 100), await start('long', device.id, 10_000)];
    const bring = async (taskId: string) => {
      // The commit is made in the task's worktree on the other computer. The changing number gives
      // every round something new to commit.
      commit(join(there.dir, 'worktrees', taskId), { 'one.txt': String(performance.now()) });
      await services.homeCommits.bring({ id: taskId });
    };
    // Both sides bring one small commit, so a ratio above 1 comes from the hundredfold longer
    // history. Making the commit is timed along with bringing it.
    const ratio = await timeRatio(
      () => bring(short),
      () => bring(long),
    );
    yield atMost('placed: a commit of a history of 10,000 comes home', ratio, 'times as long as of 100', 1.2);
  } finally {
    for (const end of ends.toReversed()) await end();
  }
}

function addHistory(repo: string, commits: number): void {
  // Writes the whole history as one stream for `git fast-import`, which spares a git process for
  // each commit. The `data` lengths count bytes, and `text.length` fits because the text is plain
  // ASCII. Only the first commit names its parent, the present tip of main; the later ones follow
  // on from the one before in the stream. Each is dated a second after the last.
  const lines = Array.from({ length: commits }, (_, place) => {
    const text = `line ${place}\n`;
    return `commit refs/heads/main\ncommitter A <a@a.test> ${1_700_000_000 + place} +0000\ndata 1\nx\n${place === 0 ? 'from refs/heads/main^0\n' : ''}M 100644 inline log.txt\ndata ${text.length}\n${text}\n`;
  });
  execFileSync('git', ['-C', repo, 'fast-import', '--quiet', '--force'], { input: lines.join('') });
  // The import moves the branch but not the index or the files, so these are brought up to the new
  // tip.
  git(repo, 'reset', '-q', '--hard');
}
