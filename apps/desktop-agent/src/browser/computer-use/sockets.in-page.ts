/** Makes `send` of every WebSocket fail, also of those that are open already, or lets it work again. */
export function muteSockets(isMuted: boolean): void {
  const KEPT = Symbol.for('orvan.socketSend');
  const sockets: WebSocket & { [KEPT]?: WebSocket['send'] } = WebSocket.prototype;
  const kept = sockets[KEPT];
  if (isMuted && !kept) {
    const { send } = sockets;
    sockets[KEPT] = send;
    // The page may hold on to this function, so it must work again by itself.
    sockets.send = function (data) {
      if (sockets[KEPT]) throw new DOMException('The page is only being read.', 'InvalidStateError');
      send.call(this, data);
    };
  } else if (!isMuted && kept) {
    sockets.send = kept;
    delete sockets[KEPT];
  }
}
