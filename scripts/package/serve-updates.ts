// Serves packages as a release feed, to try an update on this computer: `npm exec node scripts/package/serve-updates.ts`.
// A folder of packages may follow; without one it serves what `npm run package` made.
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { mkdtemp, readFile } from 'node:fs/promises';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';

import { startHostedService } from '../../services/hosted/start-hosted-service.ts';

const packages = resolve(process.argv[2] ?? join(import.meta.dirname, '../../dist/package'));

const service = await startHostedService({ keepsRequests: false });
// The server further down only relays: the packages are published here, in the hosted service, and
// that service answers every update request.
service.areas.installation.publishDownloads(packages);

// Applications take updates over HTTPS only.
const folder = await mkdtemp(join(tmpdir(), 'orvanta-updates-'));
const [certificate, key] = [join(folder, 'certificate.pem'), join(folder, 'key.pem')];
/**
 * The address handed out below names localhost, and TLS clients compare that host with the
 * certificate's subjectAltName.
 */
const subject = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
// An interrupt by default ends Node without its exit event, so the folder with the key would stay
// behind. Leaving through process.exit lets the next handler remove it.
process.on('SIGINT', () => process.exit());
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const files = ['-keyout', key, '-out', certificate];
// With -nodes the key is written without a passphrase, so createServer can use it as it is.
await promisify(execFile)('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...subject, ...files]);

const server = createServer(
  { cert: await readFile(certificate), key: await readFile(key) },
  async (request, response) => {
    // The request's URL brings its own leading slash and any query: /a?b=1 becomes /updates/a?b=1.
    const answer = await fetch(`${service.url}/updates${request.url}`);
    console.log(`${answer.status} ${request.url}`);
    response.statusCode = answer.status;
    // A response without a body, such as a 304, has null here; the empty stream still ends the
    // reply. A client that breaks off a download must not end the server with an unhandled
    // rejection.
    await pipeline(answer.body ?? Readable.from([]), response).catch(() => {});
  },
);
server.listen(0, '127.0.0.1');
// Port 0 lets the system choose a free one, which is known only once the server listens.
await once(server, 'listening');
const { port } = server.address() as AddressInfo;

const releaseConfig = {
  environment: 'production',
  updateUrl: `https://localhost:${port}`,
  updateChannel: 'latest',
  configSigningPublicKey: service.signingPublicKey,
};
console.log(`Serving the packages in ${packages}.
An older version takes them with this in its resources/release-config.json:
${JSON.stringify(releaseConfig)}
and when it is started with NODE_EXTRA_CA_CERTS=${certificate}`);
