/*
 * Shows the styles as one group of radio buttons, family by family with the person's own at the
 * end, and below them a button to describe new music. What is checked comes from the shell store,
 * and a choice goes back through chooseStyle, so a row changes once the store has. While a message
 * would be refused, the button is disabled and gives the refusal as its title.
 */
import { type Ref, useId } from 'react';
import {
  ambientDescribe,
  ambientFamilyYours,
  ambientFoot,
  settingsSoundStyle,
} from '../../../shared/i18n/messages.ts';
import { AMBIENT_FAMILIES, ambientStyleName } from '../../../shared/words/ambientStyleName.ts';
import { CheckGlyph } from '../design/index.ts';
import { mainMessageRefusal } from '../state/composer/mainMessageRefusal.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { chooseStyle, describeMusic, isMusicOn, styleChoice } from './musicChoices.ts';
import './StyleList.css';

export interface StyleListProps {
  readonly ref?: Ref<HTMLDivElement>;
  /**
   * Called by the describe button alone: choosing a style leaves the list open, so that several
   * can be tried in turn.
   */
  readonly onClose: () => void;
}

/** All music there is, of which one plays. */
export function StyleList({ ref, onClose }: StyleListProps) {
  // Radio buttons of one name exclude each other; a name made for this list keeps it apart from
  // another one on the page.
  const name = useId();
  const chosen = useShellStore(({ appearance }) => styleChoice(appearance));
  const own = useShellStore(({ appearance }) => appearance.ambientOwnStyles);
  const isOn = useShellStore(({ appearance }) => isMusicOn(appearance));
  const refusal = useShellStore(mainMessageRefusal);
  // Ids become strings here, so both kinds of style can be compared with the chosen one in the
  // same way. Without own styles the last group is empty and is filtered out with its heading.
  // Labels serve as keys, so two groups may not share one.
  const groups = [
    ...AMBIENT_FAMILIES.map((family) => ({
      label: family.name(),
      styles: family.styles.map((id) => ({ id: String(id), label: ambientStyleName(id) })),
    })),
    { label: ambientFamilyYours(), styles: (own ?? []).map(({ id, name: label }) => ({ id, label })) },
  ];
  return (
    <div ref={ref} className="style-list" data-ambient-list data-on={isOn}>
      <div className="style-list-groups" role="radiogroup" aria-label={settingsSoundStyle()}>
        {groups
          .filter(({ styles }) => styles.length > 0)
          .map(({ label, styles }) => (
            <section key={label}>
              <h3>{label}</h3>
              <div>
                {styles.map((style) => (
                  <label key={style.id} className="style-list-row">
                    <input
                      type="radio"
                      className="kit-unseen"
                      name={name}
                      checked={style.id === chosen}
                      onChange={() => chooseStyle(shellStore.getState(), style.id)}
                    />
                    <span dir="auto">{style.label}</span>
                    {style.id === chosen && <CheckGlyph size={14} />}
                  </label>
                ))}
              </div>
            </section>
          ))}
      </div>
      <button
        type="button"
        className="style-list-row"
        disabled={refusal !== undefined}
        title={refusal}
        onClick={() => {
          onClose();
          describeMusic(shellStore.getState());
        }}
      >
        {ambientDescribe()}
      </button>
      <p>{ambientFoot()}</p>
    </div>
  );
}
