import { linesInEditor } from '#shared/browser/editor-lines.in-page.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';
import { selectStretch } from '../session/targets.in-page.ts';
import { noteCaret } from './own-caret.in-page.ts';
import { takeText } from './own-place.in-page.ts';

/**
 * Runs in a page before a task writes in a field. Where the person writes there, too, their keys wait, and they go on where
 * they were.
 */
export const TAKE_TEXT = withHelper(
  withHelper(createTextMeasures, withHelper(selectStretch, withHelper(linesInEditor, noteCaret))),
  takeText,
);
