/**
 * A small release host. It serves the files that it is given, also bad ones, and can be slow or break off. What they have
 * to look like knows `scripts/releases.ts`, which signs them.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

/** Contents by their path below the host, such as `/hot/stable/manifest.json`. */
export type ReleaseFiles = Readonly<Record<string, Uint8Array>>;

export interface ServedFile {
  content: Uint8Array;
  bytesPerSecond?: number;
  /** The line breaks after so many bytes. */
  breaksAfter?: number;
}

const STEP_MS = 50;

export async function openReleaseServer() {
  const files = new Map<string, ServedFile>();
  const asked: string[] = [];

  async function send(response: ServerResponse, { content, bytesPerSecond, breaksAfter }: ServedFile) {
    response.writeHead(200, { 'content-type': 'application/octet-stream', 'content-length': content.length });
    const end = Math.min(content.length, breaksAfter ?? content.length);
    const step = bytesPerSecond ? Math.ceil((bytesPerSecond * STEP_MS) / 1000) : end || 1;
    for (let at = 0; at < end && !response.destroyed; at += step) {
      if (at > 0) await wait(STEP_MS);
      response.write(content.subarray(at, Math.min(end, at + step)));
    }
    if (breaksAfter === undefined) response.end();
    else setTimeout(() => response.destroy(), STEP_MS);
  }

  const server = createServer((request, response) => {
    // The updater adds a query against caches.
    const path = (request.url ?? '').replace(/\?.*/, '');
    asked.push(path);
    const file = files.get(path);
    if (file) void send(response, file);
    else response.writeHead(404).end();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The paths that were asked for, in order. */
    asked,
    publish(given: ReleaseFiles, how: Omit<ServedFile, 'content'> = {}) {
      for (const [path, content] of Object.entries(given)) files.set(path, { content, ...how });
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
