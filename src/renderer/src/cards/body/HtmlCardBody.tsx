import { type ReactNode, type Ref, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import {
  cardViewDrawingsOff,
  cardViewFailed,
  cardViewStopped,
  designRetry,
} from '../../../../shared/i18n/messages.ts';
import { Button } from '../../design/index.ts';
import { type CardBody, cardBodyMarkup } from './bodyDocument.ts';
import { PrototypeBody, type PrototypeBodyProps, type ShownBody } from './PrototypeBody.tsx';
import './HtmlCardBody.css';

export interface HtmlCardBodyProps
  extends Pick<PrototypeBodyProps, 'card' | 'isAdmitted' | 'isFacts' | 'onEscape'> {
  /** The body is as it will look, or says why it can't be shown. */
  readonly onDrawn?: () => void;
  /** Whether there is a body to read now. */
  readonly onReadable?: (isReadable: boolean) => void;
  readonly ref?: Ref<ShownBody>;
}

/** One version of a body. */
interface Version {
  readonly source: string;
  readonly body: CardBody | undefined;
}

/**
 * A card's body, or a line of words where it can't be shown whole. A revised body is drawn behind the one that is read,
 * and takes its place once it is there.
 */
export function HtmlCardBody({
  card,
  isAdmitted,
  isFacts = false,
  onEscape,
  onDrawn,
  onReadable,
  ref,
}: HtmlCardBodyProps) {
  const source = sourceOf(card);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the source holds all of the card that is read here.
  const newest = useMemo<Version>(() => ({ source, body: bodyOf(card) }), [source]);
  const [read, setRead] = useState<Version>();
  const [isOff, setOff] = useState(false);
  const [stopped, setStopped] = useState<Version>();

  const isStopped = stopped === newest;
  const isHopeless = isStopped || newest.body === undefined;
  useEffect(() => {
    if (isHopeless) onDrawn?.();
  }, [isHopeless, onDrawn]);
  const isReadable = !isHopeless && read !== undefined;
  useLayoutEffect(() => onReadable?.(isReadable), [isReadable, onReadable]);
  if (newest.body === undefined) return <BodyNotice words={cardViewFailed()} />;
  if (isStopped) {
    return (
      <BodyNotice words={cardViewStopped()}>
        <Button size="sm" onClick={() => setStopped(undefined)}>
          {designRetry()}
        </Button>
      </BodyNotice>
    );
  }

  const versions = read && read !== newest ? [read, newest] : [newest];
  return (
    <>
      {(isOff || newest.body.isTooLarge) && <BodyNotice words={cardViewDrawingsOff()} />}
      <div className="card-html-body">
        {versions.map((version) => {
          const isRead = version === versions[0];
          return (
            version.body && (
              <div
                key={version.source}
                className="card-html-version"
                data-behind={!isRead || undefined}
                inert={!isRead}
                data-drawn={read !== undefined}
              >
                <PrototypeBody
                  ref={isRead ? (ref ?? null) : null}
                  card={card}
                  body={version.body}
                  isOff={isOff}
                  isAdmitted={isAdmitted && isRead}
                  isOutdated={version !== newest}
                  isFacts={isFacts}
                  {...(onEscape && { onEscape })}
                  onDrawn={() => {
                    setRead(version);
                    onDrawn?.();
                  }}
                  onRefused={() => setOff(true)}
                  onStopped={() => setStopped(version)}
                />
              </div>
            )
          );
        })}
      </div>
    </>
  );
}

/** What stands in a card's body, or over it, when its own markup can't be shown whole. */
export function BodyNotice({ words, children }: { readonly words: string; readonly children?: ReactNode }) {
  return (
    <p className="card-body-notice" role="status">
      <span>{words}</span>
      {children}
    </p>
  );
}

function sourceOf({ body, changes }: Card): string {
  return `${changes?.marks.join() ?? ''}|${body}`;
}

function bodyOf(card: Card): CardBody | undefined {
  try {
    return cardBodyMarkup(card);
  } catch (error) {
    console.error(`[cards] the body of ${card.id} can't be drawn:`, error);
    return undefined;
  }
}
