// The plain HTTP request. `fetch` would load a whole HTTP client first, while somebody waits for the window.
const { get } = process.getBuiltinModule('node:http');

export interface ChildReply {
  readonly status: number;
  readonly text: string;
}

/** Asks one of our own servers on this machine. */
export function askChild(url: string | URL, signal?: AbortSignal): Promise<ChildReply> {
  return new Promise((resolve, reject) => {
    const request = get(url, { agent: false, ...(signal && { signal }) }, (response) => {
      let text = '';
      response.setEncoding('utf8').on('data', (chunk: string) => {
        text += chunk;
      });
      response.on('end', () => resolve({ status: response.statusCode ?? 0, text })).on('error', reject);
    });
    request.on('error', reject);
  });
}
