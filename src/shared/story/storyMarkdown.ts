import type { ChangePresentation, StoryView } from '../records/changeStory.ts';
import { escapeMarkdown, escapeProjectText } from './escapeMarkdown.ts';

export interface StoryTelling {
  /** Where the host keeps a picture or recording, by the digest of its bytes. One without an address is described. */
  readonly addressOf: (digest: string) => string | undefined;
  /** How the change's checks stood when the story was published. */
  readonly checks: string;
  /** The project's own words; left out where they stand above the story. */
  readonly projectText?: string | undefined;
  /** Says in a contribution that an AI helped. */
  readonly disclosure?: string | undefined;
  /** What an independent review and a live validation found, where both cover the version. */
  readonly attests?: string | undefined;
}

type Told = Pick<
  ChangePresentation,
  'why' | 'whatChanged' | 'before' | 'after' | 'verification' | 'views' | 'noPicture'
>;

/** A story as a change's description tells it, without the marks around it. */
export function presentationMarkdownText(story: Told, telling: StoryTelling): string {
  const { addressOf, checks, projectText, disclosure, attests } = telling;
  const shown = (side: 'before' | 'after') =>
    story.views
      .filter((view) => (view.side === 'before') === (side === 'before'))
      .map((view) => viewMarkdown(view, addressOf));
  const sections = [
    section('Why', written(story.why)),
    section('What changed', written(story.whatChanged)),
    section('Before', [...written(story.before), ...shown('before')]),
    section('After', [...written(story.after), ...shown('after'), ...written(noPicture(story))]),
    section('Checked', [...written(story.verification), `Checks when this was written: ${checks}.`]),
    projectText && escapeProjectText(projectText.trim()),
    disclosure && escapeMarkdown(disclosure),
    attests && escapeMarkdown(attests),
  ];
  return sections.filter(Boolean).join('\n\n');
}

function section(heading: string, parts: readonly string[]): string | undefined {
  return parts.length === 0 ? undefined : [`## ${heading}`, ...parts].join('\n\n');
}

function written(paragraphs: readonly string[]): readonly string[] {
  return paragraphs.filter((text) => text.trim() !== '').map((text) => escapeMarkdown(text.trim()));
}

function noPicture({ views, noPicture: reason }: Told): readonly string[] {
  return views.length === 0 && reason ? [reason] : [];
}

function viewMarkdown(view: StoryView, addressOf: StoryTelling['addressOf']): string {
  const { caption = view.file, uploadSha256: digest, mimeType = '' } = view;
  const address = digest && addressOf(digest);
  const words = escapeMarkdown(caption.replace(/\s+/g, ' ').trim());
  const isVideo = mimeType.startsWith('video/');
  if (!address) return `_${isVideo ? 'Recording' : 'Picture'}: ${words}_`;
  // GitHub plays a recording whose address stands on a line of its own; GitLab, whose addresses begin at its root, as a picture.
  return isVideo && !address.startsWith('/') ? `${words}\n\n${address}` : `![${words}](${address})`;
}
