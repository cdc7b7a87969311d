import type { ConversationMessage, MessageAction } from '../../contracts/tasks/conversation/conversation.ts';

/** What these actions offer to go on with after a sign-in, if they do. */
export const signInOf = (actions: readonly MessageAction[] = []): string | undefined =>
  actions.find(({ continuation }) => continuation === 'login_complete')?.command;

/** Whether the request of an answer still waits for its sign-in, whatever was asked for since. */
export function waitsForSignIn(
  { turnId, signIns }: ConversationMessage,
  later: readonly ConversationMessage[],
): boolean {
  const open = later.findLast((message) => message.signIns)?.signIns ?? signIns;
  return turnId !== undefined && open?.includes(turnId) === true;
}
