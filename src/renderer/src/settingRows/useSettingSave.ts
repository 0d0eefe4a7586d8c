import { useEffect, useRef, useState } from 'react';
import { onResync } from '../state/home/resyncReads.ts';
import { SettingSave, type SettingSaveState } from '../state/settingSave.ts';

export interface HeldSetting<Value>
  extends SettingSaveState<Value>,
    Pick<SettingSave<Value>, 'apply' | 'refresh' | 'save'> {}

/** Follows the home's pushes of a value, or of word that it changed, and gives back the end of it. */
export type FollowSetting<Value> = (setting: Pick<SettingSave<Value>, 'apply' | 'refresh'>) => () => void;

export interface SettingSaveHookOptions<Value> {
  readonly recoveryHint?: () => string;
  readonly follow?: FollowSetting<Value>;
}

/** A setting that a part of Settings holds as long as it is drawn: read at once, and again after a gap. */
export function useSettingSave<Value>(
  read: () => Promise<Value>,
  { recoveryHint, follow }: SettingSaveHookOptions<Value> = {},
): HeldSetting<Value> {
  const latest = useRef({ read, follow });
  latest.current = { read, follow };
  const [state, setState] = useState<SettingSaveState<Value>>({ value: null, error: null, saving: false });
  const [setting] = useState(() => {
    const save = new SettingSave<Value>({
      read: () => latest.current.read(),
      show: setState,
      ...(recoveryHint && { recoveryHint }),
    });
    return {
      apply: save.apply.bind(save),
      refresh: save.refresh.bind(save),
      save: save.save.bind(save),
    };
  });
  useEffect(() => {
    void setting.refresh();
    const ends = [onResync(() => setting.refresh()), latest.current.follow?.(setting)];
    return () => {
      for (const end of ends) end?.();
    };
  }, [setting]);
  return { ...state, ...setting };
}
