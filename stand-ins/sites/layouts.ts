/** Pages laid out as people meet them daily. Each keeps in `got` what it was made to do. */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';

export interface LayoutsSite {
  port: number;
  close(): void;
}

const TYPES: Readonly<Record<string, string>> = { html: 'text/html', js: 'text/javascript', css: 'text/css' };

/** `/mail` is `layouts/mail.html`. */
export const openLayoutsSite = (): Promise<LayoutsSite> => openFolder('layouts');

export async function openFolder(folder: string): Promise<LayoutsSite> {
  const server = createServer((request, response) => {
    const [, name = 'index', type = 'html'] = /^\/([a-z]+)?(?:\.(js|css))?$/.exec(request.url ?? '') ?? ['', ''];
    const file = join(import.meta.dirname, folder, `${name}.${type}`);
    const isThere = existsSync(file);
    response.writeHead(isThere ? 200 : 404, { 'content-type': `${TYPES[type]}; charset=utf-8` });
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
