import { once } from 'node:events';
import { Agent, createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

import { createPublicLookup, isPublicDiscoveryAddress, onlyPublic } from './public-network.ts';

test.each([
  ['93.184.216.34', 4, true],
  ['198.20.0.1', 4, true],
  ['2606:2800:220:1::1', 6, true],
  ['::ffff:93.184.216.34', 6, true],
  ['198.19.255.255', 4, false],
  ['100.64.0.1', 4, false],
  ['169.254.169.254', 4, false],
  ['::ffff:127.0.0.1', 6, false],
  ['::ffff:7f00:1', 6, false],
  ['fd00::1', 6, false],
  ['fe80::1%eth0', 6, false],
  ['64:ff9b::7f00:1', 6, false],
  ['64:ff9b:1::7f00:1', 6, false],
  ['2001:0:7f00:1::', 6, false],
  ['fec0::1', 6, false],
  ['93.184.216.34', 6, false],
  ['example.com', 4, false],
] as const)('%s in family %s is public: %s', (address, family, expected) => {
  expect(isPublicDiscoveryAddress(address, family)).toBe(expected);
});

test('a host is refused as a whole when one of its addresses is private', async () => {
  const open = { address: '93.184.216.34', family: 4 };
  const hosts: Record<string, (typeof open)[]> = {
    open: [open, { address: '2606:2800:220:1::1', family: 6 }],
    mixed: [open, { address: '10.0.0.1', family: 4 }],
    empty: [],
  };
  const lookup = promisify(createPublicLookup((host, _, done) => done(null, hosts[host] ?? [])));
  expect(await lookup('open', {})).toBe(open.address);
  expect(await lookup('open', { all: true })).toEqual(hosts.open);
  await expect(lookup('mixed', {})).rejects.toThrow('Non-public discovery destination');
  await expect(lookup('empty', {})).rejects.toThrow('Non-public discovery destination');
});

test.each(['127.0.0.1', '[::ffff:127.0.0.1]', 'localhost'])('no request reaches %s', async (host) => {
  let connections = 0;
  const server = createServer((_, response) => response.end()).on('connection', () => connections++);
  server.listen(0);
  await once(server, 'listening');
  try {
    const url = `http://${host}:${(server.address() as AddressInfo).port}/`;
    const [error] = await once(get(url, { agent: onlyPublic(new Agent()) }), 'error');
    expect(error.message).toBe('Non-public discovery destination');
    expect(connections).toBe(0);
  } finally {
    server.close();
  }
});
