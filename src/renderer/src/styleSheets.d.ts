/**
 * Lets TypeScript accept imports of stylesheets, typing their contents as any.
 */
declare module '*.css';
