// What passes between the runtime and the thread of one program. Values travel as JSON text.

export interface ProgramStart {
  readonly code: string;
  readonly input: unknown;
}

export type ProgramMessage =
  | { readonly type: 'api_request'; readonly id: number; readonly serializedRequest: string }
  | { readonly type: 'log'; readonly serializedValues: string }
  | { readonly type: 'result'; readonly value: unknown }
  | { readonly type: 'error'; readonly error: string };

export type ApiResponse = { readonly type: 'api_response'; readonly id: number } & (
  | { readonly ok: true; readonly serializedValue: string }
  | { readonly ok: false; readonly error: string }
);

export const MOST_LOG_ENTRIES = 50;
