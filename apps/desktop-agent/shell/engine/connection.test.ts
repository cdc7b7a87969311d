import { expect, test } from 'vitest';
import { createConnection, type Method } from './connection.ts';

function connect() {
  const sent: { id: number; method: Method; sessionId?: string }[] = [];
  let tell = (_: string) => {};
  let close = () => {};
  const connection = createConnection({
    send: (message) => void sent.push(JSON.parse(message)),
    onMessage: (listener) => (tell = listener),
    onClose: (listener) => (close = listener),
  });
  return { connection, sent, tell: (message: object) => tell(JSON.stringify(message)), close: () => close() };
}

test('answers and events reach the session they belong to', async () => {
  const { connection, sent, tell } = connect();
  const titles: string[] = [];
  connection.session('a').on('Page.frameStoppedLoading', ({ frameId }) => titles.push(frameId));
  const answer = connection.session('a').send('Browser.getVersion');
  tell({ method: 'Page.frameStoppedLoading', sessionId: 'b', params: { frameId: 'other' } });
  tell({ method: 'Page.frameStoppedLoading', sessionId: 'a', params: { frameId: 'own' } });
  tell({ id: sent[0]?.id, sessionId: 'a', result: { product: 'Engine/1' } });

  expect(sent[0]?.sessionId).toBe('a');
  expect(await answer).toEqual({ product: 'Engine/1' });
  expect(titles).toEqual(['own']);
});

test('open calls fail when their page goes, and all of them when the engine goes', async () => {
  const { connection, tell, close } = connect();
  const page = connection.session('a');
  const ofPage = page.send('Page.enable');
  const ofBrowser = connection.root.send('Browser.getVersion');
  tell({ method: 'Target.detachedFromTarget', params: { sessionId: 'a' } });
  await expect(ofPage).rejects.toMatchObject({ code: 'gone' });
  await expect(page.gone).rejects.toMatchObject({ code: 'gone' });
  close();
  const engineGone = { code: 'gone', message: 'The browser that draws the windows is not running.' };
  await expect(ofBrowser).rejects.toMatchObject(engineGone);
  await expect(connection.root.send('Browser.getVersion')).rejects.toMatchObject(engineGone);
  await expect(connection.session('b').gone).rejects.toMatchObject(engineGone);
});

test('calls that would break the application never leave', async () => {
  const { connection, sent } = connect();
  const page = connection.session('a');
  const refused = [
    connection.root.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true }),
    page.send('Page.reload'),
    page.send('Runtime.evaluate', { expression: '1', contextId: 1 }),
  ];
  for (const call of refused) await expect(call).rejects.toThrow('is refused');
  expect(sent).toEqual([]);

  void page.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true });
  expect(sent).toHaveLength(1);
});
