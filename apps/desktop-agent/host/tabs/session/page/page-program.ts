import { linesInEditor } from '#shared/browser/editor-lines.in-page.ts';
import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import type { PageScript } from '#shell/types/index.ts';
import { changeBetween, isSetForPerson, noteUnsentText } from '../../closing/unsent-text.in-page.ts';
import { createChanges } from './changes.in-page.ts';
import { putBackChoices } from './early-choices.in-page.ts';
import { createEditorContent } from './editor-content.in-page.ts';
import { createEditorWriting } from './editor-writing.in-page.ts';
import { createFieldFinder } from './field-finder.in-page.ts';
import { createFieldReader } from './field-reader.in-page.ts';
import { type LeftPageParts, tellWhatIsLeft } from './left-page.in-page.ts';
import { createMetTexts } from './met-texts.in-page.ts';
import { createPuttingBack } from './putting-back.in-page.ts';
import { createScrolledPlace } from './scrolled-place.in-page.ts';
import { createSentTexts } from './sent-texts.in-page.ts';
import { createTextComparison } from './text-comparison.in-page.ts';
import { holdsWords } from './words-in-request.in-page.ts';

const PARTS: LeftPageParts = {
  createFieldReader,
  createFieldFinder,
  createChanges,
  createSentTexts,
  createScrolledPlace,
  createMetTexts,
  createEditorContent,
  createEditorWriting,
  createPuttingBack,
  putBackChoices,
  isSecret: isSecretField,
  isSetForPerson,
  linesInEditor,
  holdsWords,
};
const SOURCES = Object.entries(PARTS).map(([name, part]) => `${name}: ${part}`);

/** Has a page note what the person types, which it must know to tell what was left in it. */
export const NOTE_LEFT_TEXT: PageScript = {
  world: 'isolated',
  frames: 'all',
  source: `(host) => {
    const changeBetween = ${changeBetween};
    const parts = { ${SOURCES.join(', ')} };
    const typedInto = (${noteUnsentText})(host, changeBetween, parts.isSecret, parts.isSetForPerson);
    (${tellWhatIsLeft})(host, typedInto, (${createTextComparison})(changeBetween), parts);
  }`,
};
