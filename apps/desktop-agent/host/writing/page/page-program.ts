// What websites get of the writing assistant: next to nothing, until somebody goes into a field there.
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { PageScript, PageView } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import { WRITING_PAGE_CHANNELS } from '../contract.ts';
import { createEditPlans } from './edit-plans.in-page.ts';
import { createEditorInput } from './editor-input.in-page.ts';
import { createFieldPlaces } from './field-places.in-page.ts';
import { createFieldText } from './field-text.in-page.ts';
import { createFields } from './fields.in-page.ts';
import { awaitFirstField } from './first-field.in-page.ts';
import { createHeldKeys } from './held-keys.in-page.ts';
import { createLaunchToolbar } from './launch-toolbar.in-page.ts';
import { createLists } from './lists.in-page.ts';
import { createTextChanges } from './text-changes.in-page.ts';
import { createTextEntry } from './text-entry.in-page.ts';
import { createTextHistory } from './text-history.in-page.ts';
import { runWritingPage } from './writing-page.in-page.ts';

const FIELD_FOUND = 'orvan-writing-page:field-found';
/** Where the waiting script takes the program, in the world that no page sees. */
const ENTRY = 'runWritingProgram';

export const MAIL_ORIGIN = 'https://mail.google.com';

export const writingPageScript: PageScript = {
  world: 'isolated',
  frames: 'all',
  source: `(host) => (${awaitFirstField})(host, ${JSON.stringify(FIELD_FOUND)}, ${JSON.stringify(ENTRY)})`,
};

export function writingPageProgram(mailOrigin = MAIL_ORIGIN): string {
  const parts = {
    createTextMeasures,
    createFields,
    createFieldText,
    createLists,
    createFieldPlaces,
    createEditPlans,
    createEditorInput,
    createHeldKeys,
    createTextHistory,
    createTextEntry,
    createTextChanges,
    createLaunchToolbar,
    shortcutKey,
  };
  const sources = Object.entries(parts).map(([name, part]) => `${name}: ${part}`);
  return `${ENTRY}((host, isOpening) => (${runWritingPage})(host, ${JSON.stringify(WRITING_PAGE_CHANNELS)},
    ${JSON.stringify(mailOrigin)}, { ${sources.join(', ')} }, isOpening))`;
}

/**
 * Brings the program to each frame in which somebody goes into a field for the first time. Gives what to wait for until
 * a view's latest one is there.
 */
export function provideWritingProgram(
  authorizedIpc: AuthorizedIpcRegistrar,
  parts: { readonly isTab: (view: PageView) => boolean; readonly mailOrigin?: string },
): (view: PageView) => Promise<void> {
  const underWay = new WeakMap<PageView, Promise<unknown>>();
  let program: string | undefined;
  createSurfaceIpc(authorizedIpc, ({ view }) => parts.isTab(view)).handle(
    FIELD_FOUND,
    async ({ view, frame }) => {
      program ??= writingPageProgram(parts.mailOrigin);
      const arrival = frame.evaluate(program);
      underWay.set(view, arrival);
      await arrival;
    },
  );
  return async (view) => void (await underWay.get(view)?.catch(() => {}));
}
