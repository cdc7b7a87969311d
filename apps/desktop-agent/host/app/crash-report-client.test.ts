import { expect, test } from 'vitest';

import { createCrashReportClient } from './crash-report-client.ts';
import { scrubDiagnosticEvent } from './diagnostics-scrubber.ts';

const KEY = '0123456789abcdef0123456789abcdef';
const address = `https://${KEY}@reports.test/42`;
const settings = { address, sendPersonalData: false, beforeSend: scrubDiagnosticEvent } as const;

function openClient(answer: () => Promise<Response>) {
  const sent: Request[] = [];
  const client = createCrashReportClient((url, init) => {
    sent.push(new Request(url, init));
    return answer();
  });
  client.initialize(settings);
  client.setEnabled(true);
  return { client, sent };
}

test('a report holds what its scope says, and of the stack only places in our own code', async () => {
  const { client, sent } = openClient(async () => new Response());
  const error = new TypeError('Cannot read /home/joe/letter.txt');
  error.stack = [
    `TypeError: ${error.message}`,
    '    at read (file:///home/joe/orvanta/apps/desktop-agent/host/app/start.ts:12:3)',
    '    at /home/joe/letters/own-script.js:1:1',
    '    at app:///shared/plan.ts:3:4',
  ].join('\n');
  client.withScope((scope) => {
    scope.setLevel('fatal');
    scope.setTag('runtime.platform', 'linux');
    scope.setExtra('code', 1);
    client.captureException(error);
  });
  client.captureException('without a scope');
  expect(await client.flush(5_000)).toBe(true);

  const [first, second] = sent;
  expect(first?.url).toBe('https://reports.test/42');
  expect(first?.headers.get('authorization')).toBe(`Bearer ${KEY}`);
  expect(await first?.json()).toMatchObject({
    level: 'fatal',
    tags: { 'runtime.platform': 'linux' },
    extra: { code: 1 },
    exception: {
      values: [
        {
          type: 'TypeError',
          value: 'Cannot read [local-path]',
          places: ['apps/desktop-agent/host/app/start.ts:12:3', 'shared/plan.ts:3:4'],
        },
      ],
    },
  });
  expect(await second?.json()).not.toHaveProperty('level');
});

test('nobody waits longer than they want for a service that does not answer', async () => {
  const { client, sent } = openClient(() => new Promise(() => {}));
  for (let count = 0; count < 100; count++) client.captureException(new Error('again'));
  expect(await client.flush(1)).toBe(false);
  expect(sent.length).toBeLessThan(100);
});

test.each([
  '',
  'https://reports.test/42',
  `http://${KEY}@reports.test/42`,
  `https://${KEY}@reports.test/app`,
])('a client does not start with the address %j', (unusable) => {
  const client = createCrashReportClient();
  expect(() => client.initialize({ ...settings, address: unusable })).toThrow('not usable');
});
