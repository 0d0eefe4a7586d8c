/*
 * Turns the sources named for an entry into stored evidence, and later tells whether cited file
 * lines still stand. `captureSources` copies the text of each source, stamps it with a digest, the
 * actor and the time, and for a file goes through `capturedFile`, which confines the path, limits
 * the size and cuts out the lines. `gitFacts` adds the commit and whether the file differs from
 * it. `checkSource` compares the stored text with the files of today and needs no git.
 */
import { hash, randomUUID } from 'node:crypto';
import { lstat, readFile, realpath } from 'node:fs/promises';
import { relative, resolve, sep } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { KnowledgeSource } from '../../shared/records/knowledge.ts';
import type { SourceCheck } from '../../shared/records/knowledgeView.ts';
import { pathWithin } from '../common/pathWithin.ts';
import { gitAnswer } from '../git/gitProcess.ts';
import { actorId, type KnowledgeActor, KnowledgeRefusal } from './knowledgeActor.ts';
import type { SourceRequest } from './knowledgeRequest.ts';

const FILE_MAX_BYTES = 4 * 1024 * 1024;
/** A file is cited by a few of its lines: whoever reads the entry reads them too. */
const CITED_MAX_CHARS = 64 * 1024;

/** Takes the evidence of an entry as it is now, so that it can be read when its file has long changed. */
export async function captureSources(
  actor: KnowledgeActor,
  sources: readonly SourceRequest[],
  at: number,
): Promise<readonly KnowledgeSource[]> {
  // One source that is refused rejects the whole call, so no partial list of evidence comes back.
  // The results keep the order of the request.
  return Promise.all(
    sources.map(async (source) => {
      const { origin, text } = await captured(actor, source);
      const fields = { id: randomUUID(), kind: source.kind, origin, text };
      return { ...fields, digest: hash('sha256', text), actor: actorId(actor), capturedAt: at };
    }),
  );
}

async function captured(
  actor: KnowledgeActor,
  source: SourceRequest,
): Promise<Pick<KnowledgeSource, 'origin' | 'text'>> {
  if (source.kind === 'article') return { origin: { address: source.address }, text: source.text ?? '' };
  if (source.kind !== 'file') {
    const { text, citation } = source;
    return { text, origin: citation === undefined ? {} : { citation } };
  }
  // Files can be cited only by a crewmate that has a working copy; for anyone else the path is
  // refused before the disk is touched.
  if (actor.kind !== 'crewmate' || !actor.workingCopy) throw staysWithProject(source.path);
  return capturedFile(folderOf(actor.workingCopy), actor.project, source);
}

function folderOf(workingCopy: () => string): string {
  try {
    return workingCopy();
  } catch (error) {
    // A working copy that can't be named becomes a refusal, with the first error kept as its
    // cause.
    throw new KnowledgeRefusal(errorWords(error), { cause: error });
  }
}

async function capturedFile(
  workingCopy: string,
  project: string | undefined,
  { path, from = 1, to }: Extract<SourceRequest, { readonly kind: 'file' }>,
): Promise<Pick<KnowledgeSource, 'origin' | 'text'>> {
  const named = resolve(workingCopy, path);
  // The real place counts: a folder on the way may be a link that leads out.
  const real = await pathWithin(workingCopy, named).catch(() => undefined);
  // Looks at the path as named, not at its real place, so a file that is itself a link is refused
  // even when it leads to somewhere inside.
  const entry = real === undefined ? undefined : await lstat(named);
  if (real === undefined || !entry?.isFile()) throw staysWithProject(path);
  // The size is tested before the read, so that a huge file is never loaded.
  if (entry.size > FILE_MAX_BYTES) throw new KnowledgeRefusal(`${path} is too large to be cited.`);
  const content = await readFile(real, 'utf8');
  if (content.includes('\0')) throw new KnowledgeRefusal(`${path} holds no text that could be cited.`);
  const lines = content.split('\n');
  const last = Math.min(to ?? lines.length, lines.length);
  if (from > last) throw new KnowledgeRefusal(`${path} has no lines from ${from} to ${last}.`);
  const text = lines.slice(from - 1, last).join('\n');
  if (text.length > CITED_MAX_CHARS) {
    throw new KnowledgeRefusal(
      `Cite the lines of ${path} that matter: from ${from} to ${last} it is too much.`,
    );
  }
  // Both sides are real paths, since a working copy reached through a link would otherwise give a
  // path full of `..`. Forward slashes make the stored path the same on each platform.
  const place = relative(await realpath(workingCopy), real)
    .split(sep)
    .join('/');
  return {
    text,
    origin: {
      ...(project !== undefined && { project }),
      path: place,
      from,
      to: last,
      ...(await gitFacts(workingCopy, place)),
    },
  };
}

/** What git can't say, or never keeps, counts as changed: such evidence is never told as that of a commit. */
export async function gitFacts(
  workingCopy: string,
  path: string,
): Promise<{ readonly commit?: string; readonly changed: boolean }> {
  const head = await gitAnswer(workingCopy, ['rev-parse', '--verify', 'HEAD']);
  // `--ignored` makes an ignored file show up in the status, so that it counts as changed instead
  // of looking committed.
  const status = await gitAnswer(workingCopy, ['status', '--porcelain', '--ignored', '--', path]);
  return {
    ...(head.code === 0 && { commit: head.stdout.trim() }),
    changed: status.code !== 0 || status.stdout.trim() !== '',
  };
}

/** Whether cited lines still stand in their file, in one of the folders that may hold it. */
export async function checkSource(
  { kind, origin, text }: KnowledgeSource,
  folders: readonly string[],
): Promise<SourceCheck> {
  if (kind !== 'file' || origin.path === undefined || folders.length === 0) return 'not-checked';
  // The result only climbs: `missing` until a file is found, `changed` once one is found without
  // the lines, and `same` ends the search at once.
  let found: SourceCheck = 'missing';
  for (const folder of folders) {
    const real = await pathWithin(folder, origin.path).catch(() => undefined);
    const entry = real === undefined ? undefined : await lstat(real);
    if (real === undefined || !entry?.isFile()) continue;
    // A file beyond the limit is not read but taken as empty, so cited words are not found in it.
    const content = entry.size > FILE_MAX_BYTES ? '' : await readFile(real, 'utf8');
    // The line breaks around both texts make only whole lines match: `b` is found in `a\nb`, but
    // not in `ab`. The lines may have moved within the file and still count as the same.
    if (`\n${content}\n`.includes(`\n${text}\n`)) return 'same';
    found = 'changed';
  }
  return found;
}

function staysWithProject(path: string): KnowledgeRefusal {
  return new KnowledgeRefusal(
    `${path} can't be cited: only a plain file in a crewmate's own working copy can, and every other file stays with the project.`,
  );
}
