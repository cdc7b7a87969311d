import { type LookupAddress, lookup } from 'node:dns';
import type { Agent } from 'node:http';
import { BlockList, isIP, type LookupFunction } from 'node:net';

/** Whether the text is an address of this family that anyone on the internet may have. */
export function isPublicDiscoveryAddress(address: string, family: 4 | 6): boolean {
  // An address with a zone is one of a network nearby.
  if (isIP(address) !== family || address.includes('%')) return false;
  return !NOT_PUBLIC.check(address, family === 4 ? 'ipv4' : 'ipv6');
}

/**
 * Finds the addresses of a host for a socket, and refuses the host when one of them isn't public. The
 * socket connects to the very addresses tested here, so a second, different answer can't slip through.
 */
export const publicLookup = createPublicLookup(lookup);

type Resolve = (
  host: string,
  options: { all: true },
  done: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void;

export function createPublicLookup(resolve: Resolve): LookupFunction {
  return (host, options, done) => {
    resolve(host, { all: true }, (error, addresses) => {
      if (error) return done(error, []);
      const [first] = addresses;
      if (!first || !addresses.every(isPublic)) return done(refusal(), []);
      if (options.all) return done(null, addresses);
      done(null, first.address, first.family);
    });
  };
}

/**
 * Lets an agent connect to the public network only. A host written as an address is never looked up, so
 * it is tested here; every redirect followed with the same agent is tested again.
 */
export function onlyPublic<Connections extends Agent>(agent: Connections): Connections {
  const connect = agent.createConnection.bind(agent);
  agent.createConnection = (options, done) => {
    const host = String(options.host ?? '').replace(/^\[|\]$/g, '');
    const family = isIP(host);
    if (family === 0 || isPublic({ address: host, family })) {
      return connect({ ...options, lookup: publicLookup }, done);
    }
    done?.(refusal(), undefined as never);
    return undefined;
  };
  return agent;
}

function isPublic({ address, family }: LookupAddress): boolean {
  return isPublicDiscoveryAddress(address, family === 6 ? 6 : 4);
}

function refusal(): Error {
  return new Error('Non-public discovery destination');
}

const NOT_PUBLIC = new BlockList();
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 4],
  ['240.0.0.0', 4],
] as const) {
  NOT_PUBLIC.addSubnet(network, prefix, 'ipv4');
}
for (const [network, prefix] of [
  ['::', 128],
  ['::1', 128],
  ['64:ff9b::', 96],
  ['64:ff9b:1::', 48],
  ['2001::', 32],
  ['2001:db8::', 32],
  ['2002::', 16],
  ['fc00::', 7],
  ['fe80::', 10],
  ['fec0::', 10],
  ['ff00::', 8],
] as const) {
  NOT_PUBLIC.addSubnet(network, prefix, 'ipv6');
}
