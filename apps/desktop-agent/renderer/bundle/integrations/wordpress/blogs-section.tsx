import { Newspaper } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { WordpressConnection } from '#shared/publishing/contract.ts';
import { onPageEvent, type PageEvents } from '../../../page/utilities/page-events.ts';
import { Button } from '../../core/controls/button.tsx';
import { Select } from '../../core/controls/select.tsx';
import { askPerson } from '../../settings/contract.ts';
import { broadcastConnectionsChanged } from '../connections-changed.ts';
import { connectApp } from '../open-connection-agent.ts';
import { Card, Category } from '../page/card.tsx';
import { WordpressConnectionForm } from './blog-form.tsx';

/** The blogs to which documents can be uploaded: the "Publishing" part of the Connections page. */
export function WordpressConnectionsSection() {
  const [blogs, setBlogs] = useState<readonly WordpressConnection[]>([]);
  const [remembered, setRemembered] = useState<PageEvents['connection-setup']>();
  const [hosting, setHosting] = useState('self_hosted');
  const [isBusy, setBusy] = useState(false);
  const [status, setStatus] = useState('');
  const setup = useRef<HTMLDetailsElement>(null);

  async function load(): Promise<void> {
    const { connections } = await window.OrvanApi.json('/api/publishing/wordpress/connections');
    if (!Array.isArray(connections)) throw new Error('Could not read blog connections. Try refreshing.');
    setBlogs(connections);
  }
  const refresh = () => load().catch(() => setStatus('Could not load blog connections. Try refreshing.'));

  useEffect(() => {
    void refresh();
    const ends = [
      onPageEvent('connections-changed', refresh),
      onPageEvent('connection-setup', (record) => {
        if (record.reconnect?.kind !== 'setup' || record.reconnect.target !== 'wordpress') return;
        setRemembered(record);
        setHosting(textOf(record.reconnect.hosting) || 'self_hosted');
        openSetup();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, []);

  function openSetup(): void {
    if (!setup.current) return;
    setup.current.open = true;
    setup.current.scrollIntoView({ behavior: 'smooth', block: 'center' });
    // The form of another blog is drawn first.
    requestAnimationFrame(() => setup.current?.querySelector<HTMLElement>('form input, button')?.focus());
  }

  async function connected(blog: WordpressConnection): Promise<void> {
    if (remembered) {
      // The blog is connected, whatever becomes of the old entry in the list of apps.
      const body = { id: remembered.id, replacementId: `wordpress:${blog.id}` };
      await window.OrvanApi.json('/api/connected-apps/reconnected', { method: 'POST', body }).catch(
        () => undefined,
      );
      setRemembered(undefined);
    }
    broadcastConnectionsChanged();
    await refresh();
    setStatus('Blog connected. You can now use it from Ask or an automation.');
  }

  async function disconnect({ id, label }: WordpressConnection): Promise<void> {
    const agreed = await askPerson({
      title: `Disconnect ${label}?`,
      detail:
        'What you have published stays. To connect this blog again, you need a new application password.',
      confirmLabel: 'Disconnect',
    });
    if (!agreed) return;
    setBusy(true);
    try {
      await window.OrvanApi.json('/api/publishing/wordpress/connections', { method: 'DELETE', body: { id } });
      broadcastConnectionsChanged();
      await load();
      setStatus('Blog disconnected.');
    } catch (failure) {
      setStatus(errorMessage(failure));
    }
    setBusy(false);
  }

  const count = `${blogs.length} ${blogs.length === 1 ? 'blog' : 'blogs'} connected`;
  const saved = remembered?.reconnect?.kind === 'setup' ? remembered.reconnect : undefined;
  const isHosted = hosting === 'wordpress_com';
  return (
    <Category title="Publishing">
      <Card
        icon={Newspaper}
        title="WordPress"
        text="Save drafts on this device, then review and approve each upload."
        status={<p>{blogs.length > 0 ? count : 'No blogs connected'}</p>}
        actions={
          <>
            <Button type="button" disabled={isBusy} onClick={openSetup}>
              Connect WordPress
            </Button>
            <Button
              type="button"
              disabled={isBusy}
              onClick={() => load().catch((failure) => setStatus(errorMessage(failure)))}
            >
              Refresh blogs
            </Button>
          </>
        }
      >
        <details ref={setup}>
          <summary>Connect a blog</summary>
          <div className="connection-form">
            <div className="connection-field">
              <label htmlFor="wordpress-hosting">Hosting</label>
              <Select
                id="wordpress-hosting"
                value={hosting}
                onChange={(event) => setHosting(event.currentTarget.value)}
              >
                <option value="self_hosted">My own WordPress site</option>
                <option value="wordpress_com">WordPress.com</option>
              </Select>
            </div>
            {isHosted ? (
              <>
                <p>Connect your WordPress.com account through the account authorization flow.</p>
                <Button type="button" onClick={() => connectApp('wordpress')}>
                  Connect WordPress.com
                </Button>
              </>
            ) : (
              <WordpressConnectionForm key={remembered?.id} initialFields={saved} onConnected={connected} />
            )}
          </div>
        </details>
      </Card>
      <p role="status">{status}</p>
      {blogs.map((blog) => (
        <Card
          key={blog.id}
          icon={Newspaper}
          title={blog.label}
          text={blog.siteUrl ?? blog.siteId ?? ''}
          actions={
            <Button type="button" disabled={isBusy} onClick={() => disconnect(blog)}>
              Disconnect
            </Button>
          }
        />
      ))}
    </Category>
  );
}
