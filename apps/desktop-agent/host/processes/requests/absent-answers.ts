import { BRAND_NAME } from '#shared/brand-config.ts';
import type { HostAnswers } from './handle-runtime-message.ts';

/** What the runtime hears of parts that the application is built without. */
export const ABSENT_ANSWERS = Object.freeze({
  'orvan-default-browser:read-status': () => ({
    status: {
      ok: true,
      available: false,
      isDefault: null,
      message: `${BRAND_NAME} cannot be the default browser on this computer.`,
    },
  }),
  'orvan-browsing-activity:summary': () => ({ ok: false, error: '' }),
  'orvan-browser:create-page': () => ({
    error: 'The browser window is not ready to lay out the task page.',
  }),
  'orvan-browser:render-lease': (request) =>
    request.operation === 'acquire' ? { targetId: request.targetId, token: null } : undefined,
  'orvan-browser:capture-viewport': ({ targetId }) => ({
    targetId,
    status: 'unavailable',
    reason: 'target_unavailable',
    image: null,
  }),
  'orvan-browser:resolve-page-target': () => ({ available: false, targetId: null }),
  'orvan-browser:devtools-context': () => ({ context: null }),
  'orvan-safari-import:request': () => ({
    result: {
      ok: false,
      reason: 'native_unavailable',
      error: 'Safari folder access is unavailable. Try again in the desktop app.',
    },
  }),
} satisfies Partial<HostAnswers>);
