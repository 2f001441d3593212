/** Which connectors other programs of this computer use. It reads their files, and tells names and places, never a secret. */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isMcpSecretName } from '../../../core-contracts/mcp/values.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { looksLikeSecret } from '../../../shared/secretShapes.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import type { Subject } from '../runner.ts';

interface File {
  format: 'claude_user_json' | 'claude_mcp_json';
  label: string;
  bindingId: string | null;
  path: string;
}

export const importScanMethods: Subject = runner => {
  const folders = foldersOf(runner);
  return {
    'mcpImport.scan'() {
      const files: File[] = [
        {
          format: 'claude_user_json',
          label: '~/.claude.json',
          bindingId: null,
          path: join(homedir(), '.claude.json'),
        },
        ...folders
          .all()
          .filter(({ state }) => state !== 'revoked')
          .map(({ rootId, path }): File => {
            return {
              format: 'claude_mcp_json',
              label: `${rootId}:.mcp.json`,
              bindingId: rootId,
              path: join(path, '.mcp.json'),
            };
          }),
      ];
      const read = files.flatMap(readFile);
      return {
        scannedAt: new Date().toISOString(),
        sources: read.map(({ source }) => source),
        drafts: read.flatMap(({ drafts }) => drafts),
      };
    },
  };
};

function readFile({ format, label, bindingId, path }: File): { source: JsonRecord; drafts: JsonRecord[] }[] {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch {
    return [];
  }
  const whole = parsedJson(text);
  const servers = isRecord(whole) ? own(whole, 'mcpServers') : null;
  const found = isRecord(servers) ? Object.entries(servers) : [];
  const layer = bindingId === null ? 'user' : 'project';
  const source = {
    sourceId: sha256(label).slice(0, 32),
    format,
    layer,
    label,
    bindingId,
    codexTrust: null,
    status: isRecord(whole) ? 'ok' : 'parse_error',
    fileSha256: isRecord(whole) ? sha256(text) : null,
    serverCount: found.length,
    errorLine: isRecord(whole) ? null : 1,
    unboundLocalEntries: 0,
  };
  const drafts = found.flatMap(([name, server]) =>
    isRecord(server)
      ? [{ source: { format, layer, label, codexTrust: null }, name, layer, bindingId, ...draftOf(server) }]
      : [],
  );
  return [{ source, drafts }];
}

const PLACEHOLDER = /\$\{([A-Za-z_][A-Za-z0-9_]*)(?::-[^}]*)?\}/g;

function draftOf(server: JsonRecord): JsonRecord {
  const { command, args, url, type, env, headers } = server;
  const literals: Record<string, string> = {};
  const credentials: JsonRecord[] = [];
  for (const [kind, values] of [
    ['env', env],
    ['header', headers],
  ] as const) {
    for (const [name, value] of Object.entries(isRecord(values) ? values : {})) {
      if (typeof value !== 'string') continue;
      const target = { kind, name };
      const varNames = [...new Set([...value.matchAll(PLACEHOLDER)].map(([, variable]) => variable))];
      if (varNames.length > 0) {
        const source = kind === 'env' ? 'var_ref' : 'env_http_headers';
        credentials.push({ target, source, varNames, template: value, secret: true });
      } else if (kind === 'env' && !isMcpSecretName(name) && !looksLikeSecret(value)) literals[name] = value;
      else credentials.push({ target, source: 'plaintext', varNames: [], template: null, secret: true });
    }
  }
  const isProgram = typeof command === 'string';
  return {
    transport: isProgram ? 'stdio' : type === 'sse' ? 'legacy_sse' : 'streamable_http',
    command: isProgram ? command : null,
    args: Array.isArray(args) ? args.map(String) : [],
    url: typeof url === 'string' ? url : null,
    literals,
    credentials,
  };
}
