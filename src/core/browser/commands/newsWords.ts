import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import type { OpenBrowser } from '../openBrowser.ts';
import type { CrewEyes } from '../reading/crewEyes.ts';

/** What a browser did between two commands, as the head of the next answer tells it. It is told once. */
export function newsOf(browser: OpenBrowser, eyes: CrewEyes): readonly string[] {
  const { selected, notices, earlier } = browser;
  const { moved } = selected;
  selected.moved = undefined;
  browser.earlier = undefined;
  return [
    ...(earlier === undefined
      ? []
      : [`Your earlier browser ${earlier}, so this is a fresh one with nothing signed in.`]),
    ...(moved === undefined ? [] : [`The page moved to ${eyes.address(moved)}.`]),
    ...noticeLines(notices.take(), eyes),
    ...(selected.chooser
      ? [`The page waits for a file: ${browserCommand('upload <path>')} attaches one.`]
      : []),
  ];
}

/** Why requests were refused, which a load that came to nothing tells at once. */
export function refusalsOf({ notices }: OpenBrowser, eyes: CrewEyes): readonly string[] {
  return noticeLines(notices.take(['refusals']), eyes);
}

function noticeLines(kept: ReturnType<OpenBrowser['notices']['take']>, eyes: CrewEyes): readonly string[] {
  return kept.flatMap(({ kind, texts, more }) => [
    ...(kind === 'errors' ? ['The page logged errors:'] : []),
    ...texts.map((text) => `- ${eyes.words(text)}`),
    ...(more > 0 ? [`- and ${more} more`] : []),
  ]);
}
