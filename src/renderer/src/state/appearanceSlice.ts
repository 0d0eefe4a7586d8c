import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import {
  type Appearance,
  DEFAULT_AMBIENT_STYLE,
  DEFAULT_APPEARANCE,
} from '../../../shared/records/appearance.ts';
import { SettingSave } from './settingSave.ts';
import type { Slice } from './slice.ts';

/** One choice of the captain's about looks and sound, by the field that its control writes. */
export type AppearanceChoice = keyof Appearance;

export interface AppearanceSlice {
  /** How the window looks and sounds: what is saved, with the changes that are on their way. */
  readonly appearance: Appearance;
  /** Why the last change of a choice wasn't saved; its row in Settings shows it. */
  readonly appearanceErrors: Readonly<Partial<Record<AppearanceChoice, string>>>;

  readonly loadAppearance: () => Promise<void>;
  /** Takes the look that the home pushed after a write, in this window or another. */
  readonly applyAppearance: (appearance: Appearance) => void;
  /** Changes fields of the look at once, and saves them together; false when the home refused. */
  readonly changeAppearance: (choice: AppearanceChoice, change: AppearanceChange) => Promise<boolean>;
  /** A theme in use gives way to the base's own colours. */
  readonly removeOwnColorTheme: (id: string) => Promise<boolean>;
  /** A style that plays gives way to the usual one. */
  readonly removeAmbientOwnStyle: (id: string) => Promise<boolean>;
}

/** New values by field; undefined takes a field away. */
export type AppearanceChange = { readonly [Field in AppearanceChoice]?: Appearance[Field] | undefined };

export interface AppearanceApi {
  readonly settings: Pick<SteerwrightApi['settings'], 'getAppearance' | 'setAppearance'>;
}

export const appearanceSlice: Slice<AppearanceSlice, AppearanceApi> = ({ set, get, api }) => {
  /** What the home last said, without changes on their way. */
  let confirmed: Appearance = DEFAULT_APPEARANCE;
  let answers = 0;
  const onTheirWay = new Set<AppearanceChange>();
  const saves = new Map<AppearanceChoice, SettingSave<Appearance>>();
  let writes: Promise<unknown> = Promise.resolve();

  const show = () =>
    set({
      appearance: [...onTheirWay].reduce<Appearance>((look, change) => changed(look, change), confirmed),
    });
  const confirm = (appearance: Appearance) => {
    answers += 1;
    confirmed = appearance;
    return appearance;
  };
  const read = async () => {
    const before = answers;
    const appearance = await api.settings.getAppearance();
    return before === answers ? confirm(appearance) : confirmed;
  };
  /** Each write carries the whole look, so it must begin with what the one before it saved. */
  const write = (change: AppearanceChange) => {
    const saved = writes.then(async () =>
      confirm(await api.settings.setAppearance(changed(confirmed, change))),
    );
    writes = saved.catch(() => {});
    return saved;
  };
  const saveOf = (choice: AppearanceChoice) => {
    const known = saves.get(choice);
    if (known) return known;
    const save = new SettingSave<Appearance>({
      read,
      show: ({ error }) => {
        const { [choice]: _, ...others } = get().appearanceErrors;
        set({ appearanceErrors: error === null ? others : { ...others, [choice]: error } });
      },
    });
    saves.set(choice, save);
    return save;
  };

  return {
    appearance: DEFAULT_APPEARANCE,
    appearanceErrors: {},

    async loadAppearance() {
      await read().catch(() => {});
      show();
    },

    applyAppearance(appearance) {
      confirm(appearance);
      show();
    },

    async changeAppearance(choice, change) {
      onTheirWay.add(change);
      show();
      const saved = await saveOf(choice).save(() => write(change));
      onTheirWay.delete(change);
      show();
      return saved;
    },

    removeOwnColorTheme(id) {
      const { ownColorThemes = [], colorTheme } = get().appearance;
      return get().changeAppearance('colorTheme', {
        ownColorThemes: ownColorThemes.filter((theme) => theme.id !== id),
        ...(colorTheme === id && { colorTheme: undefined }),
      });
    },

    removeAmbientOwnStyle(id) {
      const { ambientOwnStyles = [], ambientStyle } = get().appearance;
      return get().changeAppearance('ambientOwnStyles', {
        ambientOwnStyles: ambientOwnStyles.filter((style) => style.id !== id),
        ...(ambientStyle === id && { ambientStyle: DEFAULT_AMBIENT_STYLE }),
      });
    },
  };
};

function changed(look: Appearance, change: AppearanceChange): Appearance {
  const fields = Object.entries({ ...look, ...change }).filter(([, value]) => value !== undefined);
  return { theme: look.theme, ...Object.fromEntries(fields) };
}
