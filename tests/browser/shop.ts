import { startTestSite } from '#shell/testing/test-site.ts';
import { click, complete, scriptAgent } from './scripted-agent.ts';

/** A shop in which the agent orders, and says the number that it is told. */
export async function openShop(service: Parameters<typeof scriptAgent>[0]) {
  const site = await startTestSite({
    '/': '<title>Shop</title><form method="post" action="/order"><button>Order</button></form>',
    '/order': '<title>Thanks</title><h1>Ordered as number 12</h1>',
  });
  scriptAgent(service, {
    url: site.origin,
    effect: 'state_change',
    task: { sends: true },
    moves: [click('commit', 'Order'), complete('It has the number 12.', /^Ordered/)],
  });
  return site;
}
