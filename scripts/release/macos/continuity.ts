// What is put into a profile in the first launch, and must be found in every later one. All of these functions are sent
// to where they run: they see their argument and what is there, nothing of this module.
import type { HostBridge } from '../../../apps/desktop-agent/renderer/contracts/globals/host.ts';
import type { HostModule } from '../harness/host.ts';

/** The ids of what was put in. */
export interface Seeded {
  readonly todoId: string;
  readonly appId: string;
  readonly taskId: string;
  readonly workflowId: string;
  /**
   * Not known to `seedProfile`, whose result leaves it out. `readRetained` looks for it among the
   * ids of `listPages`.
   */
  readonly tabId: string;
  /**
   * What the host gave back right after the seeding. Later launches are compared with this, not
   * with the word that was set.
   */
  readonly onboarding: string | null;
}

/**
 * A loss is a false flag, while a read that fails throws. The names show up in the message of a
 * failed launch, as in `Seeded local stores retained: nativeTabRetained`.
 */
export interface Retained {
  readonly todoRetained: boolean;
  readonly savedAppRetained: boolean;
  readonly taskHistoryRetained: boolean;
  readonly workflowRetained: boolean;
  readonly browserHistoryRetained: boolean;
  readonly preferencesRetained: boolean;
  readonly onboardingRetained: boolean;
  readonly nativeTabRetained: boolean;
}

/** Runs in the UI page. */
export async function seedProfile(savedAppUrl: string): Promise<Omit<Seeded, 'tabId'>> {
  const title = 'Release continuity fixture';
  const text = 'Synthetic continuity fixture';
  const { OrvanApi } = window;
  const orvanBrowser = window.orvanBrowser as Required<HostBridge>;

  // Lives inside because only the function itself travels to the page; `readRetained` has its own
  // for the same reason. The request is already on its way when it gets here, and a failure only
  // gains the path.
  async function checked<Answer>(path: string, answer: Promise<Answer>): Promise<Answer> {
    return answer.catch((error: Error) => {
      throw new Error(`Fixture failed: ${path} ${error.message}`);
    });
  }

  await orvanBrowser.setUiPreference('onboardingState', 'completed');
  // Without a welcome on the page there is nothing to end, and the step is skipped. The event
  // bubbles, so a listener further up gets it too.
  document
    .querySelector('#onboarding-welcome')
    ?.dispatchEvent(new CustomEvent('capability-carousel:finish', { bubbles: true }));
  // `readRetained` compares with this very word, so the two must change together.
  await orvanBrowser.setUiPreference('themeMode', 'dark');
  const { todo } = await checked(
    '/api/todos',
    OrvanApi.json('/api/todos', { method: 'POST', body: { title, autoPrepare: false } }),
  );
  const { app } = await checked(
    '/api/saved-apps',
    OrvanApi.json('/api/saved-apps', { method: 'POST', body: { title, url: savedAppUrl } }),
  );
  // The id is proposed here, but the one in the answer is kept, as the later read puts it into its
  // path.
  const { task } = await checked(
    '/api/task-history',
    OrvanApi.json('/api/task-history', {
      method: 'POST',
      body: {
        task: {
          id: 'release-continuity-131',
          name: title,
          messages: [{ role: 'user', text }],
          result: { status: 'completed', assistantMessage: 'Synthetic fixture retained.' },
        },
      },
    }),
  );
  const { workflow } = await checked(
    '/api/workflows',
    OrvanApi.json('/api/workflows', {
      method: 'POST',
      body: { name: title, command: text, domain: 'local', action: 'user_steps', risk: 'navigation' },
    }),
  );
  return {
    todoId: todo.id,
    appId: app.id,
    taskId: task.id,
    workflowId: workflow.id,
    onboarding: await orvanBrowser.getUiPreference('onboardingState'),
  };
}

/** Runs in the UI page. */
export async function readRetained({
  seeded,
  pageUrl,
}: {
  readonly seeded: Seeded;
  /**
   * Compared as a whole with the visited addresses. It must be the one opened at first, with the
   * same port.
   */
  readonly pageUrl: string;
}): Promise<Retained> {
  const { OrvanApi } = window;
  const orvanBrowser = window.orvanBrowser as Required<HostBridge>;

  // Gives the path alone; unlike in `seedProfile`, the message of the error itself is dropped.
  async function checked<Answer>(path: string, answer: Promise<Answer>): Promise<Answer> {
    return answer.catch(() => {
      throw new Error(`Continuity read failed: ${path}`);
    });
  }

  const taskPath = `/api/task-history/${seeded.taskId}` as const;
  // The reads don't depend on each other. One that fails rejects them all, so there is never a
  // result with some flags missing.
  const [todos, apps, history, workflows, visited, listed] = await Promise.all([
    checked('/api/todos', OrvanApi.json('/api/todos')),
    checked('/api/saved-apps', OrvanApi.json('/api/saved-apps')),
    checked(taskPath, OrvanApi.json(taskPath)),
    checked('/api/workflows', OrvanApi.json('/api/workflows')),
    orvanBrowser.getHistory({ limit: 3000 }),
    orvanBrowser.listPages(),
  ]);
  return {
    todoRetained: todos.todos.some(({ id }) => id === seeded.todoId),
    savedAppRetained: apps.apps.some(({ id }) => id === seeded.appId),
    taskHistoryRetained: history.task.id === seeded.taskId,
    workflowRetained: workflows.groups.some((group) =>
      group.workflows.some(({ id }) => id === seeded.workflowId),
    ),
    browserHistoryRetained: visited.entries.some(({ url }) => url === pageUrl),
    preferencesRetained: (await orvanBrowser.getUiPreference('themeMode')) === 'dark',
    onboardingRetained: (await orvanBrowser.getUiPreference('onboardingState')) === seeded.onboarding,
    nativeTabRetained: listed.pages.some(({ id }) => id === seeded.tabId),
  };
}

const COOKIE = { partition: 'persist:orvan-user', name: 'release-continuity', value: 'release-131' };
/**
 * The address comes separately because the fixture server gets a free port at each start, while
 * the rest stays the same.
 */
export type CookieFixture = typeof COOKIE & { readonly url: string };
export const cookieFixture = (url: string): CookieFixture => ({ ...COOKIE, url });

/** Runs in the host. */
export async function seedCookie({ shell }: HostModule, fixture: CookieFixture): Promise<void> {
  const { partition, name, value, url } = fixture;
  // In seconds, a day ahead: 1,700,000,000,500 ms become 1,700,000,000 s, and the cookie ends at
  // 1,700,086,400. Without an end it would be a session cookie, which isn't meant to outlive the
  // browser.
  const expires = Math.floor(Date.now() / 1000) + 86_400;
  await shell.partitions.get(partition).cookies.set({ url, name, value, expires });
}

/** Runs in the host. */
export async function hasCookie({ shell }: HostModule, fixture: CookieFixture): Promise<boolean> {
  const { partition, name, url } = fixture;
  const found = await shell.partitions.get(partition).cookies.get({ url, name });
  // A cookie of the same name isn't enough; its value must be the seeded one, too.
  return found.some(({ value }) => value === fixture.value);
}

/** In the host, which only this digest of the hosted identity leaves. */
export async function fingerprintIdentity({ host, shell }: HostModule): Promise<string> {
  // The function is sent to the host without the imports of its module, so it gets what it needs
  // from the process.
  const { createHash } = process.getBuiltinModule('node:crypto');
  const { readFile } = process.getBuiltinModule('node:fs/promises');
  const file = `${host.runtimeFolder}/data/credentials.secure.json`;
  const sealed = JSON.parse(await readFile(file, 'utf8')).items?.orvan_broker;
  if (!sealed) throw new Error('Encrypted broker credential missing');
  const opened = await shell.secrets.decrypt(Buffer.from(sealed, 'base64'));
  if (!opened.ok) throw new Error(opened.message);
  const { deviceId, userId, organizationId, refreshToken } = JSON.parse(opened.value.text);
  // The refresh token must be there, but doesn't enter the digest: a renewed one leaves the
  // fingerprint as it was.
  if (!deviceId || !userId || !organizationId || !refreshToken)
    throw new Error('Decrypted hosted identity is incomplete');
  // The keys are written in a fixed order, so the same three ids give the same 64 hex digits in
  // every launch.
  return createHash('sha256').update(JSON.stringify({ deviceId, userId, organizationId })).digest('hex');
}
