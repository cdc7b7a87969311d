import type { UrlUtilsGlobal } from '../../contracts/globals/utilities.ts';
import type { HomeChoice } from '../../contracts/tasks/composer/composer-autocomplete.ts';

export interface TypedOnHome {
  readonly text: string;
  readonly choice: HomeChoice | null | undefined;
  readonly hasAttachments: boolean;
}

/** The address that Enter would open, or the empty text when it would start a task. */
export function homeNavigationAddress(
  { text, choice, hasAttachments }: TypedOnHome,
  { directBrowserUrl }: Pick<UrlUtilsGlobal, 'directBrowserUrl'>,
): string {
  if (hasAttachments || choice?.kind === 'ask') return '';
  return choice?.value || directBrowserUrl(text);
}
