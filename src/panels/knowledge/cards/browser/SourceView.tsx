/*
 * Draws one piece of evidence as a figure: the caption says where it comes from, how its check
 * came out and when it was captured, and the text stands below. `SourceView` looks up the words
 * for the check, and `Origin` gives files, addresses and citations each their own form.
 */
import {
  formatDateTime,
  knowledgePanelCaptured,
  knowledgePanelCheckChanged,
  knowledgePanelCheckMissing,
  knowledgePanelCheckSame,
  knowledgePanelSourceArticle,
  knowledgePanelSourceDirty,
  knowledgePanelSourceQuote,
  knowledgePanelSourceReport,
} from '@ambrovex/contracts';
import type { Entry } from './askWords.ts';
import { Said } from './Said.tsx';

type Source = Entry['sources'][number];

/**
 * Holds functions, so the words are made at each drawing. The `Record` type demands a line for
 * each state of the check; `undefined` means that nothing is said.
 */
const CHECK_WORDS: Readonly<Record<Source['check'], (() => string) | undefined>> = {
  same: knowledgePanelCheckSame,
  changed: knowledgePanelCheckChanged,
  missing: knowledgePanelCheckMissing,
  'not-checked': undefined,
};
/**
 * Files are left out because `Origin` has returned before it looks here.
 */
const KIND_WORDS: Readonly<Record<Exclude<Source['kind'], 'file'>, () => string>> = {
  quote: knowledgePanelSourceQuote,
  article: knowledgePanelSourceArticle,
  report: knowledgePanelSourceReport,
};

/** Evidence as it was taken, and whether it still reads so. */
export function SourceView({ source }: { readonly source: Source }) {
  const { text, check, capturedAt } = source;
  const checked = CHECK_WORDS[check]?.();
  return (
    <figure className="know-source" data-know-check={check}>
      <figcaption>
        <span className="know-origin">
          <Origin source={source} />
        </span>
        {checked !== undefined && <span className="know-check-state">{checked}</span>}
        <time>{knowledgePanelCaptured({ when: formatDateTime(capturedAt) })}</time>
      </figcaption>
      <blockquote data-know-kind={source.kind}>
        <Said>{text}</Said>
      </blockquote>
    </figure>
  );
}

function Origin({ source: { kind, origin } }: { readonly source: Source }) {
  const { path, from, to, commit, changed, address, citation } = origin;
  if (kind === 'file') {
    // From 12 to 18 reads ":12–18"; from 12 with the end missing or also 12 reads ":12"; without a
    // start no lines are named.
    const lines = from === undefined ? '' : to === undefined || to === from ? `:${from}` : `:${from}–${to}`;
    return (
      <>
        <code>
          {path}
          {lines}
        </code>
        {commit !== undefined && <code className="know-commit">{commit.slice(0, 8)}</code>}
        {changed && <span>{knowledgePanelSourceDirty()}</span>}
      </>
    );
  }
  if (address !== undefined) return <a href={address}>{address}</a>;
  return <bdi>{citation ?? KIND_WORDS[kind]()}</bdi>;
}
