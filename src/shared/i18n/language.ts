export * from './catalogLanguages.ts';
export * from './currentLanguage.ts';
export * from './formats.ts';
export * from './languageAttributes.ts';
export * from './languageChoice.ts';
