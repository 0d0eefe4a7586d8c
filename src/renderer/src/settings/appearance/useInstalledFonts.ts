import { useCallback, useEffect, useState } from 'react';

declare global {
  /** Only browsers of the Chromium family have it, and only a press lets a page ask. */
  var queryLocalFonts: (() => Promise<readonly { readonly family: string }[]>) | undefined;
}

let known: readonly string[] | undefined;

/** The font families of this computer; undefined until they could be looked up. */
export function useInstalledFonts(): {
  readonly installed: readonly string[] | undefined;
  readonly look: () => void;
} {
  const [installed, setInstalled] = useState(known);
  const look = useCallback(() => {
    if (known) return;
    globalThis.queryLocalFonts?.().then(
      (fonts) => {
        known = [...new Set(fonts.map(({ family }) => family))].toSorted((one, other) =>
          one.localeCompare(other),
        );
        setInstalled(known);
      },
      () => {},
    );
  }, []);
  useEffect(look, [look]);
  return { installed, look };
}
