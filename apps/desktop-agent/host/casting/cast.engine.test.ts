import { execFile, spawnSync } from 'node:child_process';
import { mkdtempDisposable } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

import { hasCastReceiver } from '../../../../tests/peers/cast-receiver.ts';

/** One cable with a computer at one end and a television at the other, and nothing else. */
const NETWORK = `ip link set lo up
ip link add cast0 type veth peer name cast1
ip addr add 10.77.0.1/24 dev cast0
ip addr add 10.77.0.2/24 dev cast1
ip link set cast0 up
ip link set cast1 up
ip route add 224.0.0.0/4 dev cast0
for end in all cast0 cast1; do
  echo 1 > /proc/sys/net/ipv4/conf/$end/accept_local
  echo 0 > /proc/sys/net/ipv4/conf/$end/rp_filter
done`;
const canHaveNetwork = spawnSync('unshare', ['-n', 'sh', '-ec', NETWORK]).status === 0;
if (!canHaveNetwork) process.stderr.write('Passed over: casting, which needs a network of its own.\n');

test.skipIf(!canHaveNetwork || !hasCastReceiver)(
  'a receiver is found, plays the tab, and is stopped',
  async () => {
    await using folder = await mkdtempDisposable(join(tmpdir(), 'cast-'));
    const script = join(import.meta.dirname, 'testing/cast-in-own-network.ts');
    const command = `${NETWORK}\nexec "$@"`;
    const child = [process.execPath, script, folder.path, '10.77.0.2', 'cast1'];
    const { stdout } = await promisify(execFile)('unshare', ['-n', 'sh', '-ec', command, 'sh', ...child]);

    const device = 'Kitchen TV';
    const cast = { casting: true, kind: 'tab', label: 'News', device };
    expect(JSON.parse(stdout.trim().split('\n').at(-1) ?? '')).toEqual({
      devices: [{ id: 'receiver-1', name: device }],
      result: { ok: true, state: cast },
      picture: { width: 640, height: 360, isGreen: true },
      states: [{ ...cast, connecting: true }, cast, { casting: false }],
      heard: ['CONNECT', 'LAUNCH', 'CONNECT', 'LOAD', 'STOP'],
    });
  },
);
