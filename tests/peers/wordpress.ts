/*
 * Sets up a throwaway WordPress with its own copy of the files, its own MariaDB and PHP's built-in
 * web server, optionally behind an HTTPS proxy. `serveWordpress` goes through fixed stages: copy
 * and configure, start the database, create the tables, then serve. `close` undoes them, both when
 * a stage fails and when the caller disposes of the site.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { request as forward } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { vi } from 'vitest';
import { findFreePort } from '#common/network/free-port.ts';
import { selfSigned } from '#shell/testing/test-site.ts';
import { findPeer } from './peer.ts';
import { hasPrograms } from './programs.ts';

const run = promisify(execFile);
/**
 * For servers that were just started: tries again every 200 ms, for a minute at most.
 */
const PATIENT = { timeout: 60_000, interval: 200 };

/** Only unpacked: installing it would bring a web server along. */
const UNPACK = `apt-get download wordpress wordpress-theme-twentytwentythree && for one in *.deb; do dpkg -x "$one" files; done
rm *.deb`;

/** It needs the system's `php-cli php-mysql php-gd mariadb-server-core mariadb-client-core`, which no test installs. */
const canRun = hasPrograms('php', 'mariadbd', 'mariadb');
if (!canRun) process.stderr.write('Passed over: what needs WordPress (PHP and MariaDB are not installed)\n');

/** Debian's WordPress. Undefined where it cannot be had. */
export const wordpress = canRun
  ? await findPeer({ name: 'wordpress-debian', install: (cwd) => run('sh', ['-ec', UNPACK], { cwd }) })
  : undefined;

export interface WordpressSite extends AsyncDisposable {
  /**
   * The proxy's address for a secure site, otherwise that of PHP's server.
   */
  readonly origin: string;
  readonly admin: { readonly name: string; readonly password: string };
  /** Runs PHP inside the site, and gives what it prints. */
  php(code: string): Promise<string>;
}

/**
 * A new blog on the loopback interface, with a database of its own. It asks nothing of the internet. The engine takes a
 * secure one only with the switch `ignore-certificate-errors`.
 */
export async function serveWordpress({ secure = false } = {}): Promise<WordpressSite> {
  if (!wordpress) throw new Error('WordPress is not installed.');
  const folder = await mkdtemp(join(tmpdir(), 'wordpress-'));
  const [site, socket] = [join(folder, 'site'), join(folder, 'socket')];
  const data = ['--no-defaults', `--datadir=${join(folder, 'db')}`];
  const address = `127.0.0.1:${await findFreePort()}`;
  // Has to listen before the configuration is written, because its port is part of the origin that
  // WordPress stores. Nothing answers at `address` yet.
  const front = secure ? await serveSecurely(address) : undefined;
  const origin = front?.origin ?? `http://${address}`;
  const admin = { name: 'admin', password: crypto.randomUUID() };
  const servers: ChildProcess[] = [];
  // Both programs run in the site's folder, so this works only after the files are copied.
  const serve = (program: string, args: string[]) =>
    servers.push(spawn(program, args, { cwd: site, stdio: 'ignore' }));
  // `before` runs ahead of WordPress, for constants and functions that have to exist when it
  // loads.
  const php = async (code: string, before = '') =>
    (await run('php', ['-r', `${before} require "wp-load.php"; ${code}`], { cwd: site })).stdout;

  async function close(): Promise<void> {
    // One that has already exited sends no second `exit`, and waiting for it would never end.
    const running = servers.filter(({ exitCode }) => exitCode === null);
    front?.close();
    // Listens before it kills, so the event can't be missed. The folder goes only afterwards,
    // since a running database still writes there.
    await Promise.all(running.flatMap((server) => [once(server, 'exit'), server.kill('SIGKILL')]));
    await rm(folder, { recursive: true, force: true });
  }

  try {
    await cp(join(wordpress, 'files/usr/share/wordpress'), site, { recursive: true });
    await rm(join(site, 'wp-config.php'), { force: true });
    await writeFile(join(site, 'wp-config.php'), configuration(socket, origin));
    await run('mariadb-install-db', data);
    // Reachable only through the socket in the site's own folder, and without checks of users, so
    // several sites can run side by side.
    serve('mariadbd', [
      ...data,
      `--user=${userInfo().username}`,
      `--socket=${socket}`,
      '--skip-networking',
      '--skip-grant-tables',
    ]);
    // Also tells when the database is up: the command fails until the socket answers, and its
    // first success ends the wait.
    await vi.waitFor(() => run('mariadb', ['-S', socket, '-e', 'create database wp']), PATIENT);
    // `WP_INSTALLING` lets WordPress load before its tables exist. WordPress defines `wp_mail`
    // only if nobody has, so the empty one passed below keeps the installer from sending mail.
    const install = `wp_install("Blog", "${admin.name}", "admin@example.test", false, "", "${admin.password}");`;
    // Avatars and emoji would be fetched from elsewhere.
    await php(
      `require "wp-admin/includes/upgrade.php"; ${install} update_option("show_avatars", 0);`,
      'const WP_INSTALLING = true; function wp_mail() {}',
    );
    serve('php', ['-S', address]);
    // Any reply will do, as `fetch` rejects only when none comes.
    await vi.waitFor(() => fetch(`http://${address}/wp-login.php`), PATIENT);
  } catch (error) {
    // The caller gets no site to dispose of here, so the servers and the folder have to go now.
    await close();
    throw error;
  }
  return { origin, admin, php, [Symbol.asyncDispose]: close };
}

/** Speaks HTTPS for a server that can't. */
async function serveSecurely(address: string): Promise<{ readonly origin: string; close(): void }> {
  const [host, port] = address.split(':');
  const server = createSecureServer(selfSigned(), ({ url: path, method, headers }, response) => {
    // The headers pass unchanged, so WordPress sees the host and port that the browser asked for.
    const passed = forward({ host, port, path, method, headers }, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode ?? 502, reply.headers)),
    );
    // The headers may already be sent, so the connection is cut in place of an error page.
    passed.on('error', () => response.destroy());
    response.req.pipe(passed);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    origin: `https://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      // `close` alone would leave connections that browsers keep open.
      server.close();
      server.closeAllConnections();
    },
  };
}

/**
 * PHP gets plain HTTP even behind the proxy, so for an https origin the code sets the flag by
 * which WordPress recognises a secure request. The other constants keep its own requests and its
 * background jobs from running. `wp-settings.php` comes last because it reads all of this.
 */
function configuration(socket: string, origin: string): string {
  return `<?php ${origin.startsWith('https') ? "$_SERVER['HTTPS'] = 'on';" : ''} const DB_NAME = 'wp', DB_USER = 'root', DB_PASSWORD = '', DB_HOST = 'localhost:${socket}', DB_CHARSET = 'utf8mb4',
WP_HOME = '${origin}', WP_SITEURL = WP_HOME, WP_ENVIRONMENT_TYPE = 'local', WP_HTTP_BLOCK_EXTERNAL = true, DISABLE_WP_CRON = true;
header("Content-Security-Policy: default-src 'self' 'unsafe-inline' 'unsafe-eval' data: blob:");
$table_prefix = 'wp_'; require ABSPATH . 'wp-settings.php';`;
}
