import type { HostLink } from './host-link.ts';

/** Tells the host what the runtime uses whenever it asks; returns how to stop. */
export function installRuntimeResourceDiagnostics(host: HostLink): () => void {
  return host.listen((message) => {
    if (message.type !== 'orvan-runtime:resource-sample') return;
    const memory = process.memoryUsage();
    const cpu = process.cpuUsage();
    host.send({
      type: 'orvan-runtime:resource-result',
      pid: process.pid,
      rssBytes: memory.rss,
      heapUsedBytes: memory.heapUsed,
      heapTotalBytes: memory.heapTotal,
      externalBytes: memory.external,
      arrayBuffersBytes: memory.arrayBuffers,
      cpuUserMicros: cpu.user,
      cpuSystemMicros: cpu.system,
    });
  });
}
