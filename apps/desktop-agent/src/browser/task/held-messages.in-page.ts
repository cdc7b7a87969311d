/**
 * Keeps back what the page sends on WebSockets when it has one of the texts. What was kept stays unsent however often the
 * page tries, until it is sent or forgotten. Gives the addresses of what was kept since the last call, or was sent.
 */
export function keepMessages({
  texts,
  ending,
}: {
  /** Missing where they stay the same. */
  readonly texts?: readonly string[];
  readonly ending?: 'send' | 'forget';
}): string[] {
  interface Message {
    readonly socket: WebSocket;
    readonly data: Parameters<WebSocket['send']>[0];
    readonly text: string;
    isTold: boolean;
  }
  interface Guard {
    texts: readonly string[];
    kept: Message[];
    readonly send: WebSocket['send'];
  }
  const KEY = Symbol.for('orvan.messages');
  const PRESSED = Symbol.for('orvan.pressed');
  const sockets: WebSocket & { [KEY]?: Guard } = WebSocket.prototype;
  if (!sockets[KEY] && !texts?.length) return [];

  function install(): Guard {
    const { send } = sockets;
    const guard: Guard = { texts: [], kept: [], send };
    const textOf = (data: Message['data']) => {
      if (data instanceof Blob) return '';
      return typeof data === 'string' ? data : new TextDecoder().decode(data);
    };
    const has = (message: string, text: string) => {
      const written = JSON.stringify(text);
      const isShort = text.length < 4;
      return isShort
        ? message === text || message.includes(written)
        : message.includes(text) || message.includes(written.slice(1, -1));
    };
    sockets.send = function (data) {
      const text = textOf(data);
      const isAgain = text !== '' && guard.kept.some((one) => one.text === text);
      // What the person sends while they are asked is their own.
      const isPersons = (window as { [PRESSED]?: boolean })[PRESSED] === true;
      if (!isAgain && (isPersons || !guard.texts.some((one) => has(text, one)))) return send.call(this, data);
      if (!isAgain) guard.kept.push({ socket: this, data, text, isTold: false });
    };
    return guard;
  }

  sockets[KEY] ??= install();
  const guard = sockets[KEY];
  if (texts) guard.texts = texts;
  const { kept } = guard;
  if (ending) guard.kept = [];
  if (ending === 'forget') return [];
  const news = kept.filter(({ isTold, socket }) => (ending ? socket.readyState === WebSocket.OPEN : !isTold));
  for (const message of news) {
    message.isTold = true;
    if (ending) guard.send.call(message.socket, message.data);
  }
  return news.map(({ socket }) => socket.url);
}
