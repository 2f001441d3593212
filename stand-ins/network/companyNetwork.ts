/**
 * The network of a company: its people reach the web through a proxy alone, which may want a password, and what it lets
 * through is signed by an authority of its own. Here the web is the local Core, under names that exist nowhere else.
 */
import { createServer } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { createServer as createSecureServer } from 'node:tls';
import { makeCertificate } from '../connectors/certificate.ts';

/** A page that its proxy alone leads to. */
export const NEWS = 'http://news.example.com/';
const NAMES = { bff: 'account.company.test', gateway: 'core.company.test' };

export interface CompanyOptions {
  /** Where the service is: its two addresses on this computer. */
  service: { bffUrl: string; gatewayUrl: string };
  /** What the proxy asks of `mia`. */
  password?: string;
}

export async function openCompanyNetwork({ service, password }: CompanyOptions) {
  const certificate = makeCertificate(Object.values(NAMES));
  const ports = new Map([
    [NAMES.bff, Number(new URL(service.bffUrl).port)],
    [NAMES.gateway, Number(new URL(service.gatewayUrl).port)],
  ]);
  const lines = new Set<[Socket, Socket]>();
  let holdsStreams = false;

  /** Both ends of a line, which go together. */
  function join(one: Socket, other: Socket) {
    for (const [end, far] of [
      [one, other],
      [other, one],
    ] as const) {
      end.on('error', () => {});
      end.once('close', () => far.destroy());
    }
  }

  const inspection = createSecureServer(certificate, secure => {
    const core = connect(ports.get(secure.servername || '') ?? 0, '127.0.0.1');
    join(secure, core);
    secure.pipe(core);
    let isHeld = false;
    core.on('data', piece => {
      isHeld ||= holdsStreams && piece.includes('text/event-stream');
      if (!isHeld) secure.write(piece);
    });
  });
  inspection.on('tlsClientError', () => {});

  /** On old connections nothing arrives any more, and nobody says so. */
  function change() {
    for (const [near, far] of lines) {
      near.unpipe(far);
      far.unpipe(near);
    }
  }
  const holdStreams = () => void (holdsStreams = true);

  // What a test calls, whoever tries it by hand opens in a browser.
  const commands = new Map([
    ['/change', change],
    ['/hold', holdStreams],
  ]);
  const wanted = password === undefined ? undefined : `Basic ${Buffer.from(`mia:${password}`).toString('base64')}`;
  const proxy = createServer(({ url = '', headers }, response) => {
    const command = commands.get(url);
    command?.();
    if (command) return response.end('Done.');
    if (headers['proxy-authorization'] !== wanted) {
      return response.writeHead(407, { 'proxy-authenticate': 'Basic realm="company"' }).end();
    }
    if (url !== NEWS) return response.writeHead(403).end();
    response.setHeader('content-type', 'text/html').end('<title>News</title><h1>What is new in the company</h1>');
  });
  proxy.on('connect', ({ url, headers }, near: Socket) => {
    const answer = (line: string) => near.write(`HTTP/1.1 ${line}\r\n\r\n`);
    near.on('error', () => {});
    if (headers['proxy-authorization'] !== wanted) {
      answer('407 Proxy Authentication Required\r\nproxy-authenticate: Basic realm="company"\r\ncontent-length: 0');
      return near.end();
    }
    if (!ports.has(url?.split(':')[0] ?? '')) {
      answer('502 Bad Gateway\r\ncontent-length: 0');
      return near.end();
    }
    const far = connect(portOf(inspection), '127.0.0.1', () => {
      answer('200 Connection established');
      near.pipe(far).pipe(near);
    });
    join(near, far);
    const line: [Socket, Socket] = [near, far];
    lines.add(line);
    near.once('close', () => lines.delete(line));
  });

  for (const one of [inspection, proxy]) {
    await new Promise<void>((resolve, reject) => one.once('error', reject).listen(0, '127.0.0.1', resolve));
  }
  const close = async () => {
    for (const ends of lines) for (const end of ends) end.destroy();
    proxy.closeAllConnections();
    for (const one of [proxy, inspection]) await new Promise(resolve => one.close(resolve));
  };
  return {
    bffUrl: `https://${NAMES.bff}`,
    gatewayUrl: `https://${NAMES.gateway}`,
    /** As its people have it in their environment. */
    proxyUrl: `http://${password === undefined ? '' : `mia:${encodeURIComponent(password)}@`}127.0.0.1:${portOf(proxy)}`,
    /** Of its authority, which its computers trust. */
    certificate: certificate.cert,
    /** The computer has changed to another network. */
    change,
    changeUrl: `http://127.0.0.1:${portOf(proxy)}/change`,
    /** From now on something looks at each answer before it lets it through, and waits in vain for the end of a stream. */
    holdStreams,
    holdUrl: `http://127.0.0.1:${portOf(proxy)}/hold`,
    close,
    [Symbol.asyncDispose]: close,
  };
}

const portOf = (server: { address(): unknown }) => (server.address() as AddressInfo).port;
