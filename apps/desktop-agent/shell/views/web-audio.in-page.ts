/**
 * Lets audio elements play what the scripts of a page send to the speakers by Web Audio, without a sound of their own, so
 * that a recording of the page's elements has that, too. `nodes` are all that there are; those to come are followed. The
 * event `ending` at the document takes everything back. Runs among the page's own scripts.
 */
export function copyWebAudio(nodes: readonly AudioNode[], ending: string): void {
  type Plug = (this: AudioNode, ...args: unknown[]) => unknown;
  const prototype = AudioNode.prototype as unknown as { connect: Plug; disconnect: Plug };
  const { connect, disconnect } = prototype;
  const copies = new Map<
    BaseAudioContext,
    { node: MediaStreamAudioDestinationNode; element: HTMLAudioElement }
  >();

  const isSpeaker = (target: unknown): target is AudioDestinationNode =>
    target instanceof AudioDestinationNode && target.context instanceof AudioContext;

  function copyOf(context: AudioContext): AudioNode {
    const known = copies.get(context);
    if (known) return known.node;
    const node = context.createMediaStreamDestination();
    const element = document.createElement('audio');
    element.hidden = true;
    element.volume = 0;
    element.srcObject = node.stream;
    document.documentElement.append(element);
    element.play().catch(() => {});
    copies.set(context, { node, element });
    return node;
  }

  /**
   * Whether a node is connected to the loudspeaker. The engine doesn't tell, but only what is connected can
   * be disconnected.
   */
  function isConnected(node: AudioNode, output: number): boolean {
    try {
      disconnect.call(node, node.context.destination, output);
    } catch {
      return false;
    }
    connect.call(node, node.context.destination, output);
    return true;
  }

  function follow(this: AudioNode, ...args: unknown[]): unknown {
    const [target, ...places] = args;
    const result = connect.apply(this, args);
    if (isSpeaker(target)) connect.call(this, copyOf(target.context as AudioContext), ...places);
    return result;
  }

  function unfollow(this: AudioNode, ...args: unknown[]): void {
    const [target, ...places] = args;
    disconnect.apply(this, args);
    const copy = isSpeaker(target) && copies.get(target.context);
    if (copy) disconnect.call(this, copy.node, ...places);
  }

  for (const node of nodes) {
    const { context } = node;
    if (!(context instanceof AudioContext) || context.state === 'closed') continue;
    for (let output = 0; output < node.numberOfOutputs; output++)
      if (isConnected(node, output)) connect.call(node, copyOf(context), output);
  }
  Object.assign(prototype, { connect: follow, disconnect: unfollow });

  function end(): void {
    if (prototype.connect === follow) Object.assign(prototype, { connect, disconnect });
    for (const { node, element } of copies.values()) {
      element.remove();
      element.srcObject = null;
      for (const track of node.stream.getTracks()) track.stop();
    }
  }
  document.addEventListener(ending, end, { once: true });
}
