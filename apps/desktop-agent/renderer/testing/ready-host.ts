/** Runs in a page before its scripts: a host whose runtime is ready and answers the given routes. */
export function readyHost(answers: Readonly<Record<string, unknown>> = {}): string {
  const answer = (known: Readonly<Record<string, unknown>>) => {
    const isReady = async () => ({ state: 'ready' });
    const done = async () => {};
    Object.assign(window, {
      OrvanStartup: { status: isReady, initialized: done, navigationReady: done },
      __orvanApiBridge: {
        call: async (route: string) => ({ status: route in known ? 200 : 404, body: known[route] ?? {} }),
        cancel: done,
      },
    });
  };
  return `(${answer})(${JSON.stringify(answers)})`;
}
