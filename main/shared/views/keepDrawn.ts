/** Pages that nobody sees are drawn for their protocol alone, and only while the focus is emulated there. */
import type { WebContents } from 'electron';

export type PageProtocol = Pick<WebContents['debugger'], 'attach' | 'detach' | 'isAttached' | 'sendCommand'>;

export const CDP_VERSION = '1.3';

/** Several may need the same connection; it ends with the last of them. */
interface Connection {
  users: number;
}
const connections = new WeakMap<PageProtocol, Connection>();

/**
 * Attaches the protocol, and has the page drawn and open to what is typed, wherever the person looks and writes. Answers
 * what lets it go. Throws when nobody can attach.
 */
export function keepDrawn(protocol: PageProtocol): () => void {
  let connection = protocol.isAttached() ? connections.get(protocol) : undefined;
  if (!connection) {
    if (!protocol.isAttached()) protocol.attach(CDP_VERSION);
    protocol.sendCommand('Emulation.setFocusEmulationEnabled', { enabled: true }).catch(() => {});
    connections.set(protocol, (connection = { users: 0 }));
  }
  const mine = connection;
  mine.users++;
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    if (--mine.users > 0 || connections.get(protocol) !== mine) return;
    connections.delete(protocol);
    try {
      if (protocol.isAttached()) protocol.detach();
    } catch {
      // The page has gone, and its connection with it.
    }
  };
}

/** What a page looks like, seen or not, as a PNG file. */
export async function pictureOf({ debugger: protocol }: { debugger: PageProtocol }): Promise<Buffer> {
  const letGo = keepDrawn(protocol);
  try {
    const answer = (await protocol.sendCommand('Page.captureScreenshot', { format: 'png' })) as { data: string };
    return Buffer.from(answer.data, 'base64');
  } finally {
    letGo();
  }
}
