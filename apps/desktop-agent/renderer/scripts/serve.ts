// The UI page server: a child of the host, on the loopback interface only.
import { fileURLToPath } from 'node:url';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createPageServer } from './page-server.ts';

const HOST = '127.0.0.1';
const { ORVAN_FRONTEND_PORT }: EnvironmentVariables = process.env;
const port = Number(ORVAN_FRONTEND_PORT || 5183);

const server = createPageServer(fileURLToPath(new URL('../dist', import.meta.url)), console.error);

server.listen(port, HOST, () => {
  console.log(`Orvan frontend static server is running at http://${HOST}:${port}`);
});

// A terminal tells everything that runs in it when it is closed.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => server.close(() => process.exit(0)));
}
// A host that was killed can stop nobody.
process.on('disconnect', () => process.exit());
