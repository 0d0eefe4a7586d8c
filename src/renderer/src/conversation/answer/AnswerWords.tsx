import { type KeyboardEvent, useMemo } from 'react';
import { type Block, readAnswer } from '../../../../shared/answer/readAnswer.ts';
import type { Span } from '../../../../shared/answer/readSpans.ts';
import { CopyButton } from '../../accounts/CopyButton.tsx';
import { ignored } from '../../common/ignored.ts';
import { useRestWords } from '../../design/index.ts';
import './AnswerWords.css';

/** An agent's answer with its code, lists, emphases and links. Nothing in it loads or runs, whatever it says. */
export function AnswerWords({ text }: { readonly text: string }) {
  const blocks = useMemo(() => readAnswer(text), [text]);
  return <Blocks blocks={blocks} />;
}

function Blocks({ blocks }: { readonly blocks: readonly Block[] }) {
  // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
  return blocks.map((block, place) => <OneBlock key={place} block={block} />);
}

function OneBlock({ block }: { readonly block: Block }) {
  switch (block.kind) {
    case 'words':
      return (
        <p dir="auto">
          <Spans spans={block.spans} />
        </p>
      );
    case 'code':
      return <Code text={block.text} />;
    case 'list': {
      const items = block.items.map((item, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
        <li key={place} dir="auto">
          <Blocks blocks={item} />
        </li>
      ));
      return block.start === undefined ? <ul>{items}</ul> : <ol start={block.start}>{items}</ol>;
    }
  }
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

function Spans({ spans }: { readonly spans: readonly Span[] }) {
  // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
  return spans.map((span, place) => <OneSpan key={place} span={span} />);
}

function OneSpan({ span }: { readonly span: Span }) {
  switch (span.kind) {
    case 'text':
      return span.text;
    case 'code':
      return <code dir="ltr">{span.text}</code>;
    case 'emphasis':
      return (
        <em>
          <Spans spans={span.spans} />
        </em>
      );
    case 'strong':
      return (
        <strong>
          <Spans spans={span.spans} />
        </strong>
      );
    case 'link':
      return <Link {...span} />;
  }
}

/** Opens in the person's browser. The page knows no address: the engine looks up the host of a link before any press. */
function Link({ href, text }: Extract<Span, { readonly kind: 'link' }>) {
  const { trigger, words } = useRestWords<HTMLSpanElement>(href === text ? undefined : href);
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
        {text}
      </span>
      {words}
    </>
  );
}
