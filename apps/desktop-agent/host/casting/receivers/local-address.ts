import { networkInterfaces } from 'node:os';

type Interfaces = ReturnType<typeof networkInterfaces>;

const externalAddresses = (interfaces: Interfaces) =>
  Object.values(interfaces)
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal);

export function localIPv4Addresses(): string[] {
  return externalAddresses(networkInterfaces()).map(({ address }) => address);
}

/** The address of ours that a receiver can reach: the one in its own network, rather than that of a VPN. */
export function pickLocalAddress(receiver: string, interfaces = networkInterfaces()): string | null {
  const candidates = externalAddresses(interfaces);
  const wanted = ipv4ToNumber(receiver);
  const sameNetwork = candidates.find(({ address, netmask }) => {
    const [own, mask] = [ipv4ToNumber(address), ipv4ToNumber(netmask)];
    return (
      wanted !== undefined && own !== undefined && mask !== undefined && (own & mask) === (wanted & mask)
    );
  });
  return (sameNetwork ?? candidates[0])?.address ?? null;
}

function ipv4ToNumber(address: string): number | undefined {
  const parts = address.split('.');
  const isValid = parts.length === 4 && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255);
  return isValid ? parts.reduce((sum, part) => sum * 256 + Number(part), 0) : undefined;
}
