/*
 * Builds the title and HTML body of the welcome card from a list of chapters and a list of
 * starters. A chapter's index becomes the data-chapter of its drawings, labels and sentence, and
 * the inlined script compares that number with the current step to mark parts as earlier or later.
 * The saved note is built once, while the module loads, so the tables that the builder reads must
 * stand above it.
 */
import { hookAttribute } from '../codeNames.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../common/htmlEscape.ts';
import { inLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import {
  welcomeActivitySays,
  welcomeBack,
  welcomeCardSays,
  welcomeCloneProject,
  welcomeCloneWords,
  welcomeFolder,
  welcomeFolderWords,
  welcomeNewProject,
  welcomeNewWords,
  welcomeNext,
  welcomePicture,
  welcomeStartWith,
  welcomeSteerwrightSays,
  welcomeTasksSays,
  welcomeTitle,
} from '../i18n/messages.ts';
import {
  ACTIVITY,
  CARD,
  MESSAGE_BOX,
  PICTURE,
  type PicturePart,
  placeStyle,
  STEERWRIGHT,
  TASKS,
} from './picture.ts';

import { WELCOME_SCRIPT, WELCOME_STYLE } from './welcomeSteps.ts';

interface Chapter {
  /** The parts that show from here on. */
  readonly parts: readonly PicturePart[];
  /**
   * Called while the note is built, so the sentence follows the language in force at that moment.
   */
  readonly says: () => string;
}

/**
 * Position is the chapter number, counted from 0: the message box and the card share number 1 and
 * so appear in the same step.
 */
const CHAPTERS: readonly Chapter[] = [
  { parts: [STEERWRIGHT], says: welcomeSteerwrightSays },
  { parts: [MESSAGE_BOX, CARD], says: welcomeCardSays },
  { parts: [TASKS], says: welcomeTasksSays },
  { parts: [ACTIVITY], says: welcomeActivitySays },
];
export const WELCOME_CHAPTERS = CHAPTERS.length;

/** The ways to begin, and the words that each puts in the message box. */
export const WELCOME_STARTERS: readonly { readonly label: () => string; readonly words: () => string }[] = [
  { label: welcomeCloneProject, words: welcomeCloneWords },
  { label: welcomeNewProject, words: welcomeNewWords },
  { label: welcomeFolder, words: welcomeFolderWords },
];

export interface WelcomeNote {
  readonly title: string;
  readonly body: string;
}

/** The card that greets a new captain, as it is saved; windows draw `welcomeNote` in its place. */
export const WELCOME_NOTE: WelcomeNote = inLanguage(SOURCE_LANGUAGE, welcomeNote);

/** The greeting in the current language. Without its script everything shows at once, and nothing asks for a press. */
export function welcomeNote(): WelcomeNote {
  // The index comes from the outer flatMap, so it counts chapters and not parts. Drawings go in as
  // raw SVG, unlike the labels and sentences, which are escaped as text.
  const drawings = CHAPTERS.flatMap(({ parts }, chapter) =>
    parts.map(({ drawing }) => `<g data-chapter="${chapter}">${drawing}</g>`),
  );
  const labels = CHAPTERS.flatMap(({ parts }, chapter) =>
    parts.map(
      ({ label, place }) =>
        `<span class="label" data-chapter="${chapter}" style="${placeStyle(place)}">${escapeHtmlText(label())}</span>`,
    ),
  );
  const says = CHAPTERS.map(
    (chapter, place) => `<p class="says" data-chapter="${place}">${escapeHtmlText(chapter.says())}</p>`,
  );
  // The words land in an attribute and the label in element text, so each gets its own kind of
  // escaping.
  const starters = WELCOME_STARTERS.map(
    ({ label, words }) =>
      `<button type="button" ${hookAttribute('draft')}="${escapeHtmlAttribute(words())}">${escapeHtmlText(label())}</button>`,
  );
  // The script comes last because it queries the elements above it as soon as it runs. It takes
  // the first two buttons in the steps as back and next, in that order, and finds the last chapter
  // by counting the i elements, so four chapters give a last index of 3.
  const body = [
    `<style>${WELCOME_STYLE}</style>`,
    '<div class="welcome">',
    `<div class="picture" dir="ltr"><svg viewBox="0 0 ${PICTURE.width} ${PICTURE.height}" role="img" aria-label="${escapeHtmlAttribute(welcomePicture())}">${drawings.join('')}</svg>${labels.join('')}</div>`,
    `<div class="words" aria-live="polite">${says.join('')}</div>`,
    `<div class="steps" hidden>${'<i aria-hidden="true"></i>'.repeat(WELCOME_CHAPTERS)}<span class="count">1 / ${WELCOME_CHAPTERS}</span>`,
    `<button type="button" data-step="back">${escapeHtmlText(welcomeBack())}</button>`,
    `<button type="button" data-step="next">${escapeHtmlText(welcomeNext())}</button></div>`,
    `<div class="starters"><span>${escapeHtmlText(welcomeStartWith())}</span>${starters.join('')}</div>`,
    '</div>',
    `<script>${WELCOME_SCRIPT}</script>`,
  ].join('');
  return { title: welcomeTitle(), body };
}
