import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type ChangePresentation,
  type StoryPublication,
  type StoryView,
  storyRevision,
} from '../../../shared/records/changeStory.ts';
import { presentationBodyLimit } from '../../../shared/story/descriptionLimits.ts';
import { presentationMarkdownText } from '../../../shared/story/storyMarkdown.ts';
import { holdsRegion, storyRegion, wordsAroundStory } from '../../../shared/story/storyRegion.ts';
import type { HostedDestination } from '../../../shared/words/storyDestination.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { branchAtHost } from '../../forge/branchAtHost.ts';
import { certainlyFailed } from '../../forge/failures.ts';
import type { Forge, ForgeChange } from '../../forge/forge.ts';
import { followsNaming, type NamingRule } from '../../git/naming.ts';
import { sha256Of } from './stagedStory.ts';
import { presentationContentHash, type StoryLedger } from './storyLedger.ts';

export interface PublishAsk {
  readonly revision: number;
  readonly forge: Forge;
  readonly branch: string;
  /** How the change's checks stand; "pending" where nobody has looked. */
  readonly checks?: string;
  /** The branch to merge into, when it is not the usual one. */
  readonly base?: string | undefined;
  readonly draft?: boolean;
  /** Called once with the version, when nothing known speaks against the publication; what it throws stops it. */
  readonly beforePublish?: (head: string) => void | Promise<void>;
  /** Opens again although an earlier opening's outcome is unknown. */
  readonly retryOpening?: boolean | undefined;
  /** The digests of the pictures to send again although an earlier upload's outcome is unknown. */
  readonly retryUploads?: readonly string[] | undefined;
  /** The revision whose words this one repeats at a newer version. */
  readonly refreshOf?: number | undefined;
  /** Of a contribution: that an AI helped, and what an independent review and a live validation found. */
  readonly disclosure?: string | undefined;
  readonly attests?: string | undefined;
}

export interface PublishPlace {
  /** The change has no description of its own: its batch's tells the story. */
  readonly onBranch?: boolean;
  readonly ledger: StoryLedger;
  readonly mediaDir: string;
  /** By which the story is found in the change's description. */
  readonly storyId: string;
  readonly committedHead: () => Promise<string>;
  readonly namingRule: () => NamingRule | null;
}

const CODE_CHANGED =
  'The code changed after this story was prepared. Save the story anew with prepare_change, at the committed version.';
/** As long as the addresses that hosts give to uploads. */
const ANY_ADDRESS = `https://${'x'.repeat(110)}`;

/**
 * Publishes a saved story as the description of its branch's change. Whatever can be known to speak against it does so
 * before anything is sent, and what was sent without an answer is read back and never sent again unasked.
 */
export async function publishStory(place: PublishPlace, ask: PublishAsk): Promise<ForgeChange> {
  const story = storyRevision(place.ledger.record, ask.revision);
  if (story === undefined) throw new Error(`This change has no story revision ${ask.revision}.`);
  return new Publishing(place, ask, story).run();
}

interface KeptFile {
  readonly view: StoryView;
  readonly digest: string;
  readonly bytes: Uint8Array;
}

class Publishing {
  readonly #place: PublishPlace;
  readonly #ask: PublishAsk;
  readonly #story: ChangePresentation;

  constructor(place: PublishPlace, ask: PublishAsk, story: ChangePresentation) {
    this.#place = place;
    this.#ask = ask;
    this.#story = story;
  }

  async run(): Promise<ForgeChange> {
    const { forge, branch, beforePublish } = this.#ask;
    const files = await keptFiles(this.#story, this.#place.mediaDir);
    const destination = await this.#destination();
    await this.#requireSameCode();
    const uploads = destination.media === 'card-only' || !forge.attachments ? [] : files;
    const sent = new Set(uploads.map(({ digest }) => digest));
    this.#requireRoom(
      this.#description(this.#region((digest) => (sent.has(digest) ? ANY_ADDRESS : undefined))),
    );
    const { onBranch } = this.#place;
    const settled = onBranch ? undefined : await this.#readBack();
    if (settled) return settled;
    this.#requireSettledUploads(uploads);
    if (!onBranch) await this.#requireSelected();
    await beforePublish?.(this.#story.head);
    for (const file of uploads) await this.#upload(file, destination);
    await this.#requireSameCode();
    const { ledger } = this.#place;
    const region = this.#region((digest) => (sent.has(digest) ? ledger.receipt(digest)?.url : undefined));
    return onBranch ? this.#confirm(region) : this.#write(region, await forge.changeFor(branch));
  }

  /** Nothing is written on the host: what the story says there stands with the version that was pushed. */
  async #confirm(region: string): Promise<ForgeChange> {
    const { forge, branch } = this.#ask;
    const change = await pushedChange(forge, branch, region);
    if (change?.headSha !== this.#story.head) throw new Error(CODE_CHANGED);
    this.#place.ledger.confirm(this.#publicationOf(region), undefined);
    return change;
  }

  /** Where the story was meant to be seen, and still is. */
  async #destination(): Promise<HostedDestination> {
    const { forge } = this.#ask;
    const { destination: prepared } = this.#story;
    const now = await forge.storyDestination();
    if (now.kind === 'branch' || prepared === undefined || prepared.kind === 'branch') {
      throw new Error('This story was prepared for a project without pull requests. Prepare it anew.');
    }
    if (now.visibility !== prepared.visibility) {
      throw new Error(
        `The project's audience changed: it was ${prepared.visibility} when this story was prepared, and is ${now.visibility} now. Look at what the story shows, and prepare it anew.`,
      );
    }
    if (now.host !== prepared.host || now.fullName.toLowerCase() !== prepared.fullName?.toLowerCase()) {
      throw new Error(
        `The project is ${now.fullName} now, and this story was prepared for another. Prepare it anew.`,
      );
    }
    return { ...now, ...(prepared.uploads && { uploads: prepared.uploads }) };
  }

  async #requireSameCode(): Promise<void> {
    if ((await this.#place.committedHead()) !== this.#story.head) throw new Error(CODE_CHANGED);
  }

  #requireRoom(description: string): void {
    const { kind, place } = this.#ask.forge;
    const limit = presentationBodyLimit(kind);
    if (description.length <= limit) return;
    const [length, most] = [description.length, limit].map((count) => count.toLocaleString('en'));
    throw new Error(
      `The story takes ${length} characters as a description, and ${place} takes at most ${most}. Tell it in fewer words.`,
    );
  }

  #requireSettledUploads(uploads: readonly KeptFile[]): void {
    const { retryUploads = [], forge } = this.#ask;
    const open = uploads.find(
      ({ digest }) =>
        this.#place.ledger.receipt(digest)?.state === 'uncertain' && !retryUploads.includes(digest),
    );
    if (open === undefined) return;
    throw new Error(
      `${open.view.file} may already exist on ${forge.place}: it was sent, and no answer came. Nothing was sent now. To send it again, which may leave a possible orphan there, call open_change with retryUploads ["${open.digest}"].`,
    );
  }

  /** A story that was meant for one pull request opens no other in its place. */
  async #requireSelected(): Promise<void> {
    const { forge, branch } = this.#ask;
    const selected = this.#place.ledger.record?.opening?.selectedRequest;
    if (selected === undefined || (await forge.changeFor(branch))?.number === selected) return;
    const request = forge.kind === 'gitlab' ? 'merge request' : 'pull request';
    throw new Error(`The selected ${request} is not open for this branch. No replacement will be opened.`);
  }

  async #upload({ view, digest, bytes }: KeptFile, destination: HostedDestination): Promise<void> {
    const { ledger } = this.#place;
    const before = ledger.receipt(digest);
    if (before?.state === 'confirmed') return;
    const { attachments } = this.#ask.forge;
    if (attachments === undefined) return;
    const name = view.asset ?? view.file;
    const attachment = { name, mimeType: view.mimeType ?? 'application/octet-stream', bytes, sha256: digest };
    ledger.keepReceipt({ digest, state: 'uncertain', ...(before && { possibleOrphan: true }) });
    try {
      const { url } = await attachments.upload(destination, attachment);
      ledger.keepReceipt({ digest, state: 'confirmed', url, ...(before && { possibleOrphan: true }) });
    } catch (error) {
      // What a first try may have left there is still unknown.
      if (certainlyFailed(error)) before ? ledger.keepReceipt(before) : ledger.dropReceipt(digest);
      throw error;
    }
  }

  #region(addressOf: (digest: string) => string | undefined): string {
    const { checks = 'pending', disclosure, attests } = this.#ask;
    const { projectText } = this.#story;
    const telling = this.#isContribution
      ? { addressOf, checks, disclosure, attests }
      : { addressOf, checks, projectText };
    return storyRegion(this.#place.storyId, presentationMarkdownText(this.#story, telling));
  }

  /** The region alone, between the words that stand around the story already, or under those that another's project asks for. */
  #description(region: string, change?: ForgeChange): string {
    const around = change && wordsAroundStory(change.body, this.#place.storyId);
    if (around) return around.before + region + around.after;
    const { projectText } = this.#story;
    return this.#isContribution && projectText ? `${projectText.trim()}\n\n${region}` : region;
  }

  get #isContribution(): boolean {
    return this.#ask.forge.location.source !== undefined;
  }

  /**
   * Settles an earlier write whose outcome is unknown by what the host shows. Answers the change where that write was
   * this very one.
   */
  async #readBack(): Promise<ForgeChange | undefined> {
    const { ledger } = this.#place;
    const { publication, published } = ledger.record ?? {};
    const { isOpeningUnknown } = ledger;
    if (publication?.state !== 'uncertain' && !isOpeningUnknown) return undefined;
    const { forge, branch, retryOpening } = this.#ask;
    const change = await forge.changeFor(branch);
    if (isOpeningUnknown && change === null && !retryOpening) throw new Error(unknownOpening(forge, branch));
    if (publication?.state !== 'uncertain') return undefined;
    if (change && holdsRegion(change.body, publication.region ?? '')) {
      ledger.confirm(publication, change.number);
      const isThis = publication.revision === this.#story.revision && publication.head === this.#story.head;
      return isThis ? change : undefined;
    }
    if (publication.number === undefined) return undefined;
    ledger.publicationIs(published);
    if (change === null) return undefined;
    const isLast = published?.region !== undefined && holdsRegion(change.body, published.region);
    throw new Error(
      isLast
        ? `The last confirmed story is still the description of ${forge.label(change)}: the newer one did not arrive. Call again to send it.`
        : `The description of ${forge.label(change)} was changed on ${forge.place}, and does not show the story that was sent. Call again to put the story there.`,
    );
  }

  async #write(region: string, change: ForgeChange | null): Promise<ForgeChange> {
    const { ledger } = this.#place;
    const publication = this.#publicationOf(region);
    const title = change === null ? undefined : this.#newTitle(change);
    if (change && title === undefined && holdsRegion(change.body, region)) {
      ledger.confirm(publication, change.number);
      return change;
    }
    const description = this.#description(region, change ?? undefined);
    this.#requireRoom(description);
    ledger.publicationIs({ ...publication, ...(change?.number !== undefined && { number: change.number }) });
    try {
      const written = change
        ? await this.#replace(change, description, { region, title })
        : await this.#open(description);
      ledger.confirm(publication, written.number);
      return written;
    } catch (error) {
      if (certainlyFailed(error)) ledger.publicationIs(undefined);
      throw error;
    }
  }

  #publicationOf(region: string): StoryPublication {
    const { revision, head } = this.#story;
    const { refreshOf } = this.#ask;
    return {
      revision,
      head,
      state: 'uncertain',
      region,
      regionHash: sha256Of(region),
      contentHash: presentationContentHash(this.#story),
      ...(refreshOf !== undefined && { refreshOf }),
    };
  }

  #open(body: string): Promise<ForgeChange> {
    const { forge, branch, base, draft } = this.#ask;
    const { title } = this.#story;
    return forge.openChange({ branch, title, body, ...(base && { base }), ...(draft && { draft }) });
  }

  /**
   * The change takes the story's title with its first one. A title that a person gave it on the host since then stays,
   * unless it could not be merged under that.
   */
  #newTitle(change: ForgeChange): string | undefined {
    const { title } = this.#story;
    const { published, revisions = [] } = this.#place.ledger.record ?? {};
    const last = revisions.find(({ revision }) => revision === published?.revision)?.title;
    const isOurs =
      last === undefined || last === change.title || !followsNaming(change.title, this.#place.namingRule());
    return isOurs && title !== change.title ? title : undefined;
  }

  async #replace(
    change: ForgeChange,
    body: string,
    { region, title }: { readonly region: string; readonly title: string | undefined },
  ): Promise<ForgeChange> {
    const { forge, branch } = this.#ask;
    await forge.updateChangeBody(change, body, title);
    const shown = await forge.changeFor(branch).catch(() => null);
    if (shown && holdsRegion(shown.body, region)) return shown;
    // A host's lists may lag behind what it has just confirmed.
    if (shown === null || shown.body === change.body)
      return { ...change, body, title: title ?? change.title };
    throw new Error(
      `The story was sent to ${forge.label(change)}, and ${forge.place} shows other words. Call again to put it there.`,
    );
  }
}

/** A pushed branch as a change without a pull request, which says what its batch will; nothing where it isn't there. */
export async function pushedChange(forge: Forge, branch: string, body = ''): Promise<ForgeChange | null> {
  const headSha = await branchAtHost(forge, branch);
  if (headSha === undefined) return null;
  return { branch, headSha, url: await forge.branchPage(branch), base: '', title: '', body, draft: false };
}

/** The pictures as they were when the story was told, each once. */
async function keptFiles({ views }: ChangePresentation, mediaDir: string): Promise<readonly KeptFile[]> {
  const files = new Map<string, KeptFile>();
  for (const view of views) {
    const { file, asset = '', uploadSha256: digest = '', poster } = view;
    const bytes = await keptBytes(file, join(mediaDir, asset), digest);
    if (poster) await keptBytes(poster.file, join(mediaDir, poster.asset), poster.sha256);
    files.set(digest, { view, digest, bytes });
  }
  return [...files.values()];
}

async function keptBytes(file: string, path: string, digest: string): Promise<Uint8Array> {
  const bytes = await unlessMissing(readFile(path));
  if (bytes !== undefined && sha256Of(bytes) === digest) return bytes;
  throw new Error(
    `The app's copy of ${file} is ${bytes ? 'changed' : 'gone or changed'} after inspection, so the story stays as it was published last. Prepare it anew.`,
  );
}

export function unknownOpening({ place }: Forge, branch: string): string {
  return `An opening for ${branch} was sent to ${place}, and no answer came. ${place} does not show it, but absence is not proof that it failed. Nothing was sent now. Look at the project's open changes; to open it again all the same, call open_change with retryOpening true.`;
}
