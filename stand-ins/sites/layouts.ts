/** Pages laid out as people meet them daily. Each keeps in `got` what it was made to do. */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';

export interface LayoutsSite {
  port: number;
  close(): void;
}

/** `/mail` is `layouts/mail.html`. */
export async function openLayoutsSite(): Promise<LayoutsSite> {
  const server = createServer((request, response) => {
    const name = /^\/([a-z]+)$/.exec(request.url ?? '')?.[1];
    const file = join(import.meta.dirname, 'layouts', `${name}.html`);
    const isThere = name !== undefined && existsSync(file);
    response.writeHead(isThere ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' });
    response.end(isThere ? readFileSync(file) : '');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  return {
    port: (server.address() as { port: number }).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
