import { textOf } from '#shared/checks.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';

/** What the page's own click handling reads from an action's button. */
export function actionAttributes(action: MessageAction, messageId: string) {
  return {
    'data-command': action.command || undefined,
    'data-continuation': action.continuation || undefined,
    'data-authorization-url': action.authorizationUrl || undefined,
    'data-authorization-mode': action.authorizationMode || undefined,
    'data-provider': textOf(action.provider) || undefined,
    'data-browser-mode': action.browserMode || undefined,
    'data-permission': encodedPermission(action) || undefined,
    'data-file-path': textOf(action.filePath) || undefined,
    'data-run-id': textOf(action.runId) || undefined,
    'data-owner-message-id': messageId || undefined,
  };
}

export function encodedPermission({ permission }: MessageAction): string {
  return permission ? encodeURIComponent(JSON.stringify(permission)) : '';
}
