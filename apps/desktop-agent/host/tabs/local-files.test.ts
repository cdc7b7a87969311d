import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it, vi } from 'vitest';

import type { OutgoingRequest, Partition, RequestChange } from '#shell/types/index.ts';
import { createLocalFiles } from './local-files.ts';

function statusOf(address: string, headers: Record<string, string>): Promise<number | undefined> {
  const { port, host, pathname } = new URL(address);
  return new Promise((resolve, reject) =>
    get({ host: '127.0.0.1', port, path: pathname, headers: { host, ...headers } }, (reply) =>
      resolve(reply.resume().statusCode),
    ).on('error', reject),
  );
}

it('has the same address for a page at every start, which nobody else can tell, and answers nobody but the engine there', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-files-'));
  const file = join(folder, 'my page.html');
  await writeFile(file, '<p>Hello</p>');
  const start = (person: string) =>
    createLocalFiles({ ownFolder: '/nowhere', secretFile: join(folder, person) });
  const [first, second, others] = [start('ada'), start('ada'), start('sam')];
  try {
    const beforeSend = vi.fn<Partition['requests']['beforeSend']>();
    const requests = { beforeSend } as Partial<Partition['requests']> as Partition['requests'];
    const served = await first.servedUrl(pathToFileURL(file).href, { requests });
    expect(await second.servedUrl(file)).toBe(served);
    expect(await others.servedUrl(file)).not.toBe(served);
    expect(first.shownUrl(served)).toBe(pathToFileURL(file).href);

    const request: Partial<OutgoingRequest> = { url: served, type: 'main-frame', headers: [] };
    const change: RequestChange = await beforeSend.mock.calls[0]?.[0](request as OutgoingRequest);
    const { answeredBy = '', headers = [] } = change && 'headers' in change ? change : {};
    expect(await statusOf(answeredBy, Object.fromEntries(headers))).toBe(200);
    expect(await statusOf(answeredBy, {})).toBe(403);
    const guessed = { ...request, url: served.replace(/file-\w+/, `file-${'0'.repeat(32)}`) };
    expect(await beforeSend.mock.calls[0]?.[0](guessed as OutgoingRequest)).toEqual({ cancel: true });
  } finally {
    for (const files of [first, second, others]) files.close();
    await rm(folder, { recursive: true });
  }
});
