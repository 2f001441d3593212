/**
 * Lets the companion act on the desktop of the process that started it. The companion is a program of its own, which
 * can end, hang or be refused, while the desktop goes on.
 */
import { rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { parsedJson } from '../../shared/json.ts';
import { LineFramer } from '../../shared/lineFramer.ts';
import { answerAsAdministrator } from './administrator.ts';
import type { PlayedDesktop } from './desktop/desktop.ts';
import { MAC_TOOLS } from './macTools.ts';
import { answerRequest, COMPANION_FEATURES, type CompanionMethod, needs, recordOf } from './requests.ts';
import { socketOf } from './socket.ts';

/** What a test makes go wrong. */
export interface CompanionSwitches {
  /** Features that the helper does not announce. */
  without?: readonly string[];
  /** Method, and how much later it is answered. */
  lateMs?: Readonly<Record<string, number>>;
  /** Method, and the message of the helper's own error. */
  refuse?: Readonly<Record<string, string>>;
  /** These are done and never answered. */
  silent?: readonly string[];
  /** The helper ends in the middle of its answer to this method. */
  exitAt?: string;
}

export interface ServedDesktop {
  desktop: PlayedDesktop;
  switches: CompanionSwitches;
  /** Hears of each request. */
  onAsked: (method: string) => void;
  /** The requests so far, in order. */
  readonly asked: { method: string; params: Record<string, unknown> }[];
  /** Ends the running helper as a crash would. */
  endCompanion(): void;
  close(): void;
}

export async function serveDesktop(
  desktop: PlayedDesktop,
  /** The person at the prompt for an administrator. */
  authenticates: (prompt: string) => Promise<boolean> = async () => false,
): Promise<ServedDesktop> {
  const path = socketOf(process.pid);
  const companions = new Map<Socket, number>();
  const served: ServedDesktop = { desktop, switches: {}, onAsked() {}, asked: [], endCompanion, close };

  function endCompanion() {
    for (const pid of companions.values()) process.kill(pid, 'SIGKILL');
  }

  async function answer(socket: Socket, line: string) {
    const { id, method, params: given } = recordOf(parsedJson(line));
    const params = recordOf(given);
    const name = String(method);
    const { without = [], lateMs = {}, refuse = {}, silent = [], exitAt } = served.switches;
    served.asked.push({ method: name, params });
    served.onAsked(name);
    const feature = needs(name);
    const say = (rest: object) => socket.write(`${JSON.stringify({ id, ...rest })}\n`);
    const refusal =
      refuse[name] ?? (feature === undefined || without.includes(feature ?? '') ? 'unknown method' : null);
    if (refusal !== null) return say({ ok: false, error: { message: refusal } });
    try {
      let result = await answerRequest(desktop, name as CompanionMethod, params);
      if (name === 'info')
        result = { ...recordOf(result), capabilities: COMPANION_FEATURES.filter(one => !without.includes(one)) };
      if (silent.includes(name)) return;
      if (lateMs[name]) await new Promise(resolve => setTimeout(resolve, lateMs[name]));
      if (exitAt === name) return socket.write(`{"id":${id},"ok":tr`, () => endCompanion());
      say({ ok: true, result });
    } catch (error) {
      say({ ok: false, error: { message: error instanceof Error ? error.message : String(error) } });
    }
  }

  async function answerTool(tool: string, args: readonly string[]) {
    const administrator = tool === '/usr/bin/osascript' && (await answerAsAdministrator(args, authenticates));
    return administrator || (MAC_TOOLS[tool]?.(desktop, args) ?? { code: 127, stdout: '' });
  }

  const server = createServer(socket => {
    const lines = new LineFramer();
    let isCompanion = false;
    socket.on('error', () => {});
    // The desktop keeps nobody running.
    socket.unref();
    socket.on('close', () => companions.delete(socket));
    socket.on('data', piece => {
      for (const line of lines.push(piece)) {
        if (isCompanion) void answer(socket, line);
        else {
          const { companion, tool, args } = recordOf(parsedJson(line));
          isCompanion = companion !== undefined;
          if (isCompanion) companions.set(socket, Number(companion));
          else void answerTool(String(tool), (args as string[]) ?? []).then(told => socket.end(JSON.stringify(told)));
        }
      }
    });
  });
  function close() {
    server.close();
    for (const socket of companions.keys()) socket.destroy();
  }
  // A crash leaves it behind, but no pipe of Windows.
  if (process.platform !== 'win32') rmSync(path, { force: true });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(path, resolve));
  server.unref();
  return served;
}
