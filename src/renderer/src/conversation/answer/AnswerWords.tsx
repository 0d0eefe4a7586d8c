import { createElement, type KeyboardEvent, type ReactNode, useMemo } from 'react';
import { wordsOf } from '../../../../shared/answer/plainLine.ts';
import { type AnswerElement, type AnswerPart, readAnswer } from '../../../../shared/answer/readAnswer.ts';
import { CopyButton } from '../../accounts/CopyButton.tsx';
import { ignored } from '../../common/ignored.ts';
import { useRestWords } from '../../design/index.ts';
import './AnswerWords.css';

/** Parts whose words may run the other way than those around them. */
const READ_BY_ITSELF = new Set(['h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'li', 'p', 'td', 'th']);
/** The page's own headings stand above those of an answer. */
const HEADINGS: Readonly<Record<string, string>> = { h1: 'h4', h2: 'h5', h3: 'h6', h4: 'h6', h5: 'h6' };

/** An agent's answer, its markdown drawn with the app's own elements. Nothing in it loads or runs, whatever it says. */
export function AnswerWords({ text }: { readonly text: string }) {
  const parts = useMemo(() => readAnswer(text), [text]);
  return <Parts parts={parts} />;
}

function Parts({ parts }: { readonly parts: readonly AnswerPart[] }) {
  return parts.map((part, place) =>
    // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
    typeof part === 'string' ? part : <Element key={place} element={part} />,
  );
}

function Element({ element }: { readonly element: AnswerElement }) {
  const { tag, parts, href, start, align } = element;
  if (tag === 'pre') return <Code text={wordsOf(parts)} />;
  if (href !== undefined) return <Link href={href} parts={parts} />;
  const inner = parts.length > 0 ? <Parts parts={parts} /> : undefined;
  if (tag === 'table') return <Table>{inner}</Table>;
  const dir = tag === 'code' ? 'ltr' : READ_BY_ITSELF.has(tag) ? 'auto' : undefined;
  return createElement(HEADINGS[tag] ?? tag, { dir, start, style: align && { textAlign: align } }, inner);
}

function Table({ children }: { readonly children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
    <div className="answer-table" tabIndex={0}>
      <table>{children}</table>
    </div>
  );
}

function Code({ text }: { readonly text: string }) {
  return (
    <div className="answer-code" dir="ltr">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard. */}
      <pre tabIndex={0}>
        <code>{text}</code>
      </pre>
      <div className="answer-code-copy">
        <CopyButton text={text} what="command" />
      </div>
    </div>
  );
}

/** Opens in the person's browser. The page knows no address: the engine looks up the host of a link before any press. */
function Link({ href, parts }: { readonly href: string; readonly parts: readonly AnswerPart[] }) {
  const { trigger, words } = useRestWords<HTMLSpanElement>(href === wordsOf(parts) ? undefined : href);
  const open = () => void ambrovex.app.openExternal(href).catch(ignored);
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    if (!event.repeat) open();
  };
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: an anchor needs the address, and a button never wraps. */}
      <span className="answer-link" role="link" tabIndex={0} onClick={open} onKeyDown={press} {...trigger}>
        <Parts parts={parts} />
      </span>
      {words}
    </>
  );
}
