import type { HostArea } from '../area.ts';

export function create(): HostArea {
  return {
    answers: {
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
    },
  };
}
