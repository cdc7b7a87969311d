/*
 * Follows conversations of Ask that belong to browser tabs: through switching, a reload and a
 * restart, from the list of recent tasks, across a redirect to another site, and in a private tab.
 * Local test sites serve the pages. Answers either echo the question or follow a script of the
 * agent's moves, so each expected message is known beforehand. The tests compare what the panel
 * shows with the saved tasks, the requests the sites received and, at the end, the files in the
 * user's folder.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startTestSite } from '#shell/testing/test-site.ts';
import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { click, complete, scriptAgent } from '../browser/scripted-agent.ts';
import { expect, test } from '../fixture/test.ts';
import { ask, asked, echoAnswers, openAsk, PATIENT, SLOW, visit } from './ask-fixture.ts';

test(
  'each tab keeps its own conversation through switching, a reload and a restart',
  SLOW,
  async ({ launch, service }) => {
    await using tea = await startTestSite({ '/': '<title>Tea</title><p>Green tea.' });
    await using jam = await startTestSite({ '/': '<title>Jam</title><p>Plum jam.' });
    const answers = echoAnswers(service);
    const application = launch();
    // Assigned again after the restart. The helpers below read this variable when they are called,
    // so they work on the new window without a change.
    let ui = await (await application.firstWindow()).page();
    async function expectBeside(title: string, messages: string[]): Promise<void> {
      await ui.getByRole('tab', { name: title }).click();
      await expect.poll(asked(ui), PATIENT).toEqual(messages);
    }

    await visit(ui, tea.origin, 'Tea');
    await openAsk(ui);
    await ask(ui, 'pour slowly');
    await expect.poll(asked(ui), PATIENT).toEqual(['pour slowly', 'Well,']);
    // The microphone is off meanwhile. Whoever presses it writes on all the same.
    await ui.locator('#browser-assistant-voice:disabled').click({ force: true });
    await ui.locator('#browser-assistant-command:focus').waitFor();
    // The first answer is still being written, so this one is queued. Editing takes it back into
    // the field, and Enter queues it once more.
    await ask(ui, 'and milk');
    await ui.getByRole('button', { name: 'Edit queued follow-up' }).click();
    await expect.poll(() => ui.inputValue('#browser-assistant-command')).toBe('and milk');
    await ui.keyboard.press('Enter');
    await ui.getByRole('article', { name: 'Queued follow-up' }).waitFor();
    // From here on the tab holds a held-up answer, a queued question, a draft and a file. Each
    // must be found again after the other tab has been used.
    await ui.fill('#browser-assistant-command', 'unsent');
    const order = { name: 'order.txt', mimeType: 'text/plain', buffer: Buffer.from('Two tins') };
    await ui.setInputFiles('#chat-attachment-input', order);
    const attached = () => ui.getByRole('button', { name: 'Remove order.txt' });
    await attached().waitFor();

    await visit(ui, jam.origin, 'Jam');
    await ui.getByRole('heading', { name: 'How can I help with this page?' }).waitFor();
    // The draft belongs to the tab of Tea, so the one of Jam begins with an empty field.
    expect(await ui.inputValue('#browser-assistant-command')).toBe('');
    await ui.fill('#browser-assistant-command', 'which fruit');
    await ui.getByRole('button', { name: 'Key facts' }).click();
    await expect.poll(async () => (await asked(ui)()).length, PATIENT).toBe(2);
    // The button sends its own question and must leave alone what is typed but not sent.
    expect(await ui.inputValue('#browser-assistant-command')).toBe('which fruit');
    await ui.press('#browser-assistant-command', 'Enter');
    await expect.poll(async () => (await asked(ui)()).at(-1), PATIENT).toBe('Well, which fruit');
    // Kept for comparison: the answer in the other tab is finished next, and none of it may end up
    // here.
    const ofJam = await asked(ui)();
    answers.finish();
    const saved = () => ui.evaluate(async () => (await window.OrvanApi.json('/api/task-history')).tasks);
    // Both tasks must be done before the messages are compared again, or a late mix-up would go
    // unseen. The list has to have exactly two entries.
    await expect.poll(saved, PATIENT).toMatchObject([{ status: 'completed' }, { status: 'completed' }]);
    expect(await asked(ui)()).toEqual(ofJam);

    const ofTea = ['pour slowly', 'Well, pour slowly', 'and milk', 'Well, and milk'];
    // The queued question went out by itself once the first answer was whole, though its tab was
    // not in front.
    await expectBeside('Tea', ofTea);
    expect(await ui.inputValue('#browser-assistant-command')).toBe('unsent');
    // The conversation of Tea has to come first in the list. The empty object accepts any second
    // task, but there must be one.
    await expect.poll(saved, PATIENT).toMatchObject([{ preview: 'Well, and milk' }, {}]);

    await ui.reload();
    await expectBeside('Jam', ofJam);
    await expectBeside('Tea', ofTea);
    expect(await ui.inputValue('#browser-assistant-command')).toBe('unsent');
    // Waits for the end, so that the next launch starts from what was saved and not beside a
    // running application.
    await application.quit();
    ui = await (await launch().firstWindow()).page();
    await expectBeside('Jam', ofJam);
    await expectBeside('Tea', ofTea);
    // The draft may come back a little after the messages, hence the poll.
    await expect.poll(() => ui.inputValue('#browser-assistant-command'), PATIENT).toBe('unsent');
    await attached().waitFor();
  },
);

test('a conversation of Ask that is chosen among the recent tasks takes what is typed next', async ({
  application,
  service,
}) => {
  // Both pages have a field that takes the focus by itself. The check further down that the field
  // of Ask has it therefore means something.
  await using tea = await startTestSite({
    '/': '<title>Tea</title><p>Green tea.<input autofocus>',
    '/cup': '<title>Cup</title><p>A cup of tea.<input autofocus>',
  });
  echoAnswers(service);
  const ui = await (await application.firstWindow()).page();
  await visit(ui, tea.origin, 'Tea');
  await openAsk(ui);
  await ask(ui, 'pour');
  await expect.poll(asked(ui), PATIENT).toEqual(['pour', 'Well, pour']);
  // Moves the same tab on to another address, so the conversation began at one that the tab no
  // longer shows.
  await ui.fill('#browser-address', `${tea.origin}/cup`);
  await ui.keyboard.press('Enter');
  await ui.getByRole('tab', { name: 'Cup', selected: true }).waitFor();
  await ui.getByRole('tab', { name: 'New tab' }).click();
  await ui.getByRole('button', { name: 'Show recent tasks' }).click();
  await ui.locator('.task-switcher-item', { hasText: 'pour' }).click();
  await ui.locator('#browser-assistant-command:focus').waitFor();
  // In the tab where it stands, and not in another one with the address at which it began.
  await ui.getByRole('tab', { name: 'Cup', selected: true }).waitFor();
  expect(await asked(ui)()).toEqual(['pour', 'Well, pour']);
});

test(
  'the agent acts on the page from Ask, and a private tab leaves nothing',
  SLOW,
  async ({ application, service, userDataFolder }) => {
    await using till = await startTestSite({
      '/order': '<title>Thanks</title><h1>Ordered as number 12</h1>',
    });
    // The order is answered with a redirect to the other site. A 303 makes the browser fetch the
    // new address with GET, so the order itself is sent just once.
    await using shop = await startTestSite({
      '/': `<title>Shop</title><a href="/kettle">Kettle</a>`,
      '/kettle': '<title>Kettle</title><form method="post" action="/order"><button>Order</button></form>',
      '/order': (_, response) => void response.writeHead(303, { location: `${till.origin}/order` }).end(),
    });
    scriptAgent(service, {
      url: shop.origin,
      effect: 'state_change',
      task: { sends: true },
      moves: [
        click('navigate', 'Kettle', 'link'),
        click('commit', 'Order'),
        complete('It has the number 12.', /^Ordered/),
      ],
    });
    const ui = await (await application.firstWindow()).page();
    await visit(ui, shop.origin, 'Shop');
    await openAsk(ui);
    await ask(ui, 'Order the kettle');
    await ui.getByRole('heading', { name: 'Press “Order”' }).waitFor(PATIENT);
    const orders = () => shop.requests.filter(({ url }) => url === '/order');
    // The agent has come as far as the button, but the site has heard nothing yet: the order waits
    // for the approval.
    expect(orders()).toEqual([]);
    await ui.getByRole('button', { name: 'Approve' }).click();
    // The order ends on another site, and the conversation goes along.
    await expect.poll(async () => (await asked(ui)()).at(-1), PATIENT).toBe('It has the number 12.');
    await ui.getByRole('tab', { name: 'Thanks', selected: true }).waitFor();
    // One approval makes one order, and the panel is still open beside the other site.
    expect([orders().length, await ui.isVisible('#browser-assistant-panel')]).toEqual([1, true]);

    // "Open …" is done when the page is there.
    const task = { url_or_query: shop.origin };
    // Builds the planned turn with the service's own function, so the prepared answer has the form
    // that a real one has.
    const data = conversationPlan({ status: 'ready', action: 'open_url', task });
    service.reply('planConversationTurn', { result: { ok: true, data } });
    await ask(ui, 'Open the shop again');
    await ui.getByRole('tab', { name: 'Shop', selected: true }).waitFor(PATIENT);

    // A blank page gives a question no page, and is private all the same.
    echoAnswers(service);
    await ui.click('#browser-more-actions');
    await ui.getByRole('menuitem', { name: /private|incognito/i }).click();
    await ui.locator('.browser-incognito-indicator').waitFor();
    await ui.click('#browser-ask-orvan');
    await ui.fill('#browser-assistant-command', 'a zebra secret');
    // The text waits in the field as long as the tab is still being made.
    const send = () => ui.press('#browser-assistant-command', 'Enter').then(asked(ui));
    await expect.poll(send, PATIENT).toEqual(['a zebra secret', 'Well, a zebra secret']);
    // The files are read after the end, so that whatever is written while quitting is searched as
    // well.
    await application.quit();
    const files = (await readdir(userDataFolder, { recursive: true })).filter((name) =>
      name.endsWith('.json'),
    );
    const kept = await Promise.all(files.map((name) => readFile(join(userDataFolder, name), 'utf8')));
    // The kettle is the counter-check: as its conversation is found in the files, the search does
    // work, and not finding the zebra shows that the private one wasn't kept.
    expect(['Order the kettle', 'zebra'].map((text) => kept.join().includes(text))).toEqual([true, false]);
  },
);
