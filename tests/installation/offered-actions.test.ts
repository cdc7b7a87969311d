/*
 * Compares the actions listed in an actual planning request with those that the shared definitions
 * allow in a chat without a connection.
 */
import { listOf, membersOf } from '#shared/checks.ts';
import { ACTION_DEFINITIONS, PLANNABLE_ACTION_IDS } from '#shared/turns/action-definitions.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

test('the model is offered every action that needs no connection', async ({ application, service }) => {
  // Filled by the reply while the turn is planned, hence the poll at the end.
  let offered: unknown[] = [];
  service.reply('planConversationTurn', ({ facts }) => {
    offered = listOf(membersOf(facts).actionCatalog).map((entry) => membersOf(entry).action);
    return answeredPlan(facts, 'A lot.');
  });
  const page = await (await application.firstWindow()).page();
  await say(page, 'What can you do?', 'start-command');
  // No surfaces means every surface. The order of the ids counts too, as arrays are compared item
  // by item.
  const expected = PLANNABLE_ACTION_IDS.filter((id) => {
    const { surfaces, connectionDomains } = ACTION_DEFINITIONS.get(id) ?? {};
    // The batch needs a Google client of the publisher's.
    return (!surfaces || surfaces.includes('chat')) && !connectionDomains && id !== 'send_email_batch';
  });
  await expect.poll(() => offered).toEqual(expected);
});
