import type { HomeChoice } from '../../contracts/tasks/composer/composer-autocomplete.ts';
import { directBrowserUrl } from '../../page/utilities/url-utils.ts';

export interface TypedOnHome {
  readonly text: string;
  readonly choice: HomeChoice | null | undefined;
  readonly hasAttachments: boolean;
}

/** The address that Enter would open, or the empty text when it would start a task. */
export function homeNavigationAddress({ text, choice, hasAttachments }: TypedOnHome): string {
  if (hasAttachments || choice?.kind === 'ask') return '';
  return choice?.value || directBrowserUrl(text);
}
