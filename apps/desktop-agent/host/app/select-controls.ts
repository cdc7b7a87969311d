// The UI's select control, for the documents that the host writes itself.
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export { createSelectControl } from './select-control.in-page.ts';

const RENDERER = join(import.meta.dirname, '../../renderer');
const STYLE_SHEETS = ['styles/tokens.css', 'styles/controls.css'];

export const selectChevronMarkup =
  '<svg class="ui-select-chevron" width="16" height="16" viewBox="0 0 16 16" fill="none" stroke="currentColor" ' +
  'stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true" focusable="false">' +
  '<path d="m4 6 4 4 4-4"/></svg>';

/** The design tokens and the controls' styles, as the text of one style sheet. Fails when one is missing. */
export async function selectPresentationStyles(): Promise<string> {
  const sheets = STYLE_SHEETS.map((name) => {
    const source = join(RENDERER, 'public', name);
    return readFile(existsSync(source) ? source : join(RENDERER, 'dist', name), 'utf8');
  });
  return (await Promise.all(sheets)).join('\n');
}

/** Wraps the markup of a select element into the styled control. */
export function selectMarkup(select: string): string {
  const styled = select.replace(/<select\b[^>]*/i, (tag) =>
    /\sclass=["']/i.test(tag)
      ? tag.replace(/\sclass=["']/i, '$&ui-select-control ')
      : tag.replace(/<select/i, '$& class="ui-select-control"'),
  );
  return `<span class="ui-select">${styled}${selectChevronMarkup}</span>`;
}
