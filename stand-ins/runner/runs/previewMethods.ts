/** Serves the files of a bound folder, or starts the project's own server, on a port of this computer. */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { extname } from 'node:path';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { type BoundFolder, foldersOf, placeOf } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { runsOf } from './runs.ts';

interface Session {
  previewId: string;
  runId: string | null;
  rootId: string;
  kind: 'static' | 'dev_server';
  port: number;
  url: string;
  startedAt: string;
  entry: string;
  argv: string[] | null;
  cwd: string;
  source: 'task' | 'user';
  end(): void;
}

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};
const READY_WITHIN_MS = 10_000;

type ServeForTask = (folder: BoundFolder, runId: string, entry?: string) => Promise<{ previewId: string; url: string }>;
const ofTasks = new WeakMap<Runner, ServeForTask>();
/** Serves the folder for a task that wants to show its work. */
export const servePreviewOf = (runner: Runner, ...of: Parameters<ServeForTask>) => ofTasks.get(runner)!(...of);

export const previewMethods: Subject = runner => {
  const folders = foldersOf(runner);
  const runs = runsOf(runner);
  const sessions = new Map<string, Session>();
  runner.beforeEnd(() => {
    for (const { end } of sessions.values()) end();
  });
  const shown = ({ end: _, argv: __, cwd: ___, entry: ____, ...session }: Session) => ({
    ...session,
    retain: 'session',
  });
  const find = (previewId: unknown) => {
    const session = sessions.get(String(previewId));
    if (!session) throw new Refusal('preview_not_found');
    return session;
  };

  function announce(session: Session) {
    sessions.set(session.previewId, session);
    const { url, ...core } = shown(session);
    runner.report({ kind: 'preview.session.started', runId: session.runId, payload: { core, local: { url } } });
    return shown(session);
  }
  function finish(session: Session, reason: string) {
    // A restarted one has the same id.
    if (sessions.get(session.previewId) !== session) return;
    sessions.delete(session.previewId);
    session.end();
    const { previewId, kind, runId, rootId } = session;
    runner.report({ kind: 'preview.session.stopped', runId, payload: { previewId, kind, rootId, reason } });
  }

  async function serveFiles(
    folder: BoundFolder,
    runId: string | null,
    entry: string,
    previewId: string,
    source: Session['source'] = 'user',
  ) {
    const token = hex(24);
    const server = createServer((request, response) => {
      const url = new URL(request.url ?? '/', 'http://127.0.0.1');
      const isKnown = request.headers.cookie?.includes(token) || url.searchParams.get('vesk_preview') === token;
      const asked = decodeURIComponent(url.pathname).slice(1);
      const path = asked === '' ? entry || 'index.html' : asked;
      try {
        if (!isKnown) return response.writeHead(403).end();
        const content = readFileSync(placeOf(folder, path));
        response.writeHead(200, {
          'content-type': TYPES[extname(path)] ?? 'text/plain; charset=utf-8',
          'set-cookie': `vesk_preview=${token}; HttpOnly; SameSite=Strict`,
        });
        response.end(content);
      } catch {
        response.writeHead(404, { 'content-type': 'text/plain' }).end('Not found');
      }
    });
    const port = await listen(server);
    return announce({
      previewId,
      runId,
      rootId: folder.rootId,
      kind: 'static',
      port,
      entry,
      argv: null,
      cwd: '',
      source,
      url: `http://127.0.0.1:${port}/?vesk_preview=${token}`,
      startedAt: new Date().toISOString(),
      end() {
        server.close();
        server.closeAllConnections();
      },
    });
  }

  async function startServer(folder: BoundFolder, of: Pick<Session, 'runId' | 'previewId' | 'cwd'>, argv: string[]) {
    const port = await freePort();
    const child = spawn(argv[0]!, argv.slice(1), {
      cwd: of.cwd === '' ? folder.path : placeOf(folder, of.cwd),
      env: { ...process.env, PORT: String(port) },
      stdio: 'ignore',
    });
    await answering(port, child);
    const session: Session = {
      ...of,
      rootId: folder.rootId,
      kind: 'dev_server',
      port,
      entry: '',
      argv,
      source: 'user',
      url: `http://127.0.0.1:${port}/`,
      startedAt: new Date().toISOString(),
      end: () => void child.kill(),
    };
    child.once('exit', () => finish(session, 'server_exited'));
    return announce(session);
  }

  const newId = () => `preview_session_${hex(16)}`;
  ofTasks.set(runner, (folder, runId, entry = '') => serveFiles(folder, runId, entry, newId(), 'task'));
  return {
    'preview.list': ({ runId }) => ({
      previews: [...sessions.values()].filter(one => runId === undefined || one.runId === runId).map(shown),
    }),
    'preview.startStatic': ({ runId, entry }) =>
      serveFiles(runs.folderOf(runId), String(runId), String(entry ?? ''), newId()),
    async 'preview.startForBinding'({ bindingId, entry = '' }) {
      const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === bindingId);
      if (!folder) throw new Refusal('binding_not_found');
      const served = [...sessions.values()].find(
        one => one.runId === null && one.rootId === folder.rootId && one.entry === entry,
      );
      const session = served ? shown(served) : await serveFiles(folder, null, String(entry), newId());
      const isThere = existsSync(placeOf(folder, String(entry) || 'index.html'));
      const ready: JsonRecord = { ok: isThere, status: isThere ? 200 : 404, durationMs: 1, contentType: 'text/html' };
      return { ...session, source: 'project', entry, reused: served !== undefined, ready };
    },
    'preview.startDevServer': ({ runId, argv, cwd = '' }) =>
      startServer(
        runs.folderOf(runId),
        { runId: String(runId), previewId: newId(), cwd: String(cwd) },
        argv as string[],
      ),
    'preview.stop'({ previewId }) {
      finish(find(previewId), 'stopped');
      return { stopped: true };
    },
    async 'preview.restart'({ previewId }) {
      const session = find(previewId);
      sessions.delete(session.previewId);
      session.end();
      const folder = folders.find(session.rootId);
      const { port } = session.argv
        ? await startServer(folder, session, session.argv)
        : await serveFiles(folder, session.runId, session.entry, session.previewId, session.source);
      return { restarted: true, port };
    },
  };
};

const listen = (server: Server) =>
  new Promise<number>(done => server.listen(0, '127.0.0.1', () => done((server.address() as AddressInfo).port)));
async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  await new Promise(done => server.close(done));
  return port;
}

async function answering(port: number, child: ChildProcess): Promise<void> {
  const end = performance.now() + READY_WITHIN_MS;
  const isThere = () =>
    new Promise<boolean>(done => {
      const socket = connect(port, '127.0.0.1', () => done(true));
      socket.on('error', () => done(false));
      socket.on('connect', () => socket.destroy());
    });
  child.on('error', () => {});
  while (!(await isThere())) {
    if (child.exitCode !== null || child.pid === undefined) throw new Refusal('preview_server_exited');
    if (performance.now() > end) {
      child.kill();
      throw new Refusal('preview_server_unreachable');
    }
    await new Promise(wait => setTimeout(wait, 20));
  }
}
