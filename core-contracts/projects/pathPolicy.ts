/**
 * Which files of a folder may travel to Core, in which form, and which paths may be written back: the first version of what
 * Core and this computer agreed on. Core applies the same rules to each entry again, so they change on both sides or not at all.
 */
import { byteLength } from '../../shared/reading/values.ts';

export const PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS = Object.freeze({
  titleChars: 120,
  rootLabelChars: 160,
  pathBytes: 512,
  pathDepth: 16,
  files: 2_000,
  totalContentBytes: 25_165_824,
  utf8FileBytes: 524_288,
  base64FileBytes: 262_144,
  requestBodyBytes: 41_943_040,
  conflictsReported: 100,
  idempotencyKeyChars: 256,
});
const LIMITS = PROJECT_WORKSPACE_LOCAL_IMPORT_V1_LIMITS;

export const PROJECT_WORKSPACE_LOCAL_IMPORT_V1_ROUTES = Object.freeze({
  import: '/v1/project-workspaces/local-folder-imports',
  resync: '/v1/project-workspaces/:projectId/local-folder-imports',
});

export type LocalImportEncoding = 'utf8' | 'base64' | 'omitted';

export const PROJECT_WORKSPACE_LOCAL_IMPORT_TEXT_MEDIA_TYPES = Object.freeze([
  ...['text/plain', 'text/markdown', 'text/csv', 'text/html', 'text/css', 'text/javascript'],
  ...['application/javascript', 'text/typescript', 'application/json', 'image/svg+xml'],
]);
const OFFICE = 'application/vnd.openxmlformats-officedocument';
export const PROJECT_WORKSPACE_LOCAL_IMPORT_BINARY_MEDIA_TYPES = Object.freeze([
  ...['application/pdf', 'image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/x-icon'],
  ...[`${OFFICE}.wordprocessingml.document`, `${OFFICE}.spreadsheetml.sheet`],
  `${OFFICE}.presentationml.presentation`,
]);

export function projectWorkspaceLocalImportMediaTypeAllowed(mediaType: string, encoding: string): boolean {
  if (encoding === 'omitted') return true;
  const allowed =
    encoding === 'utf8'
      ? PROJECT_WORKSPACE_LOCAL_IMPORT_TEXT_MEDIA_TYPES
      : PROJECT_WORKSPACE_LOCAL_IMPORT_BINARY_MEDIA_TYPES;
  return allowed.includes(mediaType);
}

const VERSION_CONTROL = new Set(['.git', '.hg', '.svn', '.bzr']);
const DEPENDENCIES = new Set(['node_modules']);
const SYSTEM_ITEMS = new Set([
  ...['.ds_store', 'thumbs.db', 'ehthumbs.db', 'desktop.ini', '__macosx', '.spotlight-v100', '.trashes'],
  ...['.fseventsd', '.temporaryitems', '.documentrevisions-v100', '.appledouble', '.localized'],
]);
const SECRET_FOLDERS = new Set(['.ssh', '.gnupg', '.aws', '.azure', '.kube', '.docker']);
const SECRET_FILES = new Set([
  ...['.npmrc', '.pypirc', '.netrc', '.htpasswd', '.pgpass', '.git-credentials', '.dockercfg'],
  ...['id_rsa', 'id_dsa', 'id_ecdsa', 'id_ed25519'],
]);
const SECRET_ENDINGS = [
  ...['.pem', '.key', '.p12', '.pfx', '.jks', '.keystore', '.kdbx', '.ppk', '.tfstate', '.tfvars'],
];
const SECRET_JSON = /^(?:service[-_]?account.*|client_secret.*|.*(?:credentials?|secrets?))\.json$/s;

const isSecretFile = (name: string) =>
  name.startsWith('.env') ||
  SECRET_FILES.has(name) ||
  SECRET_ENDINGS.some(ending => name.endsWith(ending)) ||
  SECRET_JSON.test(name);

/** As Windows shortens them: `GIT~1` is `.git`, whatever is written. */
const SHORTENED = new Map(
  [...VERSION_CONTROL, ...DEPENDENCIES, ...SECRET_FOLDERS, ...SECRET_FILES, '.env'].map(name => [
    name.replace('.', '').slice(0, 6),
    name,
  ]),
);
const UNSEEN = /\p{Default_Ignorable_Code_Point}/gu;

/**
 * The name that some disk takes it for. Older ones of a Mac pass over characters without width, and Windows over blanks and
 * dots at the end and over the kind of what is meant, as in `.git::$INDEX_ALLOCATION`.
 */
function takenFor(name: string): string {
  // First in capitals: some letters have another form that they share.
  const plain = name.replace(UNSEEN, '').toUpperCase().toLowerCase();
  const bare = plain.replace(/:(?:[^:]*:\$[^:]*)?$/, '').replace(/[. ]+$/, '');
  const [, short] = /^(.{1,6})~\d+$/.exec(bare) ?? [];
  return (short && SHORTENED.get(short)) ?? bare;
}

const some = (names: readonly string[], set: ReadonlySet<string>) => names.some(name => set.has(name));
/** As any disk may take them, with the last one apart. */
interface Names {
  all: string[];
  folders: string[];
  last: string;
}

const INVALID = [
  ['path_whitespace', path => path !== path.trim()],
  ['path_not_nfc', path => path !== path.normalize('NFC')],
  ['path_too_long', path => byteLength(path) > LIMITS.pathBytes],
  ['path_control_character', path => /[\u0000-\u001f\u007f]/.test(path)],
  ['path_backslash', path => path.includes('\\')],
  ['path_absolute', path => /^(?:\/|~|[A-Za-z]:)/.test(path)],
  ['path_empty_segment', path => path.split('/').includes('')],
  ['path_traversal', path => path.split('/').some(name => /^\.\.?$/.test(name.replace(UNSEEN, '').trimEnd()))],
  ['path_too_deep', path => path.split('/').length > LIMITS.pathDepth],
] as const satisfies readonly (readonly [string, (path: string) => boolean])[];
const FORBIDDEN = [
  ['vcs_directory', ({ all }) => some(all, VERSION_CONTROL)],
  ['dependency_directory', ({ all }) => some(all, DEPENDENCIES)],
  ['system_item', ({ all, last }) => some(all, SYSTEM_ITEMS) || last.startsWith('._')],
  ['secret_directory', ({ folders }) => some(folders, SECRET_FOLDERS)],
  ['secret_file', ({ last }) => isSecretFile(last)],
] as const satisfies readonly (readonly [string, (names: Names) => boolean])[];

export interface LocalImportPathViolation {
  code: 'local_import_path_invalid' | 'local_import_path_forbidden';
  reason: 'path_empty' | (typeof INVALID)[number][0] | (typeof FORBIDDEN)[number][0];
}

/** Why a path may neither travel nor be written; null when it may. The first thing that is wrong is the reason. */
export function projectWorkspaceLocalImportPathViolation(path: unknown): LocalImportPathViolation | null {
  const invalid = (reason: LocalImportPathViolation['reason']) =>
    ({ code: 'local_import_path_invalid', reason }) as const;
  if (typeof path !== 'string' || path === '') return invalid('path_empty');
  for (const [reason, isSo] of INVALID) if (isSo(path)) return invalid(reason);
  const all = path.split('/').map(takenFor);
  const names = { all, folders: all.slice(0, -1), last: all.at(-1)! };
  for (const [reason, isSo] of FORBIDDEN) if (isSo(names)) return { code: 'local_import_path_forbidden', reason };
  return null;
}
