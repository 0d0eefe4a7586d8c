import 'react';

declare module 'react' {
  interface CSSProperties {
    /** Design tokens and the properties that style sheets read. */
    [property: `--${string}`]: string | number | undefined;
  }
}
