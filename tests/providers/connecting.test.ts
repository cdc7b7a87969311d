import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { serveMcp } from '../../apps/desktop-agent/src/providers/testing/mcp-server.ts';
import { serveOAuth } from '../../apps/desktop-agent/src/providers/testing/oauth-server.ts';
import { ACCEPTED, answersWith } from '../../apps/desktop-agent/src/providers/testing/planner-steps.ts';
import {
  openTestInternet,
  sendJsonReply,
} from '../../apps/desktop-agent/src/providers/testing/test-internet.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { openAsk, PATIENT, SLOW, visit } from '../ask/ask-fixture.ts';
import type { TestApplication } from '../fixture/application.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { drag, secondWindow } from '../tabs/tear-off.ts';
import { withPagesOn } from './pages-on-the-internet.ts';

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).last().click();

/** Gives the next page at such an address that it has not given before. */
function pageFinder(application: TestApplication) {
  const found = new Set<Page>();
  return async (address: RegExp) => {
    const browser = await application.browser();
    const pages = () => browser.contexts().flatMap((context) => context.pages());
    const page = await vi.waitUntil(
      () => pages().find((one) => !found.has(one) && address.test(one.url())),
      PATIENT,
    );
    found.add(page);
    return page;
  };
}

const decide = (consent: Page, name: 'Allow' | 'Deny') =>
  consent.getByRole('link', { name }).click({ noWaitAfter: true });

async function openConnections(ui: Page, next: ReturnType<typeof pageFinder>): Promise<Page> {
  await ui.click('#profile-menu-button');
  await ui.getByRole('menuitem', { name: /^Connections/ }).click();
  return next(/route=connections/);
}

const row = (page: Page, status: string) =>
  page.locator(`.connected-app[data-status=${status}]`).first().waitFor();

async function disconnect(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: `Disconnect ${name}` }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Disconnect / })
    .click();
  await row(page, 'disconnected');
}

test(
  'a task has its app connected and goes on; the Connections page removes it and gets it back',
  SLOW,
  async ({ launch, service, userDataFolder }) => {
    const internet = await openTestInternet();
    const oauth = serveOAuth(internet, { host: 'ada-login.vercel.app' });
    const server = serveMcp(internet, { oauth, endpoint: 'https://mcp.github.com/mcp' });
    const plan = {
      status: 'ready',
      action: 'sandboxed_browser_steps',
      service: 'github.com',
      effect: 'read',
    } as const;
    const task = { url_or_query: 'https://github.com/', connectionMode: 'provider' };
    service.reply('planConversationTurn', {
      result: { ok: true, data: conversationPlan({ ...plan, task }) },
    });
    service.reply('selectProviderToolStepWithAI', answersWith('list_notes'));
    service.reply('verifyTaskEvidenceWithAI', ACCEPTED);
    const application = launch(await withPagesOn(internet, userDataFolder));
    const next = pageFinder(application);
    const ui = await (await application.firstWindow()).page();
    // This build has no OAuth client for the official server, so the person names one of their own.
    await say(ui, 'List my notes', 'start-command');
    await press(ui, 'Connect GitHub');
    await press(ui, /Official/);
    await press(ui, /Connect a server endpoint directly/);
    await ui.getByLabel('MCP server URL').last().fill(server.endpoint);
    await press(ui, 'Connect server');
    await decide(await next(/interaction/), 'Allow');
    const answers = ui.locator('#messages').getByRole('paragraph').filter({ hasText: 'Buy milk' });
    await answers.waitFor();

    await oauth.revoke();
    await ui.locator('#command').click();
    await say(ui, 'List my notes');
    await press(ui, 'Reconnect Github');
    await decide(await next(/interaction/), 'Allow');
    await answers.nth(1).waitFor();

    const page = await openConnections(ui, next);
    await row(page, 'connected');
    await disconnect(page, 'Github');
    await press(page, /^Connect Github/);
    await decide(await next(/interaction/), 'Deny');
    await page.getByRole('button', { name: 'Retry' }).waitFor();
    await ui.getByRole('tab', { name: 'Connections' }).click();
    await press(page, 'Retry');
    await (await next(/interaction/)).close();
    await ui.getByRole('tab', { name: 'Connections' }).click();
    await page.getByText('Continue authorization').click();
    await decide(await next(/interaction/), 'Allow');
    await row(page, 'connected');
    await ui.getByRole('tab', { name: 'Connections', selected: true }).waitFor();

    await page.getByText('Connect a blog').click();
    await page.getByLabel('Hosting').selectOption('WordPress.com');
    await press(page, 'Connect WordPress.com');
    await ui.getByText('Find an MCP connection for wordpress.').first().waitFor();
  },
);

test('what is typed while an app is being connected is asked once it is', async ({ launch }) => {
  const internet = await openTestInternet();
  const isAwake = Promise.withResolvers<void>();
  const server = serveMcp({
    ...internet,
    serve: (host, site) =>
      internet.serve(host, async (request, response) => {
        await isAwake.promise;
        return site(request, response);
      }),
  });
  const ui = await (await launch(internet.env).firstWindow()).page();
  await ui.locator('#start-command:focus').waitFor();
  const agentId = 'orvanta.mcp_connection';
  await ui.evaluate(
    (id) => window.orvanBrowser?.internalAction?.({ type: 'launch-agent', agentId: id }),
    agentId,
  );
  await press(ui, /Connect a server endpoint directly/);
  await ui.getByLabel('MCP server URL').last().fill(server.endpoint);
  await press(ui, 'Connect server');
  await ui.locator('#command').click();
  await say(ui, 'List my notes');
  await ui.getByText('Queued: List my notes').waitFor();
  isAwake.resolve();
  const said = () =>
    ui
      .locator('#messages article')
      .evaluateAll((all) => all.map((one) => one.getAttribute('data-message-text') ?? ''));
  await expect.poll(said, PATIENT).toContain('List my notes');
  const texts = await said();
  expect(texts[texts.indexOf('List my notes') - 1]).toContain('Example is connected');
});

test(
  'beside a site, Ask offers its server, takes an API key, and follows what another window changes',
  SLOW,
  async ({ launch, service, userDataFolder }) => {
    const internet = await openTestInternet();
    const server = serveMcp(internet, { oauth: serveOAuth(internet) });
    const card = { title: 'Notes', remotes: [{ type: 'streamable-http', url: server.endpoint }] };
    internet.serve('example.com', ({ url }, response) =>
      url === '/'
        ? response.setHeader('content-type', 'text/html').end('<title>Notebook</title>')
        : sendJsonReply(response, card),
    );
    service.areas.providers.reachInternetWith(publicMcpFetch);
    const application = launch(await withPagesOn(internet, userDataFolder));
    const ui = await (await application.firstWindow()).page();
    await ui.locator('#start-command:focus').waitFor();
    // A new profile asks nobody about its sites until it has an account.
    await ui.evaluate(() => window.OrvanApi.json('/api/config/request', { method: 'POST' }));
    await visit(ui, 'https://example.com/', 'Notebook');
    await openAsk(ui);

    const offer = ui.getByRole('region', { name: 'Notes MCP connection' });
    await offer.getByRole('button', { name: 'Connect' }).click();
    const next = pageFinder(application);
    await decide(await next(/interaction/), 'Allow');
    await offer.getByText('Connected', { exact: true }).waitFor();
    await offer.getByText('Details').click();
    await offer.getByText('2 tools available').waitFor();

    await press(ui, 'More chat actions');
    await ui.getByText('Connect API').click();
    await ui.getByLabel('Connection name').fill('Weather');
    await ui.getByLabel('API base URL').fill('https://example.org');
    await ui.getByLabel('Allowed API paths').fill('/v1/, , /v2/');
    await ui.getByLabel('Access token').fill('a-secret-token');
    await press(ui, 'Save API access');
    await ui.getByRole('region', { name: 'Weather API connection' }).waitFor();
    expect(await ui.getByLabel('Access token').inputValue()).toBe('');

    const page = await openConnections(ui, next);
    await drag(ui, 'Notebook', { x: 400, y: 400 });
    const other = await (await secondWindow(application)).page();
    await other.getByRole('tab', { name: 'Notebook', selected: true }).waitFor();
    await other
      .getByRole('region', { name: 'Notes MCP connection' })
      .getByText('Connected', { exact: true })
      .waitFor();
    await disconnect(page, 'Notes');
    await other.getByText('Not connected', { exact: true }).waitFor();
  },
);
