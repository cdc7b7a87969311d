// Faults of the page that the compiler must refuse. Nothing runs this file.

import type { ButtonActions, MessageAction } from './tasks/conversation/conversation.ts';

// @ts-expect-error: a button under an answer with a name that nobody offers, which would not be drawn
export const save: MessageAction = { label: 'Save', action: 'save_task_as_automation' };
// @ts-expect-error: a forgotten one
export const offered: ButtonActions<'open_site' | 'open_billing'> = { open_site: () => undefined };
