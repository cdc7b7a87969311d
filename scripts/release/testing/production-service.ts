/*
 * Starts a hosted service and puts a TLS proxy in front of it on a free loopback port, then hands
 * back the settings and the environment that point a build at the proxy. A request is decrypted
 * here and streamed on over plain HTTP to the service's port, and the reply is streamed back.
 * Disposing of the result ends the proxy before the service behind it.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { request as forward } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

import { BRAND_DOMAIN } from '#shared/brand-config.ts';
import type { ReleaseConfig } from '../../../apps/desktop-agent/host/app/release-config.ts';
import { type HostedService, startHostedService } from '../../../services/hosted/start-hosted-service.ts';

/** A hosted service of the test's own, as a production build wants it: its settings name it, and it speaks HTTPS. */
export interface ProductionService extends AsyncDisposable {
  readonly hosted: HostedService;
  /** What `release-config.json` of the builds must say. */
  readonly config: ReleaseConfig;
  /** Lets the builds trust its certificate. */
  readonly env: Readonly<Record<string, string>>;
}

/** Leaves the certificate in the folder. */
export async function startProductionService(folder: string): Promise<ProductionService> {
  const hosted = await startHostedService();
  const { host, port, pathname } = new URL(hosted.url);
  const selfSigned =
    'req -x509 -newkey rsa:2048 -nodes -subj /CN=test -addext subjectAltName=IP:127.0.0.1 -keyout - -out -';
  // With `-` for both outputs, openssl prints the key and the certificate as one PEM text, which
  // serves below as `key` and `cert` alike. Splitting at spaces works because no argument contains
  // one.
  const pem = execFileSync('openssl', selfSigned.split(' '), { stdio: 'pipe' });
  const certificate = join(folder, 'hosted-service.pem');
  await writeFile(certificate, pem);

  const server = createServer({ key: pem, cert: pem }, (request, response) => {
    const { url: path, method } = request;
    // The client's Host header names the proxy's port, so it is replaced with the service's own.
    const headers = { ...request.headers, host };
    const passed = forward({ host: '127.0.0.1', port, path, method, headers }, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode ?? 502, reply.headers)),
    );
    request.pipe(passed).on('error', () => response.destroy());
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');

  return Object.freeze({
    hosted,
    config: {
      environment: 'production',
      brokerUrl: `https://127.0.0.1:${(server.address() as AddressInfo).port}${pathname}`,
      accountUrl: `https://${BRAND_DOMAIN}/account`,
      configSigningPublicKey: hosted.signingPublicKey,
    },
    env: { NODE_EXTRA_CA_CERTS: certificate },
    async [Symbol.asyncDispose]() {
      // `close` calls back only once every connection has ended, so open ones are cut first.
      server.closeAllConnections();
      await new Promise((closed) => server.close(closed));
      await hosted.close();
    },
  });
}
