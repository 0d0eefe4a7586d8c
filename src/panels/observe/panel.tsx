/*
 * Draws the list of sessions next to the conversation of the chosen one. The choice is only an id,
 * which each render checks against the newest list before Detail gets it. Detail is keyed by that
 * id, so another choice mounts it anew, with its own reads and scroll position.
 */
import {
  observePanelBanner,
  observePanelChoose,
  observePanelSessions,
  observePanelUnread,
  type PanelProps,
  useRead,
} from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { useState } from 'react';
import { Detail } from './Detail.tsx';
import { PanelsGroup } from './PanelsGroup.tsx';
import { usageLine } from './words.ts';
import './panel.css';

/** The agents' own conversations, as the models were served them and answered. */
export default function Observe({ reads }: PanelProps) {
  const { value: listed, error } = useRead(reads, 'observe.sessions', {});
  // Chosen before the list has come; if the list then has no such session, the words asking for a
  // choice stand there.
  const [chosen, choose] = useState('steerwright');
  // A session that leaves the list closes its detail, and one that returns opens it again, since
  // the id stays chosen.
  const isThere = listed?.sessions.some(({ id }) => id === chosen) === true;
  return (
    <div data-observe="">
      <p data-observe-banner="">{observePanelBanner()}</p>
      <div data-observe-sessions="">
        {listed && <PanelsGroup panels={listed.panels} />}
        <nav aria-label={observePanelSessions()}>
          {listed?.sessions.map(({ id, title, who, model, usage }) => (
            <button
              key={id}
              type="button"
              data-session={id}
              data-who={who}
              aria-current={id === chosen}
              onClick={() => choose(id)}
            >
              <strong>{title}</strong>
              <span>{[model, usageLine(usage)].filter(Boolean).join(' · ')}</span>
            </button>
          ))}
        </nav>
        {!listed && error && <Empty>{observePanelUnread({ reason: error.message })}</Empty>}
      </div>
      {isThere ? (
        <Detail key={chosen} id={chosen} reads={reads} />
      ) : (
        listed && <Empty>{observePanelChoose()}</Empty>
      )}
    </div>
  );
}
