import { errorMessage } from '#shared/coded-error.ts';
import { feature } from '../core/registry.ts';

export const announce = (text: string) => feature('announcements').announce(text);

/** Shows why something that the user asked for failed. */
export function tellFailure(failure: unknown, fallback: string): void {
  feature('toast').show(errorMessage(failure) || fallback);
}
