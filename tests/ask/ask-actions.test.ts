/*
 * Drives the Ask panel beside real pages: docked and floating, filling in a form from an uploaded
 * file, and sharing the keyboard with a website. A local test site serves the pages, and the
 * fixture's service gives prepared answers in place of a model. `ui` is the window's own page. The
 * floating panel is a page of its own, which `pageAt` finds by its address; settings are still
 * read and changed through `ui`. Messages and fields are then compared on whichever page shows the
 * panel.
 */
import { listOf, membersOf } from '#shared/checks.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { act, complete, scriptAgent } from '../browser/scripted-agent.ts';
import type { TestApplication } from '../fixture/application.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { eventually } from '../page-tools/browsing-fixture.ts';
import { ask, asked, echoAnswers, openAsk, PATIENT, SLOW, visit } from './ask-fixture.ts';

/**
 * The whole text is looked for in the first request to the agent, as proof that the contents of
 * the file got there and not just its name.
 */
const RESUME = 'Ada Byron, ada@example.org. Ten years of work on analytical engines and their programs.';

/**
 * Searches the pages of all contexts for one whose address contains the text, so both
 * '/ask-floating' and a full address work. The rejection makes `eventually` try again until such a
 * page exists.
 */
const pageAt = (application: TestApplication, text: string) =>
  eventually(async () => {
    const pages = (await application.browser()).contexts().flatMap((context) => context.pages());
    return (
      pages.find((page) => page.url().includes(text)) ?? Promise.reject(new Error(`No page shows ${text}.`))
    );
  });

test(
  'the panel floats, moves, and docks again in the middle of an answer; its chats are found again',
  SLOW,
  async ({ application, service }) => {
    await using site = await startTestSite({ '/': '<title>Tea</title><p>Green tea.' });
    const answers = echoAnswers(service);
    const ui = await (await application.firstWindow()).page();
    const setLayout = (layout: string) =>
      ui.evaluate((to) => window.orvanBrowser?.setUiPreference?.('askPanelLayout', to), layout);
    // An unset preference is read as "null", since `JSON.parse` would throw on an empty string.
    // The poll then simply finds no match yet.
    const placement = () =>
      ui.evaluate(() => JSON.parse(window.orvanBrowser?.getUiPreference?.('askFloatingPlacement') || 'null'));
    await visit(ui, site.origin, 'Tea');
    await setLayout('floating');
    await openAsk(ui);
    const floating = await pageAt(application, '/ask-floating');
    await floating.getByRole('button', { name: 'Summarize this page' }).waitFor();
    // The floating page lacks the host's interface, which is why the helpers above go through
    // `ui`.
    expect(await floating.evaluate(() => 'orvanBrowser' in window)).toBe(false);
    await ask(floating, 'pour slowly');
    // The answer stands at "Well," until `answers.finish()` is called, so the panel moves and
    // docks while it is under way.
    await expect.poll(asked(floating), PATIENT).toEqual(['pour slowly', 'Well,']);
    // Left in the field on purpose: it must turn up in the docked panel further down.
    await floating.fill('#browser-assistant-command', 'unsent');

    await floating.getByRole('button', { name: 'Move floating Ask' }).press('ArrowRight');
    await floating.getByRole('button', { name: 'Resize Ask from bottom right' }).press('Shift+ArrowRight');
    await expect.poll(() => floating.evaluate(() => innerWidth), PATIENT).toBe(432);
    // The placement that is kept must agree with what the page measures itself: 432 wide in both.
    await expect.poll(placement).toMatchObject({ side: 'left', y: 1, width: 432 });
    expect((await placement()).x).toBeGreaterThan(0);

    await setLayout('docked');
    await expect.poll(asked(ui), PATIENT).toEqual(['pour slowly', 'Well,']);
    answers.finish();
    const first = ['pour slowly', 'Well, pour slowly'];
    await expect.poll(asked(ui), PATIENT).toEqual(first);
    expect(await ui.inputValue('#browser-assistant-command')).toBe('unsent');

    await ui.getByRole('button', { name: 'New chat' }).click();
    await ui.getByRole('button', { name: 'Key facts' }).click();
    // `asked(ui)` gives a function that reads the messages, so it is called once more here. Entry
    // 1 is the answer, and since that repeats the question, it shows what the button asked.
    await expect
      .poll(async () => (await asked(ui)())[1], PATIENT)
      .toMatch(/^Well, What are the most important/);
    await ui.getByRole('button', { name: 'More chat actions' }).click();
    await ui.getByRole('menuitem', { name: 'Chat history' }).click();
    await ui.getByRole('button', { name: /^pour slowly/ }).waitFor();
    await ui.getByRole('button', { name: /^pour slowly/ }).click();
    await expect.poll(asked(ui), PATIENT).toEqual(first);

    // A floating page that goes away takes Ask with it, and the next one has the panel again.
    await setLayout('floating');
    await expect.poll(asked(floating), PATIENT).toEqual(first);
    // The page closes under the evaluation that closes it, so a rejection here is expected.
    await floating.evaluate(() => window.close()).catch(() => undefined);
    await openAsk(ui);
    // Looks the page up again on each try, as the old handle belongs to the closed page. Failures
    // count as no messages until the new one has loaded.
    await expect
      .poll(async () => asked(await pageAt(application, '/ask-floating'))().catch(() => []), PATIENT)
      .toEqual(first);

    // Files are chosen in the floating page itself: the press does not count for the window's.
    const next = await pageAt(application, '/ask-floating');
    await next.getByRole('button', { name: 'Add to prompt' }).click();
    // Listens before the click that opens the chooser; set up afterwards, the event could already
    // be over.
    const choosing = next.waitForEvent('filechooser');
    await next.getByRole('menuitem', { name: /^Attach files/ }).click();
    await (await choosing).setFiles({ name: 'tea.txt', mimeType: 'text/plain', buffer: Buffer.from('Tea') });
    await next.getByText('tea.txt').waitFor();
    // Builds the drop inside the page, because a `DataTransfer` with a file has to be made there.
    // It bubbles from the body, so a listener further up gets it too.
    await next.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['Milk'], 'milk.txt'));
      document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    });
    await next.getByText('milk.txt').waitFor();
  },
);

test(
  'an application is filled in from an uploaded résumé, and not sent; a task’s page gets a new chat',
  SLOW,
  async ({ application, service }) => {
    await using site = await startTestSite({
      '/apply': `<title>Apply</title><h1>Apply for this job</h1><form method="post" action="/send">
      <label>Full name <input name="name"></label><label>Email <input name="email" type="email"></label>
      <label>Resume <input name="cv" type="file"></label><button>Send application</button></form>`,
    });
    // Stands in for the model that sorts the fields. It returns the ids it was sent and gives the
    // types by position, so the order of the inputs in the form above matters: the third, index 2,
    // becomes the upload of a résumé.
    service.reply('classifyFormWithAI', ({ facts }) => {
      const types = ['name', 'email', 'document_upload'];
      const fields = listOf(membersOf(facts).fields).map((field, index) => ({
        id: membersOf(field).id,
        fieldType: types[index],
        confidence: 1,
        documentType: index === 2 ? 'resume' : 'unknown',
      }));
      return { result: { ok: true, data: { formType: 'job_application', fields } } };
    });
    const url = `${site.origin}/apply`;
    // The script types the name and nothing else. The file in the form therefore doesn't come from
    // one of these moves.
    scriptAgent(service, {
      url,
      effect: 'state_change',
      moves: [
        ({ ref }) =>
          act('prepare', 'browser_type', {
            element: 'Name',
            target: ref('Full name', 'textbox'),
            text: 'Ada Byron',
          }),
        complete('The application is filled in.', 'Apply for this job'),
      ],
    });
    const ui = await (await application.firstWindow()).page();
    await visit(ui, url, 'Apply');
    await openAsk(ui);
    await ui.getByRole('button', { name: 'Fill this form' }).click();
    // Asking to fill in the form first leads to a request for the file; the agent's work comes
    // after the upload.
    await ui.getByRole('button', { name: 'Add your résumé' }).waitFor();
    await ui.setInputFiles('#browser-assistant-suggestions input', {
      name: 'ada.txt',
      mimeType: 'text/plain',
      buffer: Buffer.from(RESUME),
    });
    // The script ends with the first sentence alone. The second is added to it, and tells the
    // person that sending is left to them.
    const filled = 'The application is filled in.\n\nThe form has not been sent yet.';
    await expect.poll(async () => (await asked(ui)()).at(-1), PATIENT).toBe(filled);

    const form = await pageAt(application, url);
    // A browser gives a file input's value as a made-up path, so only the file name at its end can
    // be compared.
    expect([await form.inputValue('[name=name]'), await form.inputValue('[name=cv]')]).toEqual([
      'Ada Byron',
      expect.stringMatching(/ada\.txt$/),
    ]);
    expect(JSON.stringify(service.requestsTo('/ai/operations/browserMCPDecision')[0]?.body)).toContain(
      RESUME,
    );
    // Pressing the form's button would show up as a POST, so an empty list proves that nothing was
    // sent.
    expect(site.requests.filter(({ method }) => method === 'POST')).toEqual([]);

    await ui.getByRole('tab', { name: 'New tab' }).click();
    await say(ui, 'Look at the application', 'start-command');
    await expect.poll(async () => (await said(ui)).at(-1), PATIENT).toBe('The application is filled in.');
    await ui.locator('#task-domain-threads-root').getByRole('button', { name: 'New chat' }).click();
    await expect.poll(() => said(ui), PATIENT).toEqual(['What would you like to know about this website?']);
    await ui.getByPlaceholder('Ask about this website…').waitFor();
    // The active page names the task it belongs to. That id leads to the saved task, whose title
    // shows that the new chat became a task of its own.
    const owner = await ui.evaluate(
      async () =>
        (await window.orvanBrowser?.listPages?.())?.pages?.find(({ active }) => active)?.taskOwnerId,
    );
    const saved = await ui.evaluate(async () => (await window.OrvanApi.json('/api/task-history')).tasks);
    expect(saved.find(({ id }) => id === owner)?.title).toBe('Ask about a website');

    // The button of the recent tasks stays with the tasks, and doesn't lie over Ask.
    await visit(ui, url, 'Apply');
    await expect.poll(() => ui.isVisible('#task-switcher-open'), PATIENT).toBe(false);
  },
);

test(
  'the floating panel leaves the keyboard to somebody who writes on the website, until they open it',
  SLOW,
  async ({ application }) => {
    await using site = await startTestSite({ '/': '<title>Letter</title><textarea></textarea>' });
    const ui = await (await application.firstWindow()).page();
    await visit(ui, site.origin, 'Letter');
    // Chosen before Ask is opened, so that the panel comes up floating at once.
    await ui.evaluate(() => window.orvanBrowser?.setUiPreference?.('askPanelLayout', 'floating'));
    await openAsk(ui);
    const floating = await pageAt(application, '/ask-floating');
    const field = floating.locator('#browser-assistant-command');
    const fieldInUse = floating.locator('#browser-assistant-command:focus');
    await fieldInUse.waitFor();
    const letter = await pageAt(application, site.origin);
    await letter.getByRole('textbox').pressSequentially('Dear Kim');
    // The list lives on in the floating page and gains an entry whenever something there takes the
    // focus. It starts after the first opening, and after the person has gone over to the letter,
    // so neither counts.
    const timesTaken = await floating.evaluateHandle(() => {
      const taken: true[] = [];
      document.addEventListener('focusin', () => taken.push(true));
      return taken;
    });

    await ui.getByRole('tab', { name: 'New tab' }).click();
    // The field leaves the page along with its tab and is made anew on the way back. That is the
    // moment when it could take the focus unasked.
    await field.waitFor({ state: 'detached' });
    await ui.getByRole('tab', { name: 'Letter' }).click();
    await field.waitFor();
    // With the panel open, the same button closes it.
    await ui.click('#browser-ask-orvan');
    await field.waitFor({ state: 'detached' });
    await openAsk(ui);
    await fieldInUse.waitFor();
    // One entry, from the opening just above. Coming back to the tab made the field again without
    // taking the focus; had it done so, there would be two.
    expect(await timesTaken.jsonValue()).toHaveLength(1);
  },
);
