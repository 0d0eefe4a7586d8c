/*
 * Folds the settings sent with a reply into a native disclosure element, which keeps its own open
 * state and starts closed.
 */
import type { CardAnswer } from '../../../../shared/cards/answers.ts';
import {
  cardViewSettingChanged,
  cardViewSettingProposed,
  cardViewSettings,
} from '../../../../shared/i18n/messages.ts';
import { ChevronGlyph } from '../../design/index.ts';

/** What the captain had set in the card's preview when they replied, apart from their words. */
export function ReplySettings({ settings }: { readonly settings: readonly CardAnswer[] }) {
  // Names serve as keys, so they must differ within one reply. Values "a" and "b" read "a, b",
  // followed by whether the setting was changed or left as proposed.
  return (
    <details className="card-message-settings" data-reply-settings>
      <summary>
        <ChevronGlyph size={10} />
        {cardViewSettings({ count: settings.length })}
      </summary>
      <dl>
        {settings.map(({ name, values, changed }) => (
          <div key={name}>
            <dt dir="auto">{name}</dt>
            <dd dir="auto">
              {values.join(', ')}
              <span>{` · ${changed ? cardViewSettingChanged() : cardViewSettingProposed()}`}</span>
            </dd>
          </div>
        ))}
      </dl>
    </details>
  );
}
