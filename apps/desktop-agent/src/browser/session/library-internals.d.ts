// What we use of the automation library beyond its published types. Its version is pinned for this.

declare module 'playwright-core/lib/coreBundle' {
  import type { BrowserContext } from 'playwright-core';
  import type { Transport } from 'playwright-core/lib/utilsBundle';

  export const tools: {
    createConnection(
      settings: object,
      context: () => Promise<BrowserContext>,
    ): Promise<{ connect(transport: Transport): Promise<void>; close(): Promise<void> }>;
  };
}

declare module 'playwright-core/lib/utilsBundle' {
  export interface Transport {
    start(): Promise<void>;
    send(message: object): Promise<void>;
    close(): Promise<void>;
    onmessage?: (message: object) => void;
    onclose?: () => void;
  }

  /** A client of the Model Context Protocol. */
  export class Client {
    constructor(identity: { name: string; version: string });
    connect(transport: Transport): Promise<void>;
    listTools(): Promise<{ tools: { name: string; description?: string; inputSchema: object }[] }>;
    callTool(
      call: { name: string; arguments: object },
      resultSchema: undefined,
      options: { signal?: AbortSignal; timeout: number },
    ): Promise<{ content: { type: string; text?: string }[]; isError?: boolean }>;
    close(): Promise<void>;
  }
}
