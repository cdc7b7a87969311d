/*
 * Puts the list of answer actions and the grant-and-retry approval into the registry when it is
 * loaded.
 */
import { registerFeature } from '../core/registry.ts';
import { createAnswerActions } from './actions/answer-actions.ts';
import { createGrantPermissionAndRetry } from './approvals/approve-in-conversation.ts';

registerFeature('answerActionsListController', { init: createAnswerActions });
registerFeature('chatActionApproval', { createGrantPermissionAndRetry });
