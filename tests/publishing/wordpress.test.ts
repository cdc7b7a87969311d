import { conversationPlan } from '../../services/hosted/ai/conversation-plan.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { serveWordpress, wordpress } from '../peers/wordpress.ts';

const PATIENT = { timeout: 90_000 };

test.runIf(wordpress)(
  'a document goes to a blog that is connected on the way, once it is approved, and once',
  { timeout: 300_000 },
  async ({ launch, service }) => {
    await using site = await serveWordpress({ secure: true });
    // Only so does a blog answer at the usual address of its API.
    await site.php('update_option("permalink_structure", "/%postname%/");');
    const password = await site.php(
      'echo WP_Application_Passwords::create_new_application_password(1, ["name" => "test"])[0];',
    );
    const source = { title: 'Launch & party', body: 'We open in **May**.' };
    const plan = { status: 'ready', action: 'publish_wordpress_document', effect: 'state_change' } as const;
    service.reply('planConversationTurn', {
      result: { ok: true, data: conversationPlan({ ...plan, task: { source, description: 'Publish it' } }) },
    });

    // The blog's certificate is its own.
    const application = launch({ NODE_TLS_REJECT_UNAUTHORIZED: '0' });
    const window = await (await application.firstWindow()).page();
    await say(window, 'Put the launch text on my blog', 'start-command');
    const card = window.getByRole('region', { name: 'Connect WordPress' });
    await card.getByRole('button', { name: /^My own WordPress site/ }).click(PATIENT);
    await card.getByLabel('Blog name').fill('Notes');
    await card.getByLabel('Blog URL').fill(site.origin);
    await card.getByLabel('WordPress username').fill(site.admin.name);
    await card.getByLabel('WordPress application password').fill(password);
    await card.getByRole('button', { name: 'Connect blog' }).click();
    await card.getByRole('button', { name: 'Publish as a public post' }).click(PATIENT);
    await card.getByRole('button', { name: 'Continue to review' }).click();

    const posts = async () =>
      JSON.parse(
        await site.php('echo json_encode(wp_list_pluck(get_posts(), "post_content", "post_title"));'),
      );
    const approve = window.getByRole('button', { name: 'Publish post' });
    await approve.waitFor(PATIENT);
    // With the button that was pressed still in use, the blanks of the next message would press it again.
    await window.locator('#command:focus').waitFor();
    expect(await posts()).not.toHaveProperty('Launch &amp; party');
    await approve.click();
    await window.getByText('WordPress post published').first().waitFor(PATIENT);
    expect(await posts()).toMatchObject({
      'Launch &amp; party': '<p>We open in <strong>May</strong>.</p>\n',
    });
  },
);
