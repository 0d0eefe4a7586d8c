/*
 * Answers the API's calls by reading and changing the hosted projects directly. ROUTES pairs a
 * method and path with a handler, and most handlers are wrapped by ofProject, ofRequest or
 * ofPipeline, which look up what the path names and answer 404 when it isn't there. Replies are
 * shaped by the functions of answers.ts. Descriptions and notes pass through heard, so saving a
 * text can also merge.
 */
import { randomBytes } from 'node:crypto';
import { git } from '../gitRepos.ts';
import { type Answer, created, ok, page as pageOf } from '../hosts/answer.ts';
import type { Asked as AnyAsked, HostServer, Routes } from '../hosts/keyedHost.ts';
import {
  accountAnswer,
  jobAnswer,
  pipelineAnswer,
  projectAnswer,
  requestAnswer,
  simpleProjectAnswer,
} from './answers.ts';
import type { HostedJob, HostedPipeline, HostedProject, HostedRequest, MergeOrder } from './hostedProject.ts';

/** Where GitLab sends those who fetch an archive. */
export const STORAGE = 'cdn.artifacts.gitlab-static.net';

/** The fields that requests here can carry. */
interface Sent {
  readonly body?: string;
  readonly description?: string;
  readonly name?: string;
  readonly sha?: string;
  readonly source_branch?: string;
  readonly squash?: boolean;
  readonly squash_commit_message?: string;
  readonly state_event?: 'close' | 'reopen';
  readonly target_branch?: string;
  readonly target_project_id?: number;
  readonly title?: string;
  readonly url?: string;
}

/**
 * gitlab.ts imports the routes from here, so they know the server by this interface and needn't
 * import its class back.
 */
export interface Server extends HostServer<HostedProject> {
  readonly host: string;
  /** Archives lie at a storage of their own. */
  readonly hasStorage: boolean;
}

type Asked = AnyAsked<Server, Sent>;

interface AskedOfProject extends Asked {
  readonly project: HostedProject;
}

interface AskedOfRequest extends AskedOfProject {
  readonly request: HostedRequest;
}

type Route = (asked: Asked) => Answer;

/**
 * The wrappers are called while this object is being built. That works because they are function
 * declarations, which exist before their place in the file is reached; as const arrows they would
 * throw here.
 */
export const ROUTES: Routes<Server, Sent> = {
  'GET /user': ({ login }) => ok(accountAnswer(login)),
  'GET /projects': ({ server, login, query }) =>
    page(
      server.all
        .filter((project) => project.members.has(login) || project.owner === login)
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
        .map((project) => simpleProjectAnswer(server.host, project)),
      query,
    ),
  'GET /projects/{id}': ofProject(({ server, project, login }) =>
    ok(projectAnswer(server.host, project, login)),
  ),
  'GET /projects/{id}/forks': ofProject(({ server, project, login, query }) => {
    // Parents are compared by identity, so a fork of a fork is listed under the fork it came from,
    // not under the first project.
    const forks = server.all.filter(({ parent }) => parent === project);
    const asked = query.get('owned') === 'true' ? forks.filter(({ owner }) => owner === login) : forks;
    return page(
      asked.map((fork) => projectAnswer(server.host, fork, login)),
      query,
    );
  }),
  'POST /projects/{id}/fork': ofProject(({ server, project, login }) => {
    const fullName = `${login}/${project.name}`;
    // A fork keeps the project's name under the login: ann's fork of `team/tool` is `ann/tool`. If
    // she has a project of that name already, or forks her own, she gets 409 and nothing is made.
    if (server.all.some((other) => other.fullName === fullName)) {
      return refused(409, { name: ['has already been taken'] });
    }
    const fork = server.make(fullName, { private: project.isPrivate }, project);
    return created(projectAnswer(server.host, fork, login));
  }),
  'GET /projects/{id}/repository/branches/{branch}': ofProject(({ project, named }) => {
    const id = project.tip(named.branch ?? '');
    return id === undefined
      ? refused(404, '404 Branch Not Found')
      : ok({ name: named.branch, commit: { id } });
  }),
  'GET /projects/{id}/repository/tree': ofProject(({ project, query }) => {
    const folder = query.get('path') ?? '';
    const tree = `${query.get('ref') ?? project.defaultBranch}:${folder}`;
    // For `main:src` this runs `ls-tree main src`, which prints nothing when the path is absent,
    // while listing `main:src` itself would make git fail. The root has no entry to look up, so it
    // is taken as there.
    const isThere = folder === '' || git(project.dir, 'ls-tree', ...tree.split(':')) !== '';
    if (!isThere) return refused(404, '404 Tree Not Found');
    // Listing `main:src` gives names relative to that folder, which is why the folder is put
    // before them again below. The filter drops the empty piece that a last newline or an empty
    // listing leaves.
    const names = git(project.dir, 'ls-tree', '--name-only', tree).split('\n').filter(Boolean);
    return page(
      names.map((name) => ({ name, path: folder ? `${folder}/${name}` : name })),
      query,
    );
  }),
  'GET /projects/{id}/repository/commits/{sha}/diff': ofProject(({ project, named, query }) => {
    // A file with a name on one side only is told with that name as both its old and its new path.
    const files = project.changedFiles(named.sha ?? '').map(({ before, after }) => ({
      old_path: before ?? after,
      new_path: after ?? before,
      diff: '',
    }));
    return page(files, query);
  }),
  'GET /projects/{id}/merge_requests': ofProject(({ server, project, query }) => {
    const [branch, state] = [query.get('source_branch'), query.get('state')];
    // The filters run on the answers, not on the requests, because the query speaks in GitLab's
    // words: `state=opened` finds a request that is held as `open`. toReversed makes a copy, so
    // the project's own order stays.
    const found = project.pulls
      .toReversed()
      .map((request) => requestAnswer(server.host, project, request))
      .filter((request) => branch === null || request.source_branch === branch)
      .filter((request) => state === null || state === 'all' || request.state === state);
    return page(found, query);
  }),
  'POST /projects/{id}/merge_requests': ofProject(openRequest),
  'GET /projects/{id}/merge_requests/{iid}': ofRequest(({ server, project, request }) => {
    const pipeline = project.headPipeline(request);
    // The pipeline may have run in the fork that the branch comes from, and its project id and
    // link must name the project that holds it.
    const home = project.pipelines.some((one) => one === pipeline) ? project : request.from;
    return ok({
      ...requestAnswer(server.host, project, request),
      head_pipeline: pipeline ? pipelineAnswer(server.host, home, pipeline) : null,
    });
  }),
  'PUT /projects/{id}/merge_requests/{iid}': ofRequest((asked) => {
    const { server, project, request, login, sent } = asked;
    // Authors may change their own request even without the right to push to the project.
    if (request.login !== login && !project.mayPush(login)) return refused(403, '403 Forbidden');
    // The title is taken before the description, because merge refuses a draft: a title without
    // the mark, sent along with `/merge`, lifts the draft in time. Fields that weren't sent leave
    // the request as it was.
    if (sent.title !== undefined) Object.assign(request, titled(sent.title));
    if (sent.description !== undefined) request.body = heard(asked, request, sent.description);
    if (sent.target_branch !== undefined) request.base = sent.target_branch;
    if (sent.state_event === 'close') request.state = 'closed';
    request.updatedAt = Date.now();
    return ok(requestAnswer(server.host, project, request));
  }),
  'PUT /projects/{id}/merge_requests/{iid}/merge': ofRequest(({ server, project, request, login, sent }) => {
    // Whoever may not merge is answered like somebody without a sign-in.
    if (!project.mayPush(login)) return refused(401, '401 Unauthorized');
    // A null from merge means that it went through, and the answer then shows the merged state.
    const refusal = project.merge(request, orderOf(sent));
    return refusal
      ? refused(refusal.status, refusal.words)
      : ok(requestAnswer(server.host, project, request));
  }),
  'POST /projects/{id}/merge_requests/{iid}/notes': ofRequest((asked) => {
    const { server, request, login, sent } = asked;
    const body = heard(asked, request, sent.body ?? '');
    // Nothing is left to keep when a note was only commands, so no note is made and the answer has
    // no id. `/merge` with "Thanks" on the next line does leave a note, saying "Thanks".
    if (body === '') return { status: 202, body: { commands_changes: {}, summary: ['Merged.'] } };
    const note = { id: server.nextId(), login, body };
    request.comments.push(note);
    return created({ id: note.id, body });
  }),
  'PUT /projects/{id}/merge_requests/{iid}/notes/{note}': ofRequest((asked) => {
    // Names taken from the path are strings, so the number is turned into one to compare.
    const note = asked.request.comments.find(({ id }) => String(id) === asked.named.note);
    if (note === undefined) return refused(404, '404 Not found');
    note.body = heard(asked, asked.request, asked.sent.body ?? '');
    return ok({ id: note.id, body: note.body });
  }),
  'GET /projects/{id}/merge_requests/{iid}/pipelines': ofRequest(({ server, project, request, query }) =>
    page(
      [...new Set([project, request.from])].flatMap((home) =>
        home.pipelines
          .filter(({ ref }) => ref === request.branch || ref === `refs/merge-requests/${request.number}/head`)
          .map((pipeline) => pipelineAnswer(server.host, home, pipeline)),
      ),
      query,
    ),
  ),
  'GET /projects/{id}/pipelines': ofProject(({ server, project, query }) => {
    const sha = query.get('sha');
    const found = project.pipelines.filter((pipeline) => sha === null || pipeline.sha === sha);
    return page(
      found.map((pipeline) => pipelineAnswer(server.host, project, pipeline)),
      query,
    );
  }),
  'GET /projects/{id}/pipelines/{pipeline}': ofPipeline(({ server, project }, pipeline) =>
    ok(pipelineAnswer(server.host, project, pipeline)),
  ),
  'GET /projects/{id}/pipelines/{pipeline}/jobs': ofPipeline(({ server, project, query }, pipeline) =>
    page(
      pipeline.jobs.map((job) => jobAnswer(server.host, project, pipeline, job)),
      query,
    ),
  ),
  'GET /projects/{id}/jobs/{job}': ofPipeline(({ server, project }, pipeline, job) =>
    job ? ok(jobAnswer(server.host, project, pipeline, job)) : missing(),
  ),
  'GET /projects/{id}/jobs/{job}/trace': ofPipeline((_asked, _pipeline, job) => ({
    status: 200,
    bytes: Buffer.from(job?.log ?? ''),
  })),
  'GET /projects/{id}/jobs/{job}/artifacts': ofPipeline(({ server }, _pipeline, job) => {
    if (!job?.archive) return missing();
    if (!server.hasStorage) return { status: 200, bytes: job.archive };
    // GitLab's #stored compares this path and query letter for letter, so the two have to change
    // together.
    return { status: 302, headers: { location: `https://${STORAGE}/${job.id}?sig=signed` } };
  }),
  'POST /projects/{id}/uploads': ofProject(({ project, bytes }) => {
    // The multipart body is read by hand and taken to hold one file. In latin1 each byte is one
    // character, so binary content can't upset the search for the name.
    const [, name = ''] = /filename="([^"]*)"/.exec(bytes.toString('latin1')) ?? [];
    const start = bytes.indexOf('\r\n\r\n') + 4;
    // The content runs from the first blank line, whose four bytes are skipped, to the last line
    // break followed by two dashes, which begins the closing boundary. Searching from the end
    // keeps a file whole that has those bytes inside it.
    const content = bytes.subarray(start, bytes.lastIndexOf('\r\n--'));
    // The random folder keeps uploads of the same name apart. `my plan.png` becomes `my_plan.png`,
    // so the name needs no escaping in a link.
    const url = `/uploads/${randomBytes(16).toString('hex')}/${name.replace(/[^\w.+-]/g, '_')}`;
    project.uploads.set(url, content);
    return created({ id: 1, alt: name, url, full_path: `/-/project/${project.id}${url}`, markdown: '' });
  }),
  'GET /projects/{id}/releases/{tag}': ofProject(({ project, named }) => {
    const release = project.releases.find(({ tag }) => tag === named.tag);
    return release ? ok({ tag_name: release.tag, assets: { links: release.links } }) : missing();
  }),
  'POST /projects/{id}/releases/{tag}/assets/links': ofProject(({ project, named, sent }) => {
    const release = project.releases.find(({ tag }) => tag === named.tag);
    const link = { name: sent.name ?? '', url: sent.url ?? '' };
    // The link joins the release's own list, so the next GET of the release shows it.
    release?.links.push(link);
    return release ? created({ id: 1, ...link, link_type: 'other' }) : missing();
  }),
  'PUT /projects/{id}/packages/generic/{package}/{version}/{file}': ofProject(({ project, named, bytes }) => {
    // Uploading the same file of the same version again replaces the earlier bytes.
    project.packages.set(`${named.package}/${named.version}/${named.file}`, bytes);
    return created({ message: '201 Created' });
  }),
};

/**
 * The message is a string, a list, or an object of lists by field, depending on the refusal, hence
 * its loose type.
 */
export function refused(status: number, message: unknown): Answer {
  return { status, body: { message } };
}

export function missing(): Answer {
  return refused(404, '404 Not Found');
}

function page(items: readonly unknown[], query: URLSearchParams): Answer {
  return pageOf(items, query, 20);
}

/** A project by its full name or its number; one that the sign-in may not see isn't there for it. */
function ofProject(answer: (asked: AskedOfProject) => Answer): Route {
  return (asked) => {
    // Both sides are lowered, so `Team/Tool` and `team/tool` find the same project.
    const name = asked.named.id?.toLowerCase();
    const project = asked.server.all.find(
      ({ id, fullName }) => String(id) === name || fullName.toLowerCase() === name,
    );
    return project?.permissionOf(asked.login) ? answer({ ...asked, project }) : missing();
  };
}

/**
 * Being built on ofProject, this looks for the request only once the login is known to see the
 * project. The number counts within that project. Handlers get the request already refreshed, so
 * they judge its present head.
 */
function ofRequest(answer: (asked: AskedOfRequest) => Answer): Route {
  return ofProject((asked) => {
    const request = asked.project.pulls.find(({ number }) => String(number) === asked.named.iid);
    return request ? answer({ ...asked, request: asked.project.refresh(request) }) : missing();
  });
}

/**
 * Serves paths that name a pipeline and paths that name a job; for the latter it finds the
 * pipeline that the job is in.
 */
function ofPipeline(
  answer: (asked: AskedOfProject, pipeline: HostedPipeline, job?: HostedJob) => Answer,
): Route {
  return ofProject((asked) => {
    const { pipeline: pipelineId, job: jobId } = asked.named;
    for (const pipeline of asked.project.pipelines) {
      const job = pipeline.jobs.find(({ id }) => String(id) === jobId);
      // The id that the path lacks is undefined and equals no string. So `/jobs/31` can match only
      // by its job, and `/pipelines/5` only by its pipeline, with job left undefined.
      if (job || String(pipeline.id) === pipelineId) return answer(asked, pipeline, job);
    }
    return missing();
  });
}

/** A merge request is opened in the project that has its branch. */
function openRequest(asked: AskedOfProject): Answer {
  const { server, project: from, login, sent } = asked;
  // The path names the source project, and the target is that same one unless another's number was
  // sent. The right to push is asked of the source alone.
  const project = server.all.find(({ id }) => id === sent.target_project_id) ?? from;
  const { source_branch: branch = '', target_branch: base = '' } = sent;
  if (!from.mayPush(login)) return refused(403, '403 Forbidden');
  if (from.tip(branch) === undefined) return refused(400, { source_branch: ['does not exist'] });
  // Only an open request with the same source, branch and base stands in the way; after it is
  // closed or merged, the branch can be proposed again.
  const isOpen = project.pulls.some(
    (other) =>
      other.state === 'open' && other.from === from && other.branch === branch && other.base === base,
  );
  if (isOpen) return refused(409, ['Another open merge request already exists for this source branch']);
  const { title, draft } = titled(sent.title ?? '');
  const request = project.open({ login, from, branch, base, title, draft, body: '' });
  // The request is opened with an empty body first, because heard needs one that it can merge.
  // Putting the target project into asked makes heard ask for the right to push there, not in the
  // fork.
  request.body = heard({ ...asked, project }, request, sent.description ?? '');
  return created(requestAnswer(server.host, project, request));
}

/** A draft is one by the mark in its title. */
function titled(title: string) {
  // "draft: Tidy up" is kept as "Tidy up" with draft set, and requestAnswer puts "Draft: " back in
  // front. A mark further on in the title doesn't count.
  return { title: title.replace(/^draft: */i, ''), draft: /^draft:/i.test(title) };
}

/** GitLab carries out the commands in what is said, and keeps the rest. */
function heard({ project, login }: AskedOfProject, request: HostedRequest, words: string): string {
  // The command must fill its line from the start: `/merge` and `/merge now` count, `/merged`
  // doesn't. This expression has no g flag, so test keeps no position; the one below adds it to
  // strip each such line.
  const command = /^\/merge(?: .*)?$/im;
  // However many lines ask for it, one merge is tried, with the project's own choice on squashing.
  // The commands are removed from the text even when the login may not push or the merge is
  // refused.
  if (command.test(words) && project.mayPush(login)) project.merge(request, {});
  return words.replace(new RegExp(command, 'gim'), '').trim();
}

function orderOf(sent: Sent): MergeOrder {
  // Fields left undefined have a meaning in merge: without a sha the head isn't compared, and
  // without squash the project's option decides.
  return { sha: sent.sha, squash: sent.squash, squashMessage: sent.squash_commit_message };
}
