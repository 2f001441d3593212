/** A person in a browser: opens the page of a sign-in, chooses, and is sent back to whoever asked. */
import http from 'node:http';
import https from 'node:https';
import type { ConnectorSite } from './connectorSite.ts';

export interface Visit {
  /** Of the last page, and where it was. */
  status: number;
  url: string;
}

function open(address: string, site: Pick<ConnectorSite, 'port' | 'ca'>, body?: string) {
  const url = new URL(address);
  const isSecure = url.protocol === 'https:';
  return new Promise<{ status: number; location: string | undefined }>((resolve, reject) => {
    const sent = (isSecure ? https : http).request(
      {
        method: body === undefined ? 'GET' : 'POST',
        path: url.pathname + url.search,
        agent: false,
        ...(isSecure
          ? { host: '127.0.0.1', port: site.port, ca: site.ca, servername: url.hostname }
          : { host: url.hostname, port: url.port }),
        headers: { host: url.host, 'content-type': 'application/x-www-form-urlencoded' },
      },
      response => {
        response.resume().on('end', () => {
          resolve({ status: response.statusCode ?? 0, location: response.headers.location });
        });
      },
    );
    sent.on('error', reject).end(body);
  });
}

export async function visitSignIn(
  address: string,
  site: Pick<ConnectorSite, 'port' | 'ca'>,
  { choice = 'allow', account = 'mia@example.com' }: { choice?: 'allow' | 'deny'; account?: string } = {},
): Promise<Visit> {
  const page = await open(address, site);
  if (page.status !== 200) return { status: page.status, url: address };
  const chosen = await open(address, site, new URLSearchParams({ choice, account }).toString());
  if (chosen.location === undefined) return { status: chosen.status, url: address };
  const { status } = await open(chosen.location, site);
  return { status, url: chosen.location };
}
