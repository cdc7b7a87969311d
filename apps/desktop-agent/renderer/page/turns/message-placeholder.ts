import { brandText } from '../utilities/brand-text.ts';

/** What the message box of a task says while the task asks for nothing in particular. */
export const messagePlaceholder = (isPrivate = false): string =>
  isPrivate ? 'Ask a private follow-up…' : brandText('Message {{BRAND_NAME}}…');
