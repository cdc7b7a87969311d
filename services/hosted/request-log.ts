import type { ServiceRequest } from './http/route.ts';

export type LoggedRequest = Omit<ServiceRequest, 'signal'>;

export interface RequestLog {
  readonly requests: readonly LoggedRequest[];
  /** Those to one path, the oldest first. */
  requestsTo(path: string): LoggedRequest[];
}

export function createRequestLog() {
  const requests: LoggedRequest[] = [];
  return Object.freeze({
    requests,
    requestsTo: (path: string) => requests.filter((request) => request.path === path),
    add: ({ signal: _, ...request }: ServiceRequest) => void requests.push(request),
  });
}
