import type { PageConnection } from '#shell/types/index.ts';

/** What the page and the host tell each other. */
export type QrCodeChannel = 'orvan-browser:qr-copy' | 'orvan-browser:qr-download' | 'orvan-browser:qr-close';

/** The QR window's page. Runs there as source text. */
export function runQrCode(
  host: PageConnection<QrCodeChannel>,
  { url, imageUrl }: { url: string; imageUrl: string },
): void {
  const COPIED_MS = 1_800;
  const part = (id: string) => document.getElementById(id) as HTMLElement;
  Object.assign(part('code'), { src: imageUrl, alt: `QR code for ${url}` });
  Object.assign(part('address'), { textContent: url, title: url });

  part('copy').addEventListener('click', async () => {
    if ((await host.request('orvan-browser:qr-copy')) !== true) return;
    Object.assign(part('copy'), { textContent: '✓ Copied', disabled: true });
    setTimeout(() => Object.assign(part('copy'), { textContent: 'Copy', disabled: false }), COPIED_MS);
  });
  part('download').addEventListener('click', () => host.send('orvan-browser:qr-download'));
  addEventListener('keydown', ({ key }) => key === 'Escape' && host.send('orvan-browser:qr-close'));
}
